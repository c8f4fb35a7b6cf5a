import type { FileReader } from "../file-systems/file-system-client.ts";
import type { SftpSession } from "../sessions/sftp-session.ts";

type Place = [session: SftpSession, path: string];

/** Whether the second file begins with the whole first one, which has about this size. */
export function isBeginningOf(part: Place, whole: Place, size: number): Promise<boolean> {
  return withReader(part, size, (part) => withReader(whole, size, (whole) => beginsAlike(part, whole)));
}

async function beginsAlike(part: FileReader, whole: FileReader): Promise<boolean> {
  let expected = await whole.read();
  for (let block = await part.read(); block.length > 0; block = await part.read()) {
    while (block.length > 0) {
      if (expected.length === 0) expected = await whole.read();
      const length = Math.min(block.length, expected.length);
      if (length === 0 || !block.subarray(0, length).equals(expected.subarray(0, length))) return false;
      block = block.subarray(length);
      expected = expected.subarray(length);
    }
  }
  return true;
}

async function withReader<Result>(
  [session, path]: Place,
  size: number,
  work: (reader: FileReader) => Promise<Result>,
): Promise<Result> {
  const reader = await session.client.createReadStream(session.fullPath(path), size);
  try {
    return await work(reader);
  } finally {
    await reader.close().catch(() => {});
  }
}
