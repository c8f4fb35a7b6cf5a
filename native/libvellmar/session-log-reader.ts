import { open } from "node:fs/promises";
import sodium, { type StateAddress } from "libsodium-wrappers";
import {
  HEADER_BYTES,
  isFrameLength,
  LENGTH_BYTES,
  MAGIC,
  READ_BYTES,
  VERSION,
} from "./session-log-format.ts";

/**
 * Yields the output of all recordings of a log in order, then one empty chunk. An incomplete frame is skipped. A
 * tampered frame throws, after everything before it has been yielded.
 */
export async function* readSessionLog({
  path,
  key,
  separator,
}: {
  path: string;
  key: Uint8Array;
  /** Is yielded between two recordings. */
  separator?: Uint8Array;
}): AsyncGenerator<Uint8Array, void> {
  await sodium.ready;
  const file = await open(path);
  try {
    let state: StateAddress | undefined;
    let bytes: Buffer = Buffer.alloc(0);
    for await (const piece of file.createReadStream({ highWaterMark: READ_BYTES, autoClose: false })) {
      bytes = Buffer.concat([bytes, piece as Buffer]);
      let start = 0;
      while (bytes.length - start >= LENGTH_BYTES) {
        const number = bytes.readUInt32BE(start);
        const end = start + (number === MAGIC ? HEADER_BYTES : LENGTH_BYTES + number);
        if (number === MAGIC) {
          if (bytes.length < end) break;
          if (bytes[start + LENGTH_BYTES] !== VERSION)
            throw new Error("The session log has an unknown format.");
          if (state !== undefined && separator) yield separator;
          const header = bytes.subarray(start + LENGTH_BYTES + 1, end);
          state = sodium.crypto_secretstream_xchacha20poly1305_init_pull(header, key);
        } else {
          if (!state || !isFrameLength(number)) throw damaged();
          if (bytes.length < end) break;
          const cipherText = bytes.subarray(start + LENGTH_BYTES, end);
          const frame = sodium.crypto_secretstream_xchacha20poly1305_pull(state, cipherText, null);
          if (!frame) throw damaged();
          if (frame.message.length > 0) yield frame.message;
        }
        start = end;
      }
      bytes = bytes.subarray(start);
    }
    yield new Uint8Array();
  } finally {
    await file.close();
  }
}

function damaged(): Error {
  return new Error("The session log is damaged.");
}
