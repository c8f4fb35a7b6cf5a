import { getEnvironment } from "#shared/environment/environment.ts";
import { denyBrowser } from "../../base/window/deny-browser.ts";

/** Keys that edit text or move the cursor together with Ctrl or Cmd, followed by those that also do so with Shift. */
const editingKeys = new Set(["a", "c", "v", "x", "y", "z", "backspace", "delete", "insert"]);
const shiftedEditingKeys = new Set(["v", "z"]);
const movingKeys = new Set(["home", "end", "arrowup", "arrowright", "arrowdown", "arrowleft"]);

/** Suppresses the browser's default actions in our window: printing, opening a tab, going back, showing a file. */
export function suppressBrowserHabits(): void {
  // In the capture phase, because a handler may stop the event's propagation.
  addEventListener(
    "keydown",
    (event) => {
      if (isBrowserShortcut(event)) denyBrowser(event);
    },
    { capture: true },
  );
  addEventListener(
    "wheel",
    (event) => {
      if (event.ctrlKey) event.preventDefault();
    },
    { passive: false },
  );
  addEventListener("contextmenu", (event) => event.preventDefault(), { capture: true });
  for (const type of ["dragover", "drop"]) addEventListener(type, (event) => event.preventDefault());
}

function isBrowserShortcut(event: KeyboardEvent): boolean {
  // Autofill fires a key event without a key.
  if (!event.key) return false;
  const { ctrlKey, metaKey, altKey, shiftKey } = event;
  const key = event.key.toLowerCase();
  // Some keyboard layouts type letters with AltGr.
  if (event.getModifierState("AltGraph")) return false;
  if (getEnvironment().isDev && isDeveloperToolsKey(event)) return false;
  if (/^f\d+$/.test(key)) return true;
  if (ctrlKey || metaKey)
    return !movingKeys.has(key) && !(shiftKey ? shiftedEditingKeys : editingKeys).has(key);
  return altKey && ["arrowleft", "arrowright", "home", "d", "e", "f"].includes(key);
}

const isDeveloperToolsKey = ({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): boolean =>
  key === "F12" || ((ctrlKey ? shiftKey : metaKey && altKey) && /^[ij]$/i.test(key));
