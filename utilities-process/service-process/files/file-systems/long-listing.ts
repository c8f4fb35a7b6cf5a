import { type FileAttributes, type FileEntry, noOwnership } from "#shared/files/file-entry.ts";

/** Permissions, link count, owner, group (which may hold blanks), then the size or a device's numbers. */
const LONG_LINE = /^(\S{10})\S*\s+\S+\s+(\S+)\s+(.+?)\s+\d+,?\s/;

/** Reads a line as `ls -l` writes it. */
export function parseLongLine(line: string): Pick<FileEntry, "permissions" | "ownership"> {
  const match = LONG_LINE.exec(line);
  if (!match) return { permissions: "", ownership: noOwnership };
  return { permissions: match[1]!, ownership: { user: match[2]!, group: match[3]! } };
}

/** The letter of each kind of file, by the top four bits of its mode. */
const KIND_LETTERS = "?pc?d?b?-?l?s???";

/** The first column of `ls -l`, such as "drwxr-xr-x". */
export function describePermissions({ mode }: FileAttributes): string {
  if (mode === 0) return "";
  const triple = (shift: number, specialBit: number, special: string) => {
    const bits = mode >> shift;
    const execute = mode & specialBit ? special : "-x";
    return `${bits & 4 ? "r" : "-"}${bits & 2 ? "w" : "-"}${execute[bits & 1]}`;
  };
  return (
    KIND_LETTERS[(mode >> 12) & 15] +
    triple(6, 0o4000, "Ss") +
    triple(3, 0o2000, "Ss") +
    triple(0, 0o1000, "Tt")
  );
}
