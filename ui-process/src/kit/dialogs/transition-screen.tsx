import {
  cloneElement,
  type ReactElement,
  type RefObject,
  type TransitionEvent,
  useCallback,
  useEffect,
  useReducer,
  useRef,
  useState,
} from "react";

/** What the screen inside binds to its elements, and the ways to end it. */
export interface TransitionScreenChildProps<Result = unknown> {
  opacity: boolean;
  opacityContainer: boolean;
  translate: boolean;
  /** The content has faded in. */
  mounted: boolean;
  isAnimationInProgress: boolean;
  contentRef: RefObject<HTMLDivElement | null>;
  containerRef: RefObject<HTMLDivElement | null>;
  onTransitionEndContent: (event: TransitionEvent) => void;
  onTransitionEndContainer: (event: TransitionEvent) => void;
  /** Fades the content out and keeps the container. */
  onOk: (result: Result) => void;
  onClose: () => void;
}

export interface TransitionScreenProps<Result = unknown> {
  onOk: (result: Result) => void;
  onClose: () => void;
  isOpen?: boolean;
  onTransitionEndContent?: () => void;
  onTransitionEndContainer?: () => void;
}

/** The longest exit of any screen: 300 ms after a pause of 500. */
const LONGEST_TRANSITION_MS = 800;

const entering = {
  mounted: false,
  translate: true,
  opacity: true,
  opacityContainer: true,
  isAnimationInProgress: true,
};

/** Fades a full-screen flow in and out, and reports its result once it has faded out. */
export function TransitionScreenHOC<Result>({
  onOk,
  onClose,
  isOpen,
  onTransitionEndContent,
  onTransitionEndContainer,
  children,
}: TransitionScreenProps<Result> & { children: ReactElement<object> }) {
  const [state, change] = useReducer(
    (current: typeof entering, changes: Partial<typeof entering>) => ({ ...current, ...changes }),
    { ...entering, translate: false, opacity: false, isAnimationInProgress: false },
  );
  const [isLeaving, setLeaving] = useState(false);
  const report = useRef<(() => void) | undefined>(undefined);
  const contentRef = useRef<HTMLDivElement>(null);
  const containerRef = useRef<HTMLDivElement>(null);

  useEffect(() => change(entering), []);

  const reportOnce = useCallback(() => {
    const leave = report.current;
    report.current = undefined;
    leave?.();
  }, []);
  useEffect(() => {
    if (!isLeaving) return;
    // A hidden page runs no transition, and the owner would wait for ever.
    const timer = setTimeout(reportOnce, LONGEST_TRANSITION_MS);
    return () => clearTimeout(timer);
  }, [isLeaving, reportOnce]);

  const leave = (changes: Partial<typeof entering>, tellOwner: () => void) => {
    report.current = tellOwner;
    setLeaving(true);
    change(changes);
  };
  const close = () =>
    leave({ opacity: false, opacityContainer: false, isAnimationInProgress: true }, () => onClose());

  const wasOpen = useRef(isOpen);
  useEffect(() => {
    if (wasOpen.current && isOpen === false) close();
    wasOpen.current = isOpen;
  });

  const childProps: TransitionScreenChildProps<Result> = {
    ...state,
    contentRef,
    containerRef,
    // Transitions of nested elements bubble up to here too.
    onTransitionEndContent: ({ target }) => {
      if (target !== contentRef.current) return;
      if (!state.mounted) change({ mounted: true, isAnimationInProgress: false });
      if (state.opacityContainer) reportOnce();
      onTransitionEndContent?.();
    },
    onTransitionEndContainer: ({ target }) => {
      if (target !== containerRef.current) return;
      reportOnce();
      change({ isAnimationInProgress: false });
      onTransitionEndContainer?.();
    },
    onOk: (result) => leave({ opacity: false }, () => onOk(result)),
    onClose: close,
  };
  return cloneElement(children, childProps);
}
