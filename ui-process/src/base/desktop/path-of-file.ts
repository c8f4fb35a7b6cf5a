import { shell } from "./shell.ts";

declare global {
  /** The files whose paths the main process is currently being asked for, by request id. */
  var askedFiles: Record<string, File>;
}

globalThis.askedFiles = {};

/** The local path of a dropped file, which the browser only reveals to the main process. */
export async function pathOfFile(file: File): Promise<string> {
  const id = crypto.randomUUID();
  askedFiles[id] = file;
  try {
    return await shell.pathOfFile(id);
  } finally {
    delete askedFiles[id];
  }
}
