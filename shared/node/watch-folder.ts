import { type FSWatcher, watch } from "node:fs";
import type { Dispose } from "../dispose.ts";

const LOOK_MS = 1000;

/**
 * Calls back whenever something in the folder may have changed. Other programs may have taken all of the system's watches;
 * then it does so once a second.
 */
export function watchFolder(folder: string, onChange: () => void): Dispose {
  let watcher: FSWatcher | undefined;
  let timer: NodeJS.Timeout | undefined;
  const lookOften = () => {
    timer = setInterval(onChange, LOOK_MS).unref();
  };
  try {
    watcher = watch(folder, { persistent: false }, onChange).on("error", lookOften);
  } catch {
    lookOften();
  }
  return () => {
    watcher?.close();
    clearInterval(timer);
  };
}
