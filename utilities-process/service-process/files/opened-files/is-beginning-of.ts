import type { SftpSession } from "../sessions/sftp-session.ts";

const MAX_COMPARED_BYTES = 1024 * 1024;

type Place = [session: SftpSession, path: string];

/** Whether the second file begins with the first one, which has this size. Only their first megabyte is compared. */
export async function isBeginningOf(part: Place, whole: Place, size: number): Promise<boolean> {
  const [start, other] = await Promise.all([part, whole].map((place) => readStart(place, size)));
  return start!.equals(other!);
}

async function readStart([session, path]: Place, size: number): Promise<Buffer> {
  const reader = await session.client.createReadStream(session.fullPath(path), size);
  const blocks: Buffer[] = [];
  try {
    for (let left = Math.min(size, MAX_COMPARED_BYTES); left > 0; left -= blocks.at(-1)!.length) {
      const block = await reader.read();
      if (block.length === 0) break;
      // The reader uses its memory again.
      blocks.push(Buffer.from(block.subarray(0, left)));
    }
    return Buffer.concat(blocks);
  } finally {
    await reader.close().catch(() => {});
  }
}
