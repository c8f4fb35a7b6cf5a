import { getFocusedPopup } from "../../kit/popups/focused-popup.ts";

/** Focuses a field, unless the user is in a dialog or a menu. Its text is selected, so that typing replaces it. */
export function offerFocus(field: HTMLInputElement | null): void {
  if (getFocusedPopup()) return;
  field?.focus({ preventScroll: true });
  field?.select();
}
