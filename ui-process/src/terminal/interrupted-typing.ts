import { shortcutsBinder } from "../base/shortcuts/shortcuts-binder.ts";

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

/** Keeps them from everything in the window. The earlier this listens, the fewer others get them first. */
export function dropInterruptedKeys(): void {
  addEventListener("pointerdown", () => interruptedKeys.end(), { capture: true });
  addEventListener(
    "keydown",
    (event) => {
      if (!interruptedKeys.takes(event.timeStamp)) return;
      const shortcut = shortcutsBinder.getBoundShortcutFromEvent(event);
      if (shortcut && shortcut.callbackName !== "pasteToTerminal") return interruptedKeys.end();
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    { capture: true },
  );
}
