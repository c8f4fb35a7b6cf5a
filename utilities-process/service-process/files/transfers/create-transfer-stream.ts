import type { TransferEntry } from "#shared/files/file-entry.ts";
import type { RequestTransfer } from "#shared/files/transfer.ts";
import type { SftpSession } from "../sessions/sftp-session.ts";
import { DuplicateNameResolver, type ResolvedName } from "./duplicate-name-resolver.ts";
import { refuseOverlap } from "./refuse-overlap.ts";
import { TransferStream } from "./transfer-stream.ts";

/** Settles the clashes with the user and walks the items. Null when all of them are skipped. */
export async function createTransferStream(
  source: SftpSession,
  entries: TransferEntry[],
  destination: SftpSession,
  requestTransfer: RequestTransfer,
): Promise<TransferStream | null> {
  const resolver = new DuplicateNameResolver(entries, await destination.readDirTransfer(), requestTransfer);
  const chosen = new Map<TransferEntry, ResolvedName>();
  for (const entry of entries) {
    const resolved = await resolver.checkTransfer(entry);
    if (resolved.behavior !== "skip") chosen.set(entry, resolved);
  }
  if (chosen.size === 0) return null;
  const trees = await source.getDirectoryData([...chosen.keys()], destination);
  const items = trees.map((data) => ({ data, ...chosen.get(data.top.origin)! }));
  const overwriting = items.filter(({ clashes, behavior }) => clashes && behavior !== "duplicate");
  if (overwriting.length > 0) await refuseOverlap(source, destination, items, overwriting);
  return new TransferStream(source, destination, items);
}
