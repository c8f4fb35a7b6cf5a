import { decode, encode } from "../codec/codec.ts";
import type { Dispose } from "../dispose.ts";
import { failureOf } from "../failure.ts";
import { logger } from "../logger/logger.ts";
import type { Channel } from "./channel.ts";

/** A module as the other side sees it: the same operations, all asynchronous. */
export type Remote<Module> = {
  [Name in keyof Module]: Module[Name] extends (...args: infer Arguments) => infer Result
    ? (...args: Arguments) => Promise<Awaited<Result>>
    : never;
};

/** Thrown by every call whose answer can no longer come. */
export class LinkClosedError extends Error {
  override name = "LinkClosedError";
  ignorable = true;

  constructor(message = "The other process has gone.") {
    super(message);
  }
}

/** Above this a sender should wait for `drained` before it sends more. */
const DRAINED_BELOW_BYTES = 1024 * 1024;
/**
 * How much a receiver handles before it acknowledges: rarely enough to be cheap, often enough to keep data flowing.
 */
const REPORT_EVERY_BYTES = DRAINED_BELOW_BYTES / 8;

type Operations = Record<string, (...args: never[]) => unknown>;
type Message =
  | ["call", id: number, module: string, operation: string, args: unknown[]]
  | ["answer", id: number, value: unknown]
  | ["failure", id: number, error: unknown]
  | ["event", name: string, data: unknown]
  | ["handled", bytes: number];

/**
 * An encoded event. Encoding is the slowest step, so it is done once for several links, and not at all for
 * forwarding.
 */
export interface WrittenEvent {
  readonly bytes: Uint8Array<ArrayBuffer>;
}

export const writeEvent = (event: string, data: unknown): WrittenEvent => ({
  bytes: encode(["event", event, data] satisfies Message),
});

type EventListener<Data> = (data: Data, received: WrittenEvent) => unknown;

/**
 * Calls and events between two processes over one channel. Each side provides modules and uses the other's; events
 * are one-way. Everything arrives in the order in which it was sent. The receiver acknowledges the events that it
 * has handled, so a sender knows its backlog, wherever that is buffered. A heavy sender awaits `drained` now and
 * then, so that a slow reader slows it down instead of filling memory.
 */
export class Link {
  readonly closed: Promise<void>;
  #channel: Channel;
  #modules = new Map<string, Operations>();
  #listeners = new Map<string, Set<EventListener<never>>>();
  #awaited = new Map<number, PromiseWithResolvers<unknown>>();
  #lastId = 0;
  #isClosed = false;
  #unhandledBytes = 0;
  #unreportedBytes = 0;
  #drained: PromiseWithResolvers<void> | undefined;

  constructor(channel: Channel) {
    this.#channel = channel;
    const closed = Promise.withResolvers<void>();
    this.closed = closed.promise;
    channel.onClose(() => {
      this.#isClosed = true;
      for (const answer of this.#awaited.values()) answer.reject(new LinkClosedError());
      this.#awaited.clear();
      this.#drained?.resolve();
      closed.resolve();
    });
    // Deferred, so that a caller that awaits the link's creation can still subscribe before the first message.
    setTimeout(() => channel.onMessage((bytes) => this.#receive(bytes as Uint8Array<ArrayBuffer>)));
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
        // An object with a "then" method would be mistaken for a promise when it is awaited.
        if (typeof operation !== "string" || operation === "then") return undefined;
        return (...args: unknown[]) => this.#call(name, operation, args);
      },
    });
  }

  emit(event: string, data?: unknown): void {
    if (this.#isClosed) return;
    this.#unhandledBytes += this.#send(["event", event, data]);
  }

  emitWritten({ bytes }: WrittenEvent): void {
    if (this.#isClosed) return;
    this.#channel.send(bytes);
    this.#unhandledBytes += bytes.length;
  }

  /** An event counts as handled when its listeners have returned and any promises that they returned have settled. */
  on<Data>(event: string, listener: EventListener<Data>): Dispose {
    const listeners = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, listeners.add(listener));
    return () => listeners.delete(listener);
  }

  /** Bytes of events that the other side has not handled yet: unsent, in transit, or queued there. */
  get unhandledBytes(): number {
    return this.#unhandledBytes;
  }

  /** Resolves once the backlog is small enough, or the link has closed. */
  async drained(): Promise<void> {
    if (this.#isClosed || this.#unhandledBytes <= DRAINED_BELOW_BYTES) return;
    this.#drained ??= Promise.withResolvers();
    await this.#drained.promise;
  }

  close(): void {
    this.#channel.close();
  }

  #call(module: string, operation: string, args: unknown[]): Promise<unknown> {
    if (this.#isClosed) return Promise.reject(new LinkClosedError());
    const id = ++this.#lastId;
    const answer = Promise.withResolvers<unknown>();
    this.#awaited.set(id, answer);
    try {
      this.#send(["call", id, module, operation, args]);
    } catch (error) {
      // An argument could not be encoded.
      this.#take(id)?.reject(error);
    }
    return answer.promise;
  }

  #send(message: Message): number {
    if (this.#isClosed) return 0;
    const bytes = encode(message);
    this.#channel.send(bytes);
    return bytes.length;
  }

  #receive(bytes: Uint8Array<ArrayBuffer>): void {
    const message = decode(bytes) as Message;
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
        this.#tellListeners(message[1], message[2], { bytes });
        break;
      case "handled":
        this.#unhandledBytes -= message[1];
        if (this.#unhandledBytes > DRAINED_BELOW_BYTES) break;
        this.#drained?.resolve();
        this.#drained = undefined;
    }
  }

  #tellListeners(event: string, data: unknown, received: WrittenEvent): void {
    const unsettled: Promise<unknown>[] = [];
    for (const listener of this.#listeners.get(event) ?? []) {
      const report = (error: unknown) => logger.exception(`Handling the event "${event}" failed`, error);
      try {
        const outcome = listener(data as never, received);
        if (outcome instanceof Promise) unsettled.push(outcome.catch(report));
      } catch (error) {
        report(error);
      }
    }
    const { length } = received.bytes;
    if (unsettled.length === 0) this.#countHandled(length);
    else void Promise.all(unsettled).then(() => this.#countHandled(length));
  }

  #countHandled(size: number): void {
    this.#unreportedBytes += size;
    if (this.#unreportedBytes < REPORT_EVERY_BYTES) return;
    this.#send(["handled", this.#unreportedBytes]);
    this.#unreportedBytes = 0;
  }

  async #answer(id: number, name: string, operation: string, args: unknown[]): Promise<void> {
    try {
      const module = this.#modules.get(name);
      const isOffered = module && operation in module && !(operation in Object.prototype);
      if (!isOffered) throw new Error(`"${name}" offers no operation "${operation}".`);
      this.#send(["answer", id, await module[operation]!(...(args as never[]))]);
    } catch (error) {
      this.#sendFailure(id, error);
    }
  }

  #sendFailure(id: number, error: unknown): void {
    try {
      this.#send(["failure", id, failureOf(error)]);
    } catch {
      // The error has a field that cannot be encoded, but the caller still has to learn of the failure.
      this.#send(["failure", id, new Error(String(error))]);
    }
  }

  #take(id: number): PromiseWithResolvers<unknown> | undefined {
    const answer = this.#awaited.get(id);
    this.#awaited.delete(id);
    return answer;
  }
}
