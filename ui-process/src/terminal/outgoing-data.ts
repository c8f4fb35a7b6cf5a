import { Subject } from "#shared/event-stream.ts";
import { interruptedKeys } from "./interrupted-typing.ts";

/** A reserved position in the outgoing data, for text that is still to come. */
interface DataPlace {
  /** Whatever is sent while `send` runs goes out at this position. */
  fill(send: () => void): void;
}

interface Item {
  text: string;
  /** Typed by the user, as opposed to a reply of the emulator. */
  isTyped: boolean;
  isPending: boolean;
}

/**
 * A terminal's outgoing data, kept in the order that the user intended, since pasted text may take a while to read.
 */
export class OutgoingData {
  readonly stream = new Subject<string>();
  /** The part that the user has typed or pasted. */
  readonly typed = new Subject<string>();
  /** Gets all that is typed first. What it takes does not go out. */
  holder: ((keys: string) => boolean) | undefined;
  #waiting: Item[] = [];
  #filled: Item | undefined;

  push(text: string, isTyped: boolean): void {
    if (this.#filled) this.#filled.text += text;
    else if (this.#waiting.length > 0) this.#waiting.push({ text, isTyped, isPending: false });
    else this.#send({ text, isTyped });
  }

  reserve(): DataPlace {
    const item: Item = { text: "", isTyped: true, isPending: true };
    this.#waiting.push(item);
    return {
      fill: (send) => {
        this.#filled = item;
        try {
          send();
        } finally {
          this.#filled = undefined;
          item.isPending = false;
          this.#sendWaiting();
        }
      },
    };
  }

  #sendWaiting(): void {
    while (this.#waiting[0]?.isPending === false) this.#send(this.#waiting.shift()!);
  }

  #send({ text, isTyped }: Pick<Item, "text" | "isTyped">): void {
    if (!text) return;
    // An input method delivers its text although its keys were kept from the page.
    if (isTyped && (interruptedKeys.isGoingOn() || this.holder?.(text))) return;
    this.stream.emit(text);
    if (isTyped) this.typed.emit(text);
  }
}
