/** What terminals read and write: the window's clipboard. */
export interface Clipboard {
  readText(): Promise<string>;
  writeText(text: string): Promise<void>;
}

/** Resolves when the window has the focus, without which the browser refuses to write. */
function focused(): Promise<void> {
  if (document.hasFocus()) return Promise.resolve();
  return new Promise((resolve) => addEventListener("focus", () => resolve(), { once: true }));
}

let lastWrite: symbol | undefined;

export const windowClipboard: Clipboard = {
  readText: () => navigator.clipboard.readText(),
  async writeText(text) {
    const write = Symbol("write");
    lastWrite = write;
    await focused();
    // While the window was in the background, something newer may have been copied.
    if (lastWrite === write) await navigator.clipboard.writeText(text);
  },
};
