import type { VirtualElement } from "@floating-ui/react";
import { useLayoutEffect, useMemo, useState } from "react";
import { debounce } from "#shared/throttle.ts";
import type { TerminalApi } from "../terminal-api.ts";

export type TerminalElements = Pick<TerminalApi, "textareaElement" | "cursorRect">;

/**
 * The terminal's cursor as an element to place a popup against: a new one whenever the cursor has moved and then
 * rested for `delayMs`. Without a delay, a resize gives a new one too, since the room around it has changed.
 * Following the cursor costs a layout at every move, so only an open popup should call this.
 */
export function useCursorReference(
  { textareaElement, cursorRect }: TerminalElements,
  delayMs?: number,
): VirtualElement {
  const [rect, setRect] = useState(() => new DOMRect());
  useLayoutEffect(() => {
    let last: DOMRect | undefined;
    const moveTo = (next: DOMRect) => {
      last = next;
      setRect(next);
    };
    const setLater = debounce((next: DOMRect) => {
      // During a flood of output the cursor keeps coming to rest at the same place. React would queue each of these
      // calls, even one that gives back the last value.
      if (!last || !isSamePlace(last, next)) moveTo(next);
    }, delayMs ?? 0);
    // The stream tells a new listener at once where the cursor is, and that needs no delay.
    let set = moveTo;
    const unsubscribe = cursorRect.subscribe((next) => next && set(next));
    if (delayMs) set = setLater;
    return () => {
      unsubscribe();
      setLater.cancel();
    };
  }, [cursorRect, delayMs]);
  return useMemo(
    () => ({ getBoundingClientRect: () => rect, contextElement: textareaElement }),
    [rect, textareaElement],
  );
}

const isSamePlace = (a: DOMRect, b: DOMRect): boolean =>
  a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height;
