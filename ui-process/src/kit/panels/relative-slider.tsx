/*
 * Animates a panel's minimum width between nothing and the slider's width, and reports the start
 * and end of each movement. A change of `isOpened` is rendered, then a layout effect calls the
 * start callback and marks the panel as animating, which renders it again before the browser
 * paints. The end of the CSS animation calls the end callback and clears the mark. The state
 * worked out on each rendering picks the panel's style and reaches the children through a context.
 */
import { keyframes } from "@emotion/react";
import {
  type AnimationEvent,
  createContext,
  type ReactNode,
  useContext,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { sliderAnimationDuration, sliderWidth } from "../constants.ts";
import { defineStyles } from "../define-styles.ts";
import { inDark } from "../shared-rules.ts";

type SliderState = "closed" | "opening" | "opened" | "closing";

/** Tells the form inside a panel the panel's state. */
const SliderContext = createContext<SliderState>("closed");
export const useSliderState = () => useContext(SliderContext);

interface RelativeSliderProps {
  isOpened: boolean;
  children: ReactNode;
  className?: string;
  /** A panel over a terminal. */
  inTerminal?: boolean;
  onOpenAnimationStarted?: () => void;
  onOpenAnimationEnd?: () => void;
  onCloseAnimationStarted?: () => void;
  onCloseAnimationEnd?: () => void;
}

const relativeSliderOpenAnimation = keyframes({ from: { minWidth: 0 }, to: { minWidth: sliderWidth } });
const relativeSliderCloseAnimation = keyframes({ from: { minWidth: sliderWidth }, to: { minWidth: 0 } });

/**
 * `forwards` holds the last width until the next state's class arrives. Without it, a panel that
 * has just opened would fall back to the zero width of `opening` for a moment.
 */
const run = (animation: object) => `${animation} ${sliderAnimationDuration}ms ease forwards`;

const terminalCorner = { borderTopLeftRadius: "var(--corner-radius-medium)" };

const useStyles = defineStyles()({
  panel: { position: "relative", zIndex: 100, width: 0, height: "100%", overflow: "hidden" },
  closed: { minWidth: 0 },
  opening: { minWidth: 0, animation: run(relativeSliderOpenAnimation) },
  opened: { minWidth: sliderWidth },
  closing: { minWidth: sliderWidth, animation: run(relativeSliderCloseAnimation) },
  content: {
    position: "absolute",
    top: 0,
    right: 0,
    display: "flex",
    flexDirection: "column",
    width: sliderWidth,
    height: "100%",
    background: "var(--light-grey-6)",
    [inDark]: { background: "var(--dark-grey-2)" },
  },
  inTerminal: {
    ...terminalCorner,
    "& form": { ...terminalCorner, borderTop: "1px solid var(--light-grey-4)" },
    [inDark]: { "& form": { borderTopColor: "var(--dark-grey-1)" } },
  },
});

function sliderState(isOpened: boolean, wasOpened: boolean, isAnimating: boolean): SliderState {
  // A panel that is opened again while it closes turns round at once: no second rendering would follow.
  if ((wasOpened || isAnimating) && isOpened) return isAnimating ? "opening" : "opened";
  if ((wasOpened || isAnimating) && !isOpened) return "closing";
  // Also the first answer for a panel that starts to open: (true, false, false) gives "closed",
  // the effects then make it (true, true, true), which is "opening", and the end of the animation
  // leaves (true, true, false), which is "opened".
  return "closed";
}

/** The panel that slides a form in from the right and shrinks the screen beside it. */
export function RelativeSlider({
  isOpened,
  children,
  className,
  inTerminal,
  ...callbacks
}: RelativeSliderProps) {
  const { classes, cx } = useStyles();
  const [isAnimating, setAnimating] = useState(false);
  const wasOpened = useRef(false);
  const latest = useRef(callbacks);
  // Renewed on each rendering, so that the effect, which runs only when `isOpened` changes, still
  // calls the newest callbacks.
  latest.current = callbacks;
  const runningEnd = useRef<(() => void) | undefined>(undefined);
  const state = sliderState(isOpened, wasOpened.current, isAnimating);

  const isFirstRendering = useRef(true);
  useLayoutEffect(() => {
    const isClosedFromTheStart = isFirstRendering.current && !isOpened;
    isFirstRendering.current = false;
    if (isClosedFromTheStart) return;
    const { onOpenAnimationStarted, onCloseAnimationStarted } = latest.current;
    (isOpened ? onOpenAnimationStarted : onCloseAnimationStarted)?.();
    // Clears itself first, so an end is reported once even if both the timer and the animation
    // event arrive. When the panel turns round midway, the new function replaces this one and the
    // interrupted movement reports no end.
    runningEnd.current = () => {
      runningEnd.current = undefined;
      const { onOpenAnimationEnd, onCloseAnimationEnd } = latest.current;
      (isOpened ? onOpenAnimationEnd : onCloseAnimationEnd)?.();
      setAnimating(false);
    };
    setAnimating(true);
    // A hidden page runs no animation, and the form would wait for its end.
    const timer = setTimeout(() => document.hidden && runningEnd.current?.(), sliderAnimationDuration);
    return () => clearTimeout(timer);
  }, [isOpened]);

  useLayoutEffect(() => {
    // Writing a ref renders nothing. The new value is read by the rendering that `setAnimating`
    // causes, which comes after both effects have run.
    wasOpened.current = isOpened;
  });

  const endAnimation = ({ animationName }: AnimationEvent) => {
    const running = isOpened ? relativeSliderOpenAnimation : relativeSliderCloseAnimation;
    // Animation events bubble up from the content too, so only the keyframes of the current
    // direction count.
    if (animationName.includes(running.name)) runningEnd.current?.();
  };

  return (
    <div className={cx(classes.panel, classes[state], className)} onAnimationEnd={endAnimation}>
      {/* Hidden content must not take the keyboard focus. */}
      <div
        inert={!isOpened && state === "closed"}
        className={cx(classes.content, inTerminal && classes.inTerminal)}
      >
        <SliderContext value={state}>{children}</SliderContext>
      </div>
    </div>
  );
}
