const editingKeys = new Set(["a", "c", "v", "x", "y", "z", "backspace", "delete", "home", "end", "insert"]);

/**
 * Keeps the browser from doing what its own shortcuts mean: printing the page, opening a tab, going back. It runs
 * after everybody else, and leaves alone what edits a text.
 */
export function suppressBrowserKeys(): void {
  addEventListener("keydown", (event) => {
    if (!event.defaultPrevented && isBrowserShortcut(event)) event.preventDefault();
  });
  // The browser zooms by the wheel, too.
  const stopZoom = (event: WheelEvent) => {
    if (event.ctrlKey) event.preventDefault();
  };
  addEventListener("wheel", stopZoom, { passive: false });
}

export function isBrowserShortcut(event: KeyboardEvent): boolean {
  const { key, ctrlKey, metaKey, altKey } = event;
  // Some keyboards write letters with this one.
  if (event.getModifierState("AltGraph")) return false;
  if (/^F\d+$/.test(key)) return true;
  if (ctrlKey || metaKey) return !editingKeys.has(key.toLowerCase()) && !key.startsWith("Arrow");
  return altKey && ["ArrowLeft", "ArrowRight", "Home", "d", "e", "f"].includes(key);
}
