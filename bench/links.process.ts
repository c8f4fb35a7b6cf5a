/*
 * Runs as a child process that sends a fixed number of equal chunks over each socket that its
 * parent hands over, through a link or bare, as the first argument says. Both ways hold back when
 * the page falls behind.
 */
import type { IncomingMessage } from "node:http";
import type { Socket } from "node:net";
import { WebSocketServer } from "ws";
import { onHandedOverSocket } from "#shared/node/handed-over-socket.ts";

const [kind, size, count] = [process.argv[2], Number(process.argv[3]), Number(process.argv[4])];
const chunk = new Uint8Array(size).fill(65);

if (kind === "link") {
  onHandedOverSocket(async (page) => {
    for (let index = 0; index < count; index++) {
      page.emit("chunk", chunk);
      await page.drained();
    }
  });
} else {
  const server = new WebSocketServer({ noServer: true });
  // The parent passes on the upgrade request with its socket, and the handshake is completed here.
  process.on("message", (request: IncomingMessage, socket: Socket) => {
    server.handleUpgrade(request, socket, Buffer.alloc(0), async (page) => {
      for (let index = 0; index < count; index++) {
        page.send(chunk);
        // Polling is the only backpressure that a bare socket offers.
        while (page.bufferedAmount > 1024 * 1024) await new Promise((resolve) => setImmediate(resolve));
      }
    });
  });
}
