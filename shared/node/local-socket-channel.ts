import type { Socket } from "node:net";
import { type Channel, Inbox } from "../link/channel.ts";

const LENGTH_BYTES = 4;

/** A local socket carries a byte stream, so each message is prefixed with its length. */
export function localSocketChannel(socket: Socket): Channel {
  const inbox = new Inbox();
  const parts: Buffer[] = [];
  let waitingBytes = 0;
  let neededBytes = LENGTH_BYTES;
  let isLengthNext = true;

  const take = (length: number): Buffer => {
    const joined = parts.length === 1 ? parts[0]! : Buffer.concat(parts);
    parts.length = 0;
    if (joined.length > length) parts.push(joined.subarray(length));
    waitingBytes -= length;
    return joined.subarray(0, length);
  };

  socket.on("data", (data: Buffer) => {
    parts.push(data);
    waitingBytes += data.length;
    while (waitingBytes >= neededBytes) {
      const bytes = take(neededBytes);
      neededBytes = isLengthNext ? bytes.readUInt32BE() : LENGTH_BYTES;
      isLengthNext = !isLengthNext;
      if (isLengthNext) inbox.take(bytes);
    }
  });
  // An error is always followed by "close", which is all that the link needs.
  socket.on("error", () => {});
  socket.on("close", () => inbox.close());

  return {
    send(message) {
      if (!socket.writable) return;
      const length = Buffer.allocUnsafe(LENGTH_BYTES);
      length.writeUInt32BE(message.length);
      socket.cork();
      socket.write(length);
      socket.write(message);
      socket.uncork();
    },
    onMessage: inbox.onMessage,
    onClose: inbox.onClose,
    // What has been sent still arrives.
    close: () => socket.end(() => socket.destroy()),
  };
}
