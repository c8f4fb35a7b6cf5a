import type { TransferNode } from "#shared/files/transfer.ts";

/** A node of the source, and its path relative to the destination folder. */
export interface Placed {
  source: TransferNode;
  destination: string;
  /** Something may stand at the destination, and lends a new file its owner, group and mode. */
  mayExist?: boolean;
  /** The user wants this file in the place of the old one, even without that one's owner and group. */
  replacesFile?: boolean;
}

/** Gives the same text for names that a destination may take for one. */
export const foldPath = (path: string) => path.normalize().toLowerCase();
