import { WebSocket } from "ws";

export const PING_MS = 25_000;

/** The service closes silent sockets. One that has not answered a ping by the time of the next counts as lost. */
export function keepPinging(socket: WebSocket): void {
  let isAnswered = true;
  socket.on("pong", () => {
    isAnswered = true;
  });
  const pings = setInterval(() => {
    if (!isAnswered || socket.readyState !== WebSocket.OPEN) return socket.terminate();
    isAnswered = false;
    socket.ping();
  }, PING_MS).unref();
  socket.on("close", () => clearInterval(pings));
}
