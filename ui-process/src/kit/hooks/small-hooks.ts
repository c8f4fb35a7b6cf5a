import { type RefObject, useEffect, useReducer, useRef, useState } from "react";

const TIMER_STEP_MS = 200;

/** Milliseconds that remain of a span of time, kept current until none are left. */
export function useTimer(startTime: number, length: number): number {
  const remaining = () => Math.max(0, startTime + length - Date.now());
  const refresh = useForceUpdate();
  const isRunning = remaining() > 0;

  useEffect(() => {
    if (!isRunning) return;
    const timer = setInterval(refresh, TIMER_STEP_MS);
    return () => clearInterval(timer);
  }, [isRunning, refresh]);

  return remaining();
}

/** One random id for as long as the component lives. */
export function useUuid(): string {
  return useState(() => crypto.randomUUID())[0];
}

export function useForceUpdate(): () => void {
  return useReducer((count: number) => count + 1, 0)[1];
}

/** Runs `callback` whenever a form opens, or shows another record while it is open. */
export function useSwitchEntityEffect(
  { isFormOpened, entityId }: { isFormOpened: boolean; entityId: string | number | undefined },
  callback: () => void,
): void {
  const latestCallback = useRef(callback);
  latestCallback.current = callback;
  useEffect(() => {
    if (isFormOpened) latestCallback.current();
  }, [isFormOpened, entityId]);
}

/** Whether the element, or something inside it, has the focus. */
export function useIsFocused(elementRef: RefObject<HTMLElement | null>): boolean {
  const [isFocused, setFocused] = useState(false);
  useEffect(() => {
    const element = elementRef.current;
    if (!element) return;
    const gain = () => setFocused(true);
    const lose = ({ relatedTarget }: FocusEvent) =>
      setFocused(element.contains(relatedTarget as Node | null));
    setFocused(element.contains(document.activeElement));
    element.addEventListener("focusin", gain);
    element.addEventListener("focusout", lose);
    return () => {
      element.removeEventListener("focusin", gain);
      element.removeEventListener("focusout", lose);
    };
  }, [elementRef]);
  return isFocused;
}
