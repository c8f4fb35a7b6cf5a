import { type MouseEvent, useEffect, useRef } from "react";

const DOUBLE_CLICK_MS = 300;

/** A click handler that waits for a second click, so that a double click does not act as a single one too. */
export function useClickOrDoubleClick(onClick: () => void, onDoubleClick?: () => void) {
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  return ({ detail: clickCount }: MouseEvent) => {
    // The system may be set to take slower clicks for a double one.
    const isSecond = timer.current !== undefined || clickCount === 2;
    clearTimeout(timer.current);
    timer.current = undefined;
    if (isSecond) return onDoubleClick?.();
    timer.current = setTimeout(() => {
      timer.current = undefined;
      onClick();
    }, DOUBLE_CLICK_MS);
  };
}
