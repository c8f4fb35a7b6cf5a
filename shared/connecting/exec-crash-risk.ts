/** Servers of network devices that may end the whole session when a command is run beside the shell. */
const riskyServers = ["Cisco-", "HUAWEI-", "Comware-"];

/** `softwareVersion` is the line that the server introduces itself with. */
export function hasExecCrashRisk({ softwareVersion }: { softwareVersion: string }): boolean {
  const software = softwareVersion.replace(/^SSH-[\d.]+-/, "");
  return riskyServers.some((name) => software.startsWith(name));
}
