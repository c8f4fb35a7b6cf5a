import { type Channel, Inbox } from "./channel.ts";

/** What a child process and a process that is one itself have in common. */
interface ProcessEnd {
  readonly connected?: boolean;
  send?(message: unknown, handle: undefined, options: object, done: (error: Error | null) => void): boolean;
  disconnect?(): void;
  on(event: "message", listener: (message: unknown) => void): unknown;
  on(event: "disconnect", listener: () => void): unknown;
}

/**
 * Node's own channel between a process and its child, both started with `serialization: "advanced"`. Messages
 * that are no bytes belong to somebody else: open sockets are handed over on the same channel.
 */
export function processChannel(end: ProcessEnd): Channel {
  const inbox = new Inbox();
  end.on("message", (message) => {
    if (message instanceof Uint8Array) inbox.take(message);
  });
  end.on("disconnect", () => inbox.close());
  return {
    send(message) {
      // The other side may die while a message is on its way: "disconnect" tells it, the error is not needed.
      if (end.connected) end.send?.(message, undefined, {}, () => {});
    },
    onMessage: inbox.onMessage,
    onClose: inbox.onClose,
    close() {
      if (end.connected) end.disconnect?.();
    },
  };
}
