import { join } from "node:path";
import { getEnvironment } from "#shared/environment/environment.ts";

/** Where a log of this name lies. Names come with synced records, so anything but a bare name is refused. */
export function sessionLogPath(name: string): string {
  if (!/^[^/\\\0]+\.log$/.test(name)) throw new Error("A session log needs a plain file name.");
  return join(getEnvironment().sessionLogsPath, name);
}
