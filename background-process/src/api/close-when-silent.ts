import type { IncomingMessage } from "node:http";
import type { WebSocket } from "ws";

/** Terminates the socket when no byte has passed in either direction for `silenceMs`. */
export function closeWhenSilent(socket: WebSocket, silenceMs: number): void {
  // Also covers a server that accepts the connection and never responds.
  const opening = setTimeout(() => socket.terminate(), silenceMs);
  socket.on("upgrade", ({ socket: connection }: IncomingMessage) => {
    // Set after opening, because the library overwrites the timeout until then.
    socket.on("open", () => void connection.setTimeout(silenceMs, () => socket.terminate()));
  });
  for (const event of ["open", "close"]) socket.on(event, () => clearTimeout(opening));
}
