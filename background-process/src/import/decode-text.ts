import { isUtf8 } from "node:buffer";

const byteOrderMarks = [
  ["utf-16le", [0xff, 0xfe]],
  ["utf-16be", [0xfe, 0xff]],
  ["utf-8", [0xef, 0xbb, 0xbf]],
] as const;

/** The text of a file that another program has written. Fails for a binary file. */
export function decodeText(bytes: Uint8Array): string {
  const [marked] =
    byteOrderMarks.find(([, mark]) => mark.every((byte, place) => bytes[place] === byte)) ?? [];
  const text = new TextDecoder(marked ?? (isUtf8(bytes) ? "utf-8" : "windows-1252")).decode(bytes);
  if (text.includes("\0")) throw new Error("The file is not text.");
  return text;
}
