import { loadFromBridge } from "#page-bridge/load-from-bridge.ts";
import { WINDOWS_MODULE } from "#shared/channels.ts";

/** Saves data where the user wants it, and tells of the end: with the error, if it failed. Who cancels hears nothing. */
export function saveToFile(
  fileName: string,
  data: string | Uint8Array,
  callback: (error?: unknown) => void = () => {},
): void {
  loadFromBridge(WINDOWS_MODULE)
    .saveToFile(fileName, data)
    .then((isSaved) => isSaved && callback(), callback);
}
