import { getFocusedPopup } from "../kit/popups/focused-popup.ts";

/** Spread onto an element from which no terminal may take the focus by itself. */
export const holdsKeyboard = { "data-holds-keyboard": "" };

/**
 * Whether the focus is in a question, an editor, a menu or a dialog. A terminal that took it from there would send
 * the rest of what the user types, perhaps a password, to its shell.
 */
export function isKeyboardHeld(): boolean {
  const holder = document.activeElement?.closest("[data-holds-keyboard], #global-modal");
  return holder?.checkVisibility() || getFocusedPopup() !== undefined;
}
