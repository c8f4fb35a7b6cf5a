export interface FileAttributes {
  /** With the bits that tell the kind of file; 0 when nothing is known. */
  mode: number;
  uid: number;
  gid: number;
  size: number;
  /** In seconds since the epoch, as `mtime`. */
  atime: number;
  mtime: number;
}

/** What a walk or a copy needs to know of a file. */
export interface TransferEntry {
  filename: string;
  /** The kind that picks the icon: "folder", "link", the name's extension in lower case, or "file". */
  extension: string;
  isDirectory: boolean;
  isLink: boolean;
  attrs: FileAttributes;
}

export interface Ownership {
  user: string;
  group: string;
}

/** One row of a listing. */
export interface FileEntry extends TransferEntry {
  isHidden: boolean;
  /** False for a drive, which is no entry of a file system. */
  isSelectable: boolean;
  ownership: Ownership;
  /** As `ls -l` shows them; empty where the system has none. */
  permissions: string;
  /** Shown in place of the name. */
  title?: string;
}

const KIND_BITS = 0o170000;
const DIRECTORY = 0o040000;
const REGULAR_FILE = 0o100000;
const LINK = 0o120000;

export const emptyAttributes: FileAttributes = { mode: 0, uid: 0, gid: 0, size: 0, atime: 0, mtime: 0 };
export const noOwnership: Ownership = { user: "", group: "" };

export const isDirectory = ({ mode }: FileAttributes) => (mode & KIND_BITS) === DIRECTORY;
export const isRegularFile = ({ mode }: FileAttributes) => (mode & KIND_BITS) === REGULAR_FILE;
export const isSymbolicLink = ({ mode }: FileAttributes) => (mode & KIND_BITS) === LINK;

/** A pipe, socket or device: reading one may never end. */
export const isSpecialFile = ({ mode }: FileAttributes) =>
  ![0, DIRECTORY, REGULAR_FILE, LINK].includes(mode & KIND_BITS);

/** "txt" for "notes.txt"; empty for "notes" and for ".profile". */
export function fileExtensionOf(path: string): string {
  return /[^/]\.([^./]*)$/.exec(path)?.[1] ?? "";
}

export function makeTransferEntry(attrs: FileAttributes, filename: string): TransferEntry {
  const kind = { isDirectory: isDirectory(attrs), isLink: isSymbolicLink(attrs) };
  const extension = kind.isDirectory
    ? "folder"
    : kind.isLink
      ? "link"
      : fileExtensionOf(filename).toLowerCase() || "file";
  return { filename, extension, ...kind, attrs };
}

export function makeFileEntry(
  attrs: FileAttributes,
  filename: string,
  { permissions = "", ownership = noOwnership }: Partial<Pick<FileEntry, "permissions" | "ownership">> = {},
): FileEntry {
  const entry = makeTransferEntry(attrs, filename);
  return Object.assign(entry, {
    isHidden: filename.startsWith("."),
    isSelectable: true,
    ownership,
    permissions,
  });
}

/** `name` is a letter and a colon. */
export function makeDriveEntry(name: string): FileEntry {
  return { ...makeFileEntry({ ...emptyAttributes, mode: DIRECTORY }, name), isSelectable: false };
}
