import type { Socket } from "node:net";

/**
 * Reads one message from a socket and leaves the rest for the next reader. `measure` returns the message's length
 * as soon as its first bytes reveal it.
 */
export function readExactly(
  socket: Socket,
  measure: number | ((beginning: Buffer) => number | undefined),
): Promise<Buffer> {
  const { promise, resolve, reject } = Promise.withResolvers<Buffer>();
  let received = Buffer.alloc(0);
  const take = (chunk: Buffer) => {
    received = Buffer.concat([received, chunk]);
    const length = typeof measure === "number" ? measure : measure(received);
    if (length === undefined ? received.length < MAX_MESSAGE_SIZE : received.length < length) return;
    stop();
    if (length === undefined) return reject(new Error("The answer has no end"));
    if (received.length > length) socket.unshift(received.subarray(length));
    resolve(received.subarray(0, length));
  };
  const fail = () => {
    stop();
    reject(new Error("The connection was closed"));
  };
  const stop = () => {
    socket.pause().off("data", take).off("end", fail).off("close", fail);
  };
  socket.on("data", take).on("end", fail).on("close", fail);
  socket.resume();
  // A socket that has closed before does not say so again.
  if (socket.destroyed) fail();
  return promise;
}

const MAX_MESSAGE_SIZE = 64 * 1024;
