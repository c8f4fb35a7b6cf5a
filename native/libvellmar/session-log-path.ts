import { join } from "node:path";
import { getEnvironment } from "#shared/environment/environment.ts";

/** Whether the name is a bare file name, without any path. */
export function isSessionLogName(name: unknown): name is string {
  return typeof name === "string" && /^[^/\\\0]+\.log$/.test(name);
}

/** The path of the log with this name. Names come from synced records, so anything but a bare name is refused. */
export function sessionLogPath(name: string, folder?: string): string {
  if (!isSessionLogName(name)) throw new Error("A session log needs a plain file name.");
  return join(folder ?? getEnvironment().sessionLogsPath, name);
}
