import { posix } from "node:path";
import { SftpTransferError } from "#shared/files/errors.ts";
import { temporaryName } from "#shared/temporary-name.ts";
import { limitConcurrency } from "../limit-concurrency.ts";
import type { SftpSession } from "../sessions/sftp-session.ts";
import { foldPath } from "./placed.ts";
import type { TransferItemData } from "./transfer-stream.ts";

/**
 * Throws if replacing or merging `overwriting` would destroy something that the copy has to read. One folder can
 * have two names: the same host can be open twice, or be this machine.
 */
export async function refuseOverlap(
  source: SftpSession,
  destination: SftpSession,
  items: TransferItemData[],
  overwriting: TransferItemData[],
): Promise<void> {
  const from = source.clone(await source.client.realpath(source.currentPath));
  const to = destination.clone(await destination.client.realpath(destination.currentPath));
  const above = [from.currentPath];
  for (let up = from.path.at(".."); up.path !== above.at(-1); up = up.at("..")) above.push(up.path);
  const below = items
    .flatMap(({ data }) => data.dirs)
    .filter(({ origin }) => origin.filename === posix.basename(to.currentPath))
    .map(({ path }) => from.fullPath(path));
  const found = await findFolder(to, from, [...above, ...below]);
  if (found === undefined) return;

  // The items' places, as seen from the destination.
  const wayDown = from.currentPath.slice(found.length).replace(/^\//, "");
  const sources = new Set(items.map(({ data }) => foldPath(posix.join(wayDown, data.top.path))));
  const endangered = overwriting.find(({ data: { top, dirs, files, links }, behavior }) => {
    if (!above.includes(found)) return true;
    if (behavior === "replace" && foldPath(`${wayDown}/`).startsWith(foldPath(`${top.path}/`))) return true;
    return [dirs, files, links].some((nodes) => nodes.some(({ path }) => sources.has(foldPath(path))));
  });
  if (!endangered) return;
  const path = destination.fullPath(endangered.data.top.path);
  throw new SftpTransferError(`"${path}" cannot be overwritten: it is, or holds, what is being copied.`);
}

/** Which of the candidates, all folders of `source`, is the current folder of `destination`. */
async function findFolder(
  destination: SftpSession,
  source: SftpSession,
  candidates: string[],
): Promise<string | undefined> {
  const marker = temporaryName();
  const writer = await destination.client
    .createWriteStream(destination.fullPath(marker), { mode: 0o600 })
    .catch(() => undefined);
  if (!writer) {
    const path = candidates.find((path) => path === destination.currentPath);
    return path !== undefined && (await canBeSame(path, source, destination)) ? path : undefined;
  }
  try {
    await writer.close();
    const limit = limitConcurrency();
    // A failed look must not count as "another folder", except above the folders that the user may enter.
    const markers = await Promise.all(
      candidates.map((path) =>
        limit(() => source.client.getAttrs(source.clone(path).fullPath(marker))).catch((error: Error) => {
          if (!/permission denied/i.test(error.message)) throw error;
        }),
      ),
    );
    return candidates.find((_, index) => markers[index]);
  } finally {
    await destination.deleteFile(marker).catch(() => {});
  }
}

/**
 * Whether a folder that both have can be one and the same. Other hosts have folders of the same path, too. Servers may
 * disguise owners and modes, but not when something in a folder was last made or removed.
 */
async function canBeSame(path: string, ...sessions: SftpSession[]): Promise<boolean> {
  const looking = sessions.map(({ client }) => client.getAttrs(path).catch(() => undefined));
  const [time, otherTime] = (await Promise.all(looking)).map((attrs) => Math.floor(attrs?.mtime ?? 0));
  return !time || !otherTime || time === otherTime;
}
