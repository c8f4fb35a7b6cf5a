import { decode, encode } from "../codec/codec.ts";
import type { Dispose } from "../dispose.ts";
import type { Channel } from "./channel.ts";

/** What the other side sees of an object: the same operations, all of them awaited. */
export type Remote<Module> = {
  [Name in keyof Module]: Module[Name] extends (...args: infer Arguments) => infer Result
    ? (...args: Arguments) => Promise<Awaited<Result>>
    : never;
};

/** Raised by every call whose answer can no longer come. */
export class LinkClosedError extends Error {
  override name = "LinkClosedError";
  ignorable = true;

  constructor(message = "The other process has gone.") {
    super(message);
  }
}

/** Above this a sender should wait for `drained` before it sends more. */
const DRAINED_BELOW_BYTES = 1024 * 1024;
const DRAIN_CHECK_MS = 4;

type Operations = Record<string, (...args: never[]) => unknown>;
type Message =
  | ["call", id: number, module: string, operation: string, args: unknown[]]
  | ["answer", id: number, value: unknown]
  | ["failure", id: number, error: unknown]
  | ["event", name: string, data: unknown];

/**
 * Calls and events between two processes over one channel. Each side provides modules and uses those of the
 * other; events are one-way. Everything arrives in the order in which it was sent.
 */
export class Link {
  readonly closed: Promise<void>;
  #channel: Channel;
  #modules = new Map<string, Operations>();
  #listeners = new Map<string, Set<(data: never) => void>>();
  #awaited = new Map<number, PromiseWithResolvers<unknown>>();
  #lastId = 0;
  #isClosed = false;

  constructor(channel: Channel) {
    this.#channel = channel;
    const closed = Promise.withResolvers<void>();
    this.closed = closed.promise;
    channel.onClose(() => {
      this.#isClosed = true;
      for (const answer of this.#awaited.values()) answer.reject(new LinkClosedError());
      this.#awaited.clear();
      closed.resolve();
    });
    channel.onMessage((bytes) => this.#receive(decode(bytes) as Message));
  }

  /** Lets the other side call the operations of `module`. */
  provide(name: string, module: object): Dispose {
    this.#modules.set(name, module as Operations);
    return () => {
      if (this.#modules.get(name) === module) this.#modules.delete(name);
    };
  }

  use<Module extends object>(name: string): Remote<Module> {
    return new Proxy({} as Remote<Module>, {
      get: (_, operation) => {
        // An object with an operation "then" would be taken for a promise by whoever awaits it.
        if (typeof operation !== "string" || operation === "then") return undefined;
        return (...args: unknown[]) => this.#call(name, operation, args);
      },
    });
  }

  emit(event: string, data?: unknown): void {
    this.#send(["event", event, data]);
  }

  on<Data>(event: string, listener: (data: Data) => void): Dispose {
    const listeners = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, listeners.add(listener));
    return () => listeners.delete(listener);
  }

  /** Settles once little enough waits to be sent, or the link has closed. */
  async drained(): Promise<void> {
    while (!this.#isClosed && this.#channel.unsentBytes > DRAINED_BELOW_BYTES) {
      await new Promise((resolve) => setTimeout(resolve, DRAIN_CHECK_MS));
    }
  }

  close(): void {
    this.#channel.close();
  }

  #call(module: string, operation: string, args: unknown[]): Promise<unknown> {
    if (this.#isClosed) return Promise.reject(new LinkClosedError());
    const id = ++this.#lastId;
    const answer = Promise.withResolvers<unknown>();
    this.#awaited.set(id, answer);
    this.#send(["call", id, module, operation, args]);
    return answer.promise;
  }

  #send(message: Message): void {
    if (!this.#isClosed) this.#channel.send(encode(message));
  }

  #receive(message: Message): void {
    switch (message[0]) {
      case "call":
        void this.#answer(message[1], message[2], message[3], message[4]);
        break;
      case "answer":
        this.#take(message[1])?.resolve(message[2]);
        break;
      case "failure":
        this.#take(message[1])?.reject(message[2]);
        break;
      case "event":
        for (const listener of this.#listeners.get(message[1]) ?? []) listener(message[2] as never);
    }
  }

  async #answer(id: number, name: string, operation: string, args: unknown[]): Promise<void> {
    try {
      const module = this.#modules.get(name);
      const isOffered = module && operation in module && !(operation in Object.prototype);
      if (!isOffered) throw new Error(`"${name}" offers no operation "${operation}".`);
      this.#send(["answer", id, await module[operation]!(...(args as never[]))]);
    } catch (error) {
      this.#send(["failure", id, error]);
    }
  }

  #take(id: number): PromiseWithResolvers<unknown> | undefined {
    const answer = this.#awaited.get(id);
    this.#awaited.delete(id);
    return answer;
  }
}
