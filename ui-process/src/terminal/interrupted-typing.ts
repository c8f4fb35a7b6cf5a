import { Subject } from "#shared/event-stream.ts";
import { shortcutsBinder } from "../base/shortcuts/shortcuts-binder.ts";
import { isModifierKey, isScrollingKey } from "./terminal-keys.ts";

/** Whoever types nothing for so long has looked at the screen. */
const PAUSE_MS = 1000;

/**
 * What is typed on after its session has gone. Of a cut "cd old; rm -r *", the rest must not run anywhere else, so it
 * goes nowhere until the user pauses. Times are those of events.
 */
export class InterruptedTyping {
  #lastAt = Number.NEGATIVE_INFINITY;

  /** Whatever follows this moment without a pause belongs to the interrupted typing. */
  begin(at = performance.now()): void {
    this.#lastAt = Math.max(this.#lastAt, at);
  }

  end(): void {
    this.#lastAt = Number.NEGATIVE_INFINITY;
  }

  isGoingOn(at = performance.now()): boolean {
    return at - this.#lastAt < PAUSE_MS;
  }

  /** Whether what is typed at this moment belongs to it, and so prolongs it. */
  takes(at = performance.now()): boolean {
    const isTaken = this.isGoingOn(at);
    if (isTaken) this.begin(at);
    return isTaken;
  }
}

/** The keys of this window that belong to no session any more. A click, or a shortcut, turns to something else. */
export const interruptedKeys = new InterruptedTyping();

/**
 * Enter, pressed again and again while the interrupted keys go nowhere. That is no part of a line: the user wants the
 * terminal back.
 */
export const onRepeatedEnter = new Subject<KeyboardEvent>();

/** Takes note of a key that has reached nothing: what follows it without a pause is meant for the same place. */
export function noteLostKey(event: KeyboardEvent, at = event.timeStamp): void {
  const isTyped = !isModifierKey(event) && !isScrollingKey(event);
  if (isTyped && !shortcutsBinder.getBoundShortcutFromEvent(event)) interruptedKeys.begin(at);
}

/** Keeps them from everything in the window. The earlier this listens, the fewer others get them first. */
export function dropInterruptedKeys(): void {
  let former = "";
  addEventListener("pointerdown", () => interruptedKeys.end(), { capture: true });
  addEventListener(
    "keydown",
    (event) => {
      if (isScrollingKey(event)) return;
      const { key, repeat, timeStamp } = event;
      const isRepeatedEnter = key === "Enter" && former === key && !repeat;
      former = "";
      if (!interruptedKeys.takes(timeStamp)) return;
      const shortcut = shortcutsBinder.getBoundShortcutFromEvent(event);
      if (shortcut && shortcut.callbackName !== "pasteToTerminal") return interruptedKeys.end();
      former = key;
      event.preventDefault();
      event.stopImmediatePropagation();
      if (isRepeatedEnter) onRepeatedEnter.emit(event);
    },
    { capture: true },
  );
}
