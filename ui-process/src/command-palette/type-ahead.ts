import { shortcutsBinder } from "../base/shortcuts/shortcuts-binder.ts";

/** If whatever was asked for never comes, the keyboard must not stay dead. */
const LONGEST_HOLD_MS = 10_000;
const commandKeys = new Set(["Enter", "Escape", "Backspace", "ArrowUp", "ArrowDown"]);

/** A run of characters, or one key that does something else. */
export type TypedAhead = { text: string } | { key: string };

let typed: TypedAhead[] = [];
let hold: AbortController | undefined;

/**
 * Keeps what the user types while the palette or a new tab is on its way to the screen. It would else be lost, or go
 * to the shell that still has the focus.
 */
export const typeAhead = {
  hold(): void {
    if (hold) return;
    hold = new AbortController();
    const { signal } = hold;
    addEventListener("keydown", keep, { capture: true, signal });
    addEventListener("pointerdown", typeAhead.release, { capture: true, signal });
    const timer = setTimeout(typeAhead.release, LONGEST_HOLD_MS);
    signal.addEventListener("abort", () => clearTimeout(timer));
  },

  get isEmpty(): boolean {
    return typed.length === 0;
  },

  /** The earliest of what was kept. Once there is nothing more, keys go their usual way again. */
  take(): TypedAhead | undefined {
    if (typed.length === 0) typeAhead.release();
    return typed.shift();
  },

  /** Forgets what was kept. */
  release(): void {
    hold?.abort();
    hold = undefined;
    typed = [];
  },
};

function keep(event: KeyboardEvent): void {
  const { key, ctrlKey, metaKey, altKey } = event;
  const isText = [...key].length === 1;
  if (!isText && !commandKeys.has(key)) return;
  // A shortcut turns to something else.
  if (shortcutsBinder.getBoundShortcutFromEvent(event)) {
    typeAhead.release();
    return;
  }
  event.preventDefault();
  event.stopImmediatePropagation();
  // Some keyboards write characters with AltGr, which Windows reports as Ctrl with Alt.
  if (metaKey || (ctrlKey && !altKey)) return;
  const last = typed.at(-1);
  if (isText && last && "text" in last) last.text += key;
  else typed.push(isText ? { text: key } : { key });
}
