import type { ChildProcess } from "node:child_process";
import type { IncomingMessage } from "node:http";
import type { Socket } from "node:net";
import { WebSocketServer } from "ws";
import { Link } from "../link/link.ts";
import { webSocketChannel } from "../link/web-socket-channel.ts";

/** What the other process must know of a page's request to answer it. */
interface HandedOverRequest extends Pick<IncomingMessage, "method" | "url" | "headers"> {
  /** The bytes that the page has sent after its request. */
  head: Uint8Array;
}

/** Hands a page's checked connection to a child process. From then on none of its data passes through this one. */
export function handOverSocket(
  child: ChildProcess,
  { method, url, headers }: IncomingMessage,
  socket: Socket,
  head: Uint8Array,
): void {
  const request: HandedOverRequest = { method, url, headers, head };
  // Until the child has confirmed, this process would keep reading and swallow the page's first messages. Node has
  // no public way to stop that: a paused socket still fills its buffer.
  (socket as Socket & { _handle?: { readStop(): void } })._handle?.readStop();
  child.send(request, socket, (error) => {
    if (error) socket.destroy();
  });
}

/** Takes the connections that the parent hands over, and completes them. */
export function onHandedOverSocket(onClient: (client: Link) => void): void {
  const webSockets = new WebSocketServer({ noServer: true, maxPayload: 2 ** 31 - 1 });
  process.on("message", ({ head, ...request }: HandedOverRequest, socket?: Socket) => {
    if (!socket) return;
    webSockets.handleUpgrade(request as IncomingMessage, socket, Buffer.from(head), (webSocket) =>
      onClient(new Link(webSocketChannel(webSocket))),
    );
  });
}
