import { type RefObject, useEffect } from "react";
import { getFocusedPopup } from "../../kit/popups/focused-popup.ts";

const isTyping = () => document.activeElement?.matches("input, textarea, [contenteditable]") ?? false;

/** Gives a grid the focus when its screen appears or its form closes, unless the user is busy elsewhere. */
export function useGridFocus(grid: RefObject<HTMLElement | null>, mayTakeFocus: boolean): void {
  useEffect(() => {
    if (!mayTakeFocus) return;
    // The field of a tab that was just left, or of a panel that is closing, may still hold the focus.
    const isLeftBehind = !document.activeElement?.checkVisibility();
    if (isLeftBehind || !(isTyping() || getFocusedPopup())) {
      // Not shown: nobody has gone there by the keyboard.
      grid.current?.focus({ preventScroll: true, focusVisible: false });
    }
  }, [grid, mayTakeFocus]);
}
