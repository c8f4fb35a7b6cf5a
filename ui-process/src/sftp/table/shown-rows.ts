import { emptyAttributes, type FileEntry, makeFileEntry } from "#shared/files/file-entry.ts";
import type { SftpSorting } from "#shared/state/sftp.ts";
import { compareNames } from "../../base/desktop/folder-listing.ts";

/** The row that leads to the folder above. */
export const parentEntry: FileEntry = {
  ...makeFileEntry(emptyAttributes, ".."),
  extension: "folder",
  isDirectory: true,
  isHidden: false,
  isSelectable: false,
};

type Comparison = (one: FileEntry, other: FileEntry) => number;

const byName: Comparison = (one, other) => compareNames(one.filename, other.filename);

const comparisons: Record<SftpSorting["sortBy"], Comparison> = {
  filename: byName,
  mtime: (one, other) => one.attrs.mtime - other.attrs.mtime,
  // A folder's own size is not shown, and says nothing about its content.
  size: (one, other) => (one.isDirectory ? 0 : one.attrs.size - other.attrs.size),
  extension: (one, other) => compareNames(one.extension, other.extension),
};

/** Folders come first in either direction, and equal entries go by their names. */
export function sortEntries(entries: FileEntry[], { sortBy, sortDirection }: SftpSorting): FileEntry[] {
  const compare = comparisons[sortBy];
  const sign = sortDirection === "ascending" ? 1 : -1;
  return entries.toSorted(
    (one, other) =>
      Number(other.isDirectory) - Number(one.isDirectory) || sign * compare(one, other) || byName(one, other),
  );
}

export function filterEntries(entries: FileEntry[], search: string, showHiddenFiles: boolean): FileEntry[] {
  const part = search.toLowerCase();
  return entries.filter(
    ({ filename, isHidden }) => (showHiddenFiles || !isHidden) && filename.toLowerCase().includes(part),
  );
}
