import type { TransferEntry } from "./file-entry.ts";

/** What happens to an item whose name exists at the destination. "merge" copies into or over what is there. */
export type TransferBehavior = "merge" | "replace" | "skip" | "duplicate";

export interface TransferQuestion {
  /** The item's name. */
  text: string;
  /** The host and the path, where several items of this name may be asked about. */
  place?: string;
  /** No further clash is left to ask about. */
  isSingle: boolean;
  isDirectory: boolean;
  /** Why the user has to confirm a replacement: parts of the new folder were skipped, or the old file has changed. */
  doubt?: "partsSkipped" | "changedByOthers";
}

export interface TransferAnswer {
  behavior: TransferBehavior;
  forAll: boolean;
}

/** Rejects with `SftpUserError` when the user stops the copy. */
export type RequestTransfer = (question: TransferQuestion) => Promise<TransferAnswer>;

/** An entry that a walk has found. */
export interface TransferNode {
  origin: TransferEntry;
  /** Relative to the folder in which the walk began. */
  path: string;
  /** What a link points to. */
  targetPath?: string;
  /** Why it cannot be copied: its name must not be made into a path, or it could not be read. */
  refusal?: string;
}

/** A failure that waits for the user to retry or skip it. */
export interface DeferredFile {
  source: TransferNode;
  /** Relative to the destination folder; empty when it was not the copy of a file that failed. */
  destination: string;
  error: string;
  /** The file was being written in place, and now holds only a part. */
  isCutShort?: boolean;
}

export interface ProgressReport {
  percentage: number;
  transferred: number;
  length: number;
  /** In milliseconds; null while nothing moves. */
  remaining: number | null;
  /** In bytes a second. */
  speed: number;
}

export type TransferEvent =
  | ({ type: "progress"; filesCount: number; filesTransferred: number; item: TransferNode } & ProgressReport)
  /** So many items are left out, of which so many are files with so many bytes. */
  | { type: "skip"; items: number; files: number; bytes: number }
  | { type: "error"; deferredFiles: DeferredFile[] }
  /** Everything has been copied or skipped. This or "close" is a copy's last event. */
  | { type: "end" }
  /** `cutShort` names files that were being written in place, and may now hold only a part. */
  | { type: "close"; cutShort: string[] };

export function describeTransferFailure(error: unknown, destinationPath: string): string {
  return `${error} while transferring "${destinationPath}".`;
}
