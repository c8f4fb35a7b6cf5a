import { statfs } from "node:fs/promises";

const MEGABYTE = 1024 * 1024;
/** The program warns of a disk with less than 500 MB free, and closes below 200 MB. No recording should bring that about. */
const LEAST_FREE_BYTES = 600 * MEGABYTE;
/** So much is written in any case: on a small disk, which may never have more free, ordinary sessions are still recorded. */
export const ALWAYS_WRITTEN_BYTES = 8 * MEGABYTE;

/** Whether so much more of a long log can be written to the disk of a folder. */
export async function hasRoomForLog(folder: string, bytes = 0): Promise<boolean> {
  const disk = await statfs(folder).catch(() => undefined);
  return !disk || disk.bavail * disk.frsize - bytes >= LEAST_FREE_BYTES;
}
