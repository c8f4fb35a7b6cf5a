/*
 * Gives the page a receive function that opens a socket, counts the arriving bytes and closes it
 * at the expected total. Both kinds feed the same counter, so they differ only in how a chunk
 * arrives.
 */
import { Link } from "#shared/link/link.ts";
import { webSocketChannel } from "#shared/link/web-socket-channel.ts";

declare global {
  var receive: (kind: string, bytes: number) => Promise<number>;
}

/** Resolves to the milliseconds between the first byte and the last. */
globalThis.receive = (kind, bytes) =>
  new Promise((resolve) => {
    const socket = new WebSocket(`/ipc/${kind}`);
    let [start, received] = [0, 0];
    const take = (length: number) => {
      start ||= performance.now();
      received += length;
      if (received < bytes) return;
      socket.close();
      resolve(performance.now() - start);
    };
    if (kind === "link") {
      new Link(webSocketChannel(socket)).on<Uint8Array>("chunk", (chunk) => take(chunk.length));
    } else {
      // Without this, messages would arrive as Blobs, which have no byteLength.
      socket.binaryType = "arraybuffer";
      socket.onmessage = ({ data }) => take(data.byteLength);
    }
  });
