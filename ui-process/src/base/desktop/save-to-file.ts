import { loadFromBridge } from "#page-bridge/load-from-bridge.ts";
import { WINDOWS_MODULE } from "#shared/channels.ts";

/**
 * Saves data to a file that the user chooses, then calls back, with the error if it failed. Cancelling calls
 * nothing.
 */
export function saveToFile(
  fileName: string,
  data: string | Uint8Array,
  callback: (error?: unknown) => void = () => {},
): void {
  loadFromBridge(WINDOWS_MODULE)
    .saveToFile(fileName, data)
    .then((isSaved) => isSaved && callback(), callback);
}
