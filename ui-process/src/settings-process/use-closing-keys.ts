import { useEffect } from "react";
import { shell } from "../base/desktop/shell.ts";
import { isCommandLetter } from "../base/shortcuts/pressed-key.ts";
import { getFocusedPopup } from "../kit/popups/focused-popup.ts";

const TEXT_FIELDS = "textarea, input:not([readonly], [type=checkbox], [type=radio], [type=range])";

const getFocusedField = () => document.activeElement?.closest<HTMLElement>(TEXT_FIELDS);

/** Escape and Ctrl+W close the window. Escape first leaves a field; a menu or a dialog keeps both keys. */
export function useClosingKeys(): void {
  useEffect(() => {
    let isInPopup = false;
    let isInField = false;
    // Whatever takes the key may be gone by the time it has reached the window.
    const look = () => {
      isInPopup = getFocusedPopup() !== undefined;
      isInField = Boolean(getFocusedField());
    };
    const close = (event: KeyboardEvent) => {
      const isEscape = event.key === "Escape";
      if (isInPopup || event.defaultPrevented || event.isComposing) return;
      // A field may save its text only when it is left.
      getFocusedField()?.blur();
      if (!(isEscape && isInField)) void shell.closeWindow();
    };
    const listening = new AbortController();
    addEventListener("keydown", look, { capture: true, signal: listening.signal });
    const closeLast = (event: KeyboardEvent) => {
      // A page that takes the key at the window itself may come after us.
      if (event.key === "Escape" || isCommandLetter(event, "w")) setTimeout(close, 0, event);
    };
    addEventListener("keydown", closeLast, { signal: listening.signal });
    return () => listening.abort();
  }, []);
}
