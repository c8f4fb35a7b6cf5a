import type { IncomingMessage } from "node:http";
import type { WebSocket } from "ws";

/** So long without a byte in either direction, and the connection counts as lost. */
export function closeWhenSilent(socket: WebSocket, silenceMs: number): void {
  // A server that takes the connection and never answers is silent, too.
  const opening = setTimeout(() => socket.terminate(), silenceMs);
  socket.on("upgrade", ({ socket: connection }: IncomingMessage) => {
    // The library sets a limit of its own in between.
    socket.on("open", () => void connection.setTimeout(silenceMs, () => socket.terminate()));
  });
  for (const event of ["open", "close"]) socket.on(event, () => clearTimeout(opening));
}
