import { type Channel, Inbox } from "./channel.ts";

/** What a `ChildProcess` and a child's own `process` object have in common. */
interface ProcessEnd {
  readonly connected?: boolean;
  send?(message: unknown, handle: undefined, options: object, done: (error: Error | null) => void): boolean;
  disconnect?(): void;
  on(event: "message", listener: (message: unknown) => void): unknown;
  on(event: "disconnect", listener: () => void): unknown;
}

/**
 * Node's IPC channel between a process and its child, using `serialization: "advanced"`. Messages that are not
 * bytes are ignored, because open sockets are handed over on the same channel.
 */
export function processChannel(end: ProcessEnd): Channel {
  const inbox = new Inbox();
  end.on("message", (message) => {
    if (message instanceof Uint8Array) inbox.take(message);
  });
  end.on("disconnect", () => inbox.close());
  return {
    send(message) {
      // The other side may die while a message is in transit. "disconnect" reports that, so the error is ignored.
      if (end.connected) end.send?.(message, undefined, {}, () => {});
    },
    onMessage: inbox.onMessage,
    onClose: inbox.onClose,
    close() {
      if (end.connected) end.disconnect?.();
    },
  };
}
