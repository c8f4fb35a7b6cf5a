import type { FileChoice, FolderEntry } from "#native/desktop-shell/file-choice.ts";
import { findTypedName } from "../../kit/lists/find-typed-name.ts";

export const compareNames = new Intl.Collator(undefined, { numeric: true, sensitivity: "base" }).compare;
const units = ["B", "KB", "MB", "GB", "TB"];

/** What the user sees of a folder: folders first, then the files that may be chosen. */
export function listEntries(
  entries: FolderEntry[],
  { filters = [] }: Pick<FileChoice, "filters">,
  showsHidden: boolean,
): FolderEntry[] {
  const extensions = filters.flatMap((filter) =>
    filter.extensions.map((extension) => extension.toLowerCase()),
  );
  const takesAll = extensions.length === 0 || extensions.includes("*");
  const fits = ({ name, isFolder }: FolderEntry) =>
    isFolder || takesAll || extensions.some((extension) => name.toLowerCase().endsWith(`.${extension}`));
  return entries
    .filter((entry) => fits(entry) && (showsHidden || !entry.name.startsWith(".")))
    .sort(
      (one, other) => Number(other.isFolder) - Number(one.isFolder) || compareNames(one.name, other.name),
    );
}

export function readableSize(bytes: number, decimals?: number): string {
  const power = Math.min(Math.floor(Math.log2(Math.max(bytes, 1)) / 10), units.length - 1);
  const value = bytes / 1024 ** power;
  return `${value.toFixed(power === 0 ? 0 : (decimals ?? (value >= 100 ? 0 : 1)))} ${units[power]}`;
}

export interface HeldKeys {
  ctrlKey?: boolean;
  metaKey?: boolean;
  shiftKey?: boolean;
}

/** The selection after a click on an entry, with the usual modifier keys. Paths are in the order of selection. */
export function selectEntries(
  selected: string[],
  path: string,
  paths: string[],
  { ctrlKey, metaKey, shiftKey }: HeldKeys,
): string[] {
  if (ctrlKey || metaKey) {
    return selected.includes(path) ? selected.filter((other) => other !== path) : [...selected, path];
  }
  const from = paths.indexOf(selected[0]!);
  if (!shiftKey || from === -1) return [path];
  const to = paths.indexOf(path);
  const range = paths.slice(Math.min(from, to), Math.max(from, to) + 1);
  return from <= to ? range : range.reverse();
}

/** The entry that a key moves to: arrows go to a neighbour, letters to the next name that starts with them. */
export function findByKey<Entry extends { name: string }>(
  entries: Entry[],
  current: number,
  key: string,
): Entry | undefined {
  if (key === "ArrowDown") return entries[Math.min(current + 1, entries.length - 1)];
  if (key === "ArrowUp") return entries[Math.max(current - 1, 0)];
  if (key.length !== 1) return undefined;
  const names = entries.map(({ name }) => name);
  return entries[findTypedName(names, current, key)];
}
