const editingKeys = new Set(["a", "c", "v", "x", "y", "z", "backspace", "delete", "home", "end", "insert"]);
const pressesWithoutDefault = new WeakSet<KeyboardEvent>();

/** Keeps the browser from doing in our window what it does in its own: print, open a tab, go back, show a file. */
export function suppressBrowserHabits(): void {
  // First of all, since whoever handles a key may keep it from going further.
  addEventListener(
    "keydown",
    (event) => {
      if (!isBrowserShortcut(event)) return;
      event.preventDefault();
      pressesWithoutDefault.add(event);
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
  // Its menu is of use where a text is edited.
  addEventListener("contextmenu", (event) => {
    if (!(event.target as Element).matches("input, textarea, [contenteditable]")) event.preventDefault();
  });
  for (const type of ["dragover", "drop"]) addEventListener(type, (event) => event.preventDefault());
}

/** Whether somebody on the page has taken a key press; one that only the browser was denied is still free. */
export const isTaken = (event: KeyboardEvent): boolean =>
  event.defaultPrevented && !pressesWithoutDefault.has(event);

export function isBrowserShortcut(event: KeyboardEvent): boolean {
  const { key, ctrlKey, metaKey, altKey } = event;
  // Some keyboards write letters with this one.
  if (event.getModifierState("AltGraph")) return false;
  if (/^F\d+$/.test(key)) return true;
  if (ctrlKey || metaKey) return !editingKeys.has(key.toLowerCase()) && !key.startsWith("Arrow");
  return altKey && ["ArrowLeft", "ArrowRight", "Home", "d", "e", "f"].includes(key);
}
