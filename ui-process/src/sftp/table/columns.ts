import type { CSSProperties } from "react";
import type { FileEntry } from "#shared/files/file-entry.ts";
import type { SftpSorting } from "#shared/state/sftp.ts";
import { dateText, sizeText } from "../file-texts.ts";

export const HEADER_HEIGHT = 45;
export const ROW_HEIGHT = 40;

interface Column {
  label: string;
  sortBy: SftpSorting["sortBy"];
  style: CSSProperties;
  textOf: (entry: FileEntry) => string;
}

/** A column shares the free width with the others by its grow factor. */
const sized = (width: number, grow: number, shrink = 1): CSSProperties => ({
  flex: `${grow} ${shrink} ${width}px`,
});

export const sftpTableColumns: Column[] = [
  {
    label: "Name",
    sortBy: "filename",
    style: sized(220, 11),
    textOf: ({ title, filename }) => title ?? filename,
  },
  {
    label: "Date Modified",
    sortBy: "mtime",
    // Half a date would say nothing.
    style: sized(120, 6, 0),
    textOf: ({ attrs }) => dateText(attrs.mtime),
  },
  {
    label: "Size",
    sortBy: "size",
    style: sized(80, 4),
    textOf: ({ isDirectory, attrs }) => (isDirectory ? "- -" : sizeText(attrs.size)),
  },
  { label: "Kind", sortBy: "extension", style: sized(80, 4), textOf: ({ extension }) => extension },
];
