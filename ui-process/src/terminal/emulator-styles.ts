import "@xterm/xterm/css/xterm.css";
import "./terminal.css";

let isAllowed = false;

/** The page only accepts styles with its nonce, and the emulator creates its own without one. */
export function allowEmulatorStyles(): void {
  const nonce = document.querySelector<HTMLElement>("[nonce]")?.nonce;
  if (isAllowed || !nonce) return;
  isAllowed = true;
  const createElement = document.createElement.bind(document);
  document.createElement = ((name: string, options?: ElementCreationOptions) => {
    const element = createElement(name, options);
    if (element instanceof HTMLStyleElement) element.nonce = nonce;
    return element;
  }) as typeof document.createElement;
}
