import type { Connection } from "#shared/connecting/connection.ts";
import { getEnvironment } from "#shared/environment/environment.ts";

const NAK = "\x15";
const ESC = "\x1b";

type ShellOwner = Pick<Connection, "host" | "protocol" | "shellPath">;

const isWindowsShell = (
  { host, protocol, shellPath }: ShellOwner,
  platform = getEnvironment().platform,
): boolean =>
  protocol === "local"
    ? platform === "win" && /(?:cmd|powershell|pwsh)\.exe$/i.test(shellPath)
    : host.os_name === "windows";

/** The keys that erase the line which is being typed in the shell of a connection. */
export function getClearLineSequence(
  connection?: ShellOwner | null,
  platform = getEnvironment().platform,
): string {
  if (!connection || !isWindowsShell(connection, platform)) return NAK;
  return connection.protocol === "local" ? ESC + ESC : `${ESC}[1;5~`;
}
