import type { Connection } from "#shared/connecting/connection.ts";
import { getEnvironment } from "#shared/environment/environment.ts";

const NAK = "\x15";
const ESC = "\x1b";

/** The keys that erase the line which is being typed in the shell of a connection. */
export function getClearLineSequence(
  connection?: Pick<Connection, "host" | "protocol" | "shellPath"> | null,
  platform = getEnvironment().platform,
): string {
  if (!connection) return NAK;
  const isLocal = connection.protocol === "local";
  if (!isLocal && connection.host.os_name === "windows") return `${ESC}[1;5~`;
  const isWindowsShell = /(?:cmd|powershell|pwsh)\.exe$/i.test(connection.shellPath);
  return isLocal && platform === "win" && isWindowsShell ? ESC + ESC : NAK;
}

interface InputOptions {
  /** Whether to run the script after typing it. */
  run?: boolean;
  /** Whether to clear the current line first. */
  clearLine?: boolean;
  connection?: Connection | null;
}

/** A script as the keys with which it would be typed. */
export function prepareTerminalInput(
  script: string,
  { run = false, clearLine = false, connection }: InputOptions = {},
): string {
  const keys = script.replace(/\r?\n/g, "\r");
  return (
    (clearLine ? getClearLineSequence(connection) : "") + keys + (run && !keys.endsWith("\r") ? "\r" : "")
  );
}
