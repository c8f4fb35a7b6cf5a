import { writeFileSync } from "node:fs";
import { getEnvironment } from "#shared/environment/environment.ts";

/** Windows runs a script or program that is opened. It asks the user first if the file bears the mark of a browser's download. */
export function markAsDownloaded(path: string): void {
  if (getEnvironment().platform !== "win") return;
  try {
    writeFileSync(`${path}:Zone.Identifier`, "[ZoneTransfer]\r\nZoneId=3\r\n");
  } catch {
    // Some disks, such as those with FAT, can keep no mark.
  }
}
