import { registerIpcError } from "../codec/errors.ts";

/** Servers of network devices that may end the whole session when a command is run beside the shell. */
const riskyServers = ["Cisco-", "HUAWEI-", "Comware-"];

/** `softwareVersion` is the server's identification line. */
export function hasExecCrashRisk({ softwareVersion }: { softwareVersion: string }): boolean {
  const software = softwareVersion.replace(/^SSH-[\d.]+-/, "");
  return riskyServers.some((name) => software.startsWith(name));
}

/** The command was not run, in order to keep the session alive. */
export class ExecRefusedError extends Error {
  override name = "ExecRefusedError";

  constructor() {
    super("This server can not run a command beside the shell");
  }
}

registerIpcError(ExecRefusedError);
