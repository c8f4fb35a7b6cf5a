import { shortcutsBinder } from "../base/shortcuts/shortcuts-binder.ts";
import { interruptedKeys } from "./interrupted-typing.ts";
import { isKeyboardHeld } from "./keyboard-holder.ts";
import { isModifierKey } from "./terminal-keys.ts";

/** A terminal that has not come by then will not come. */
const LONGEST_WAIT_MS = 5000;

/**
 * What the user types after opening a terminal and before that has the keyboard. The shell gets all of it or nothing:
 * of "cd old; rm -r *", the beginning must not be lost, and the rest run.
 */
class EarlyTyping {
  /** Of several that open together, any may get the keyboard. */
  #terminalIds = new Set<string>();
  #begunAt = 0;
  #lastAt = 0;
  /** Undefined once there was a key that is no text. */
  #text: string | undefined = "";

  expect(terminalId: string): void {
    if (!this.isExpecting) {
      this.#terminalIds.clear();
      this.#text = "";
    }
    this.#terminalIds.add(terminalId);
    this.#begunAt = performance.now();
  }

  get isExpecting(): boolean {
    return this.#terminalIds.size > 0 && performance.now() - this.#begunAt < LONGEST_WAIT_MS;
  }

  add(event: KeyboardEvent): void {
    const { key, repeat, timeStamp, ctrlKey, altKey, metaKey } = event;
    // The key that has opened the terminal may still be held.
    if (repeat && this.#text === "") return;
    this.#lastAt = timeStamp;
    const isChord = (ctrlKey || altKey || metaKey) && !event.getModifierState("AltGraph");
    const typed = key === "Enter" ? "\r" : key;
    if (this.#text === undefined || isChord || typed.length > 1) this.#text = undefined;
    else this.#text += typed;
  }

  /** Hands the text to the terminal, which has the keyboard now, if it can take any. */
  deliver(terminalId: string, type: ((text: string) => void) | undefined): void {
    if (!this.#terminalIds.has(terminalId)) return;
    const text = this.#text;
    const isWhole = text !== undefined && this.isExpecting;
    if (!type || !isWhole) {
      this.drop();
      return;
    }
    this.#terminalIds.clear();
    if (text) type(text);
  }

  /** Lets it go nowhere, nor what the user adds to it without a pause. */
  drop(): void {
    if (this.#terminalIds.size > 0 && this.#text !== "") interruptedKeys.begin(this.#lastAt);
    this.#terminalIds.clear();
  }
}

export const earlyTyping = new EarlyTyping();

/** Keeps it from everything else in the window. Call this before `dropInterruptedKeys`. */
export function holdEarlyTyping(): void {
  addEventListener("pointerdown", () => earlyTyping.drop(), { capture: true });
  addEventListener(
    "keydown",
    (event) => {
      if (!earlyTyping.isExpecting || isModifierKey(event)) return;
      // The terminal asks a question first, or the user has turned to something else.
      if (isKeyboardHeld() || shortcutsBinder.getBoundShortcutFromEvent(event)) {
        earlyTyping.drop();
        return;
      }
      event.preventDefault();
      event.stopImmediatePropagation();
      earlyTyping.add(event);
    },
    { capture: true },
  );
}
