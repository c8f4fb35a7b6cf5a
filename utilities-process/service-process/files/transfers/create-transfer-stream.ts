import { isRegularFile, isSymbolicLink, type TransferEntry } from "#shared/files/file-entry.ts";
import type { RequestTransfer } from "#shared/files/transfer.ts";
import { limitConcurrency } from "../limit-concurrency.ts";
import type { SftpSession } from "../sessions/sftp-session.ts";
import type { DirectoryData } from "../sessions/walk-tree.ts";
import { DuplicateNameResolver, type ResolvedName } from "./duplicate-name-resolver.ts";
import { foldPath } from "./placed.ts";
import { refuseOverlap } from "./refuse-overlap.ts";
import { TransferStream } from "./transfer-stream.ts";

/** Settles the clashes with the user and walks the items. Null when all of them are skipped. */
export async function createTransferStream(
  source: SftpSession,
  entries: TransferEntry[],
  destination: SftpSession,
  requestTransfer: RequestTransfer,
  signal?: AbortSignal,
): Promise<TransferStream | null> {
  const destinationEntries = await destination.readDirTransfer(".", signal);
  const resolver = new DuplicateNameResolver(entries, destinationEntries, requestTransfer);
  const chosen = new Map<TransferEntry, ResolvedName>();
  for (const entry of entries) {
    const resolved = await resolver.checkTransfer(entry);
    if (resolved.behavior !== "skip") chosen.set(entry, resolved);
  }
  if (chosen.size === 0) return null;
  const answers = [...chosen.values()];
  const namesakes = Map.groupBy(destinationEntries, ({ filename }) => foldPath(filename));
  const trees = await source.getDirectoryData(await readAgain(source, chosen), { destination, signal });
  const items = trees.map((data, index) => {
    const answer = answers[index]!;
    return {
      data,
      ...answer,
      replacesFile:
        answer.behavior === "replace" && isFileOrLinkOver(data, namesakes.get(foldPath(data.top.path))),
    };
  });
  const overwriting = items.filter(({ clashes, behavior }) => clashes && behavior !== "duplicate");
  signal?.throwIfAborted();
  if (overwriting.length > 0) await refuseOverlap(source, destination, items, overwriting);
  return new TransferStream(source, destination, items, { requestTransfer });
}

/** Whatever else is replaced has to step aside for what has grown elsewhere. */
function isFileOrLinkOver({ top, files, links }: DirectoryData, namesakes: TransferEntry[] = []): boolean {
  const isFile = files[0] === top && !top.refusal;
  const isReplaced = ({ attrs }: TransferEntry) => isSymbolicLink(attrs) || (isFile && isRegularFile(attrs));
  return (isFile || links[0] === top) && namesakes.every(isReplaced);
}

/**
 * The panel's listing may be hours old. An item that is gone fails later, like any other that cannot be read, unless
 * it is to replace something: that may be the last copy of it.
 */
function readAgain(source: SftpSession, chosen: Map<TransferEntry, ResolvedName>): Promise<TransferEntry[]> {
  const limit = limitConcurrency();
  const entries = [...chosen].map(([listed, { behavior }]) =>
    limit(() => source.getEntry(listed.filename)).then(
      // Some servers tell the length of a link's text only in listings.
      (entry) => (entry.isLink && listed.isLink ? listed : entry),
      (error) => {
        if (behavior === "replace") throw error;
        return listed;
      },
    ),
  );
  return Promise.all(entries);
}
