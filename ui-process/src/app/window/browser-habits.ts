import { getEnvironment } from "#shared/environment/environment.ts";
import { denyBrowser } from "../../base/window/deny-browser.ts";

/** Keys that, with Ctrl or Cmd, edit a text or move in it; and those of them that do it with Shift, too. */
const editingKeys = new Set(["a", "c", "v", "x", "y", "z", "backspace", "delete", "insert"]);
const shiftedEditingKeys = new Set(["v", "z"]);
const movingKeys = new Set(["home", "end", "arrowup", "arrowright", "arrowdown", "arrowleft"]);

/** Keeps the browser from doing in our window what it does in its own: print, open a tab, go back, show a file. */
export function suppressBrowserHabits(): void {
  // First of all, since whoever handles a key may keep it from going further.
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

export function isBrowserShortcut(event: KeyboardEvent): boolean {
  // Filling in a saved text looks like a key press without a key.
  if (!event.key) return false;
  const { ctrlKey, metaKey, altKey, shiftKey } = event;
  const key = event.key.toLowerCase();
  // Some keyboards write letters with this one.
  if (event.getModifierState("AltGraph")) return false;
  if (getEnvironment().isDev && isDeveloperToolsKey(event)) return false;
  if (/^f\d+$/.test(key)) return true;
  if (ctrlKey || metaKey)
    return !movingKeys.has(key) && !(shiftKey ? shiftedEditingKeys : editingKeys).has(key);
  return altKey && ["arrowleft", "arrowright", "home", "d", "e", "f"].includes(key);
}

const isDeveloperToolsKey = ({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): boolean =>
  key === "F12" || ((ctrlKey ? shiftKey : metaKey && altKey) && /^[ij]$/i.test(key));
