import { shell } from "./shell.ts";

declare global {
  /** Files that main is asked about at this moment, by an id of the question. */
  var askedFiles: Record<string, File>;
}

globalThis.askedFiles = {};

/** Where a file that was dropped on the window lies on this machine; the browser tells only us. */
export async function pathOfFile(file: File): Promise<string> {
  const id = crypto.randomUUID();
  askedFiles[id] = file;
  try {
    return await shell.pathOfFile(id);
  } finally {
    delete askedFiles[id];
  }
}
