import { type Channel, Inbox } from "./channel.ts";

/** The part of a WebSocket that a page's own and that of Node's library have in common. */
interface WebSocketLike {
  binaryType: string;
  readonly readyState: number;
  send(message: Uint8Array<ArrayBuffer>): void;
  close(): void;
  addEventListener(event: "open" | "close" | "error", listener: () => void): void;
  addEventListener(event: "message", listener: (message: { data: unknown }) => void): void;
}

const CONNECTING = 0;
const OPEN = 1;

/** Serves both ends: in a page its own WebSocket, in Node one of the "ws" library. */
export function webSocketChannel(socket: WebSocketLike): Channel {
  // A page would get blobs, which can only be read asynchronously and so out of order.
  if (socket.binaryType === "blob") socket.binaryType = "arraybuffer";
  const inbox = new Inbox();
  const early: Uint8Array<ArrayBuffer>[] = [];
  socket.addEventListener("open", () => {
    for (const message of early.splice(0)) socket.send(message);
  });
  socket.addEventListener("message", ({ data }) => {
    inbox.take(data instanceof ArrayBuffer ? new Uint8Array(data) : (data as Uint8Array));
  });
  // An error is always followed by "close", which is all that the link needs.
  socket.addEventListener("error", () => {});
  socket.addEventListener("close", () => inbox.close());

  return {
    send(message) {
      if (socket.readyState === CONNECTING) early.push(message);
      else if (socket.readyState === OPEN) socket.send(message);
    },
    onMessage: inbox.onMessage,
    onClose: inbox.onClose,
    close: () => socket.close(),
  };
}
