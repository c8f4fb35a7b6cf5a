import { createHash } from "node:crypto";
import { open } from "node:fs/promises";

const PIECE_BYTES = 256 * 1024;

/** Reads files one after the other into a single buffer, so a piece is only valid until the next one is asked for. */
export async function* readInPieces(paths: readonly string[]): AsyncGenerator<Buffer> {
  const buffer = Buffer.allocUnsafe(PIECE_BYTES);
  for (const path of paths) {
    await using file = await open(path);
    while (true) {
      const { bytesRead } = await file.read(buffer, 0, PIECE_BYTES);
      if (bytesRead === 0) break;
      yield buffer.subarray(0, bytesRead);
    }
  }
}

/** The size of the bytes, and their SHA-256 in base64. Each piece goes to `take` before the next one is read. */
export async function measure(
  pieces: AsyncIterable<Buffer>,
  take?: (piece: Buffer) => Promise<void>,
): Promise<{ size: number; checksum: string }> {
  const hash = createHash("sha256");
  let size = 0;
  for await (const piece of pieces) {
    hash.update(piece);
    size += piece.length;
    await take?.(piece);
  }
  return { size, checksum: hash.digest("base64") };
}
