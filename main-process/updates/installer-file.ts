/*
 * Streams an installer to disk under a provisional name, compares its SHA-512 digest with the
 * release's, and then gives it its final name. The check is also exported, so that a file can be
 * examined again just before it is opened.
 */
import { createHash } from "node:crypto";
import { createReadStream, createWriteStream } from "node:fs";
import { mkdir, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import type { Release } from "./feed-release.ts";

/** Downloads a release's installer into `folder`. Only a sound file gets its name. */
export async function downloadInstaller(
  release: Release,
  folder: string,
  onProgress: (percent: number) => void,
): Promise<void> {
  const response = await fetch(release.url);
  if (!response.ok || !response.body) {
    throw new Error(`The download of the update has failed with status ${response.status}.`);
  }
  // A missing header gives 0. The percentage then stays at 0 and no progress is reported.
  const size = Number(response.headers.get("content-length"));
  async function* reportProgress(chunks: AsyncIterable<Uint8Array>) {
    let [received, reported] = [0, 0];
    for await (const chunk of chunks) {
      received += chunk.length;
      // Every report reaches all windows, so only whole percents count.
      const percent = size > 0 ? Math.min(Math.floor((received * 100) / size), 100) : 0;
      // Of 1000 bytes, 405 received make 40 percent; at 409 it is still 40, so nothing is reported
      // again.
      if (percent > reported) onProgress(percent);
      reported = percent;
      yield chunk;
    }
  }

  await mkdir(folder, { recursive: true, mode: 0o700 });
  // It lies in the target folder, so the rename stays within one file system.
  const partial = join(folder, "partial");
  try {
    await pipeline(response.body, reportProgress, createWriteStream(partial));
    await verifyInstaller(partial, release);
    await rename(partial, join(folder, release.fileName));
  } finally {
    // After a successful rename there is nothing left to remove, which `force` tolerates.
    await rm(partial, { force: true });
  }
}

export async function verifyInstaller(path: string, { sha512 }: Release): Promise<void> {
  const hash = createHash("sha512");
  await pipeline(createReadStream(path), hash);
  if (hash.digest("hex") !== sha512) throw new Error("The downloaded update does not match its checksum.");
}
