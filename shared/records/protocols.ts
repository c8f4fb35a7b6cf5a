/** How a terminal reaches its other end; "stream" is another person's shared terminal. */
export type Protocol = "ssh" | "mosh" | "telnet" | "local" | "serial" | "stream";

type MaybeProtocol = string | null | undefined;

function oneOf(...protocols: Protocol[]) {
  return (protocol: MaybeProtocol): boolean => (protocols as MaybeProtocol[]).includes(protocol);
}

export const requiresAddress = oneOf("ssh", "mosh", "telnet");
export const requiresUsername = oneOf("ssh", "mosh");
export const supportsSessionLogs = oneOf("ssh", "telnet", "local", "serial");
export const supportsPasswordPromptDetection = oneOf("ssh", "mosh", "telnet", "local", "serial");
/** Whether the shell history of such a session can be imported. */
export const supportsHistoryImport = oneOf("ssh", "local");

/** The member of a host or group that holds the settings of a protocol. */
export function getAllowedConfigName(protocol: MaybeProtocol): "ssh_config" | "telnet_config" | null {
  if (protocol === "ssh" || protocol === "mosh") return "ssh_config";
  return protocol === "telnet" ? "telnet_config" : null;
}
