import { type RefObject, useEffect } from "react";
import { getEnvironment } from "#shared/environment/environment.ts";

const GUARDED_MS = 100;
const LONGEST_STEP = 15;

/**
 * In full screen, macOS shifts the page when its menu bar slides in or out, and reports that as a jump of the pointer.
 * Just after a press on a tab, such a jump would begin a drag.
 */
export function useFullScreenPointerGuard(stripRef: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    if (getEnvironment().platform !== "mac") return;
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    let press: PointerEvent | undefined;
    const remember = (event: PointerEvent) => {
      const isInStrip = event.type === "pointerdown" && stripRef.current?.contains(event.target as Node);
      press = isInStrip ? event : undefined;
    };
    const guard = (move: PointerEvent) => {
      if (!press || !move.isTrusted || move.pointerId !== press.pointerId) return;
      if (!document.body.classList.contains("full-screen") || move.timeStamp - press.timeStamp > GUARDED_MS)
        return;
      const distance = Math.hypot(move.clientX - press.clientX, move.clientY - press.clientY);
      if (distance > LONGEST_STEP) move.stopImmediatePropagation();
    };
    for (const type of ["pointerdown", "pointerup", "pointercancel"] as const)
      addEventListener(type, remember, options);
    addEventListener("pointermove", guard, options);
    return () => listening.abort();
  }, [stripRef]);
}
