import { failureOf } from "#shared/failure.ts";

/** The channel for each processor type, by the path in the installer's configuration. */
const channels: Record<string, Record<string, string>> = {
  "mac-universal": { x64: "mac", arm64: "mac-arm64" },
  "mac-beta-universal": { x64: "mac-beta", arm64: "mac-beta-arm64" },
};

/** An Intel build that runs on an Apple processor gets the build for that processor. */
const translatedChannels: Record<string, Record<string, string>> = {
  mac: { x64: "mac-arm64" },
  "mac-beta": { x64: "mac-beta-arm64" },
};

export function getUpdateChannel(updatePath: string, arch: string, isUnderArm64Translation: boolean): string {
  const table = isUnderArm64Translation ? translatedChannels : channels;
  return table[updatePath]?.[arch] ?? updatePath;
}

const transientNetworkFailures = new Set(
  [
    "CONNECTION_CLOSED",
    "CONNECTION_RESET",
    "CONNECTION_TIMED_OUT",
    "INTERNET_DISCONNECTED",
    "NAME_NOT_RESOLVED",
    "NETWORK_CHANGED",
    "NETWORK_IO_SUSPENDED",
    "TIMED_OUT",
    "ADDRESS_UNREACHABLE",
    "PROXY_CONNECTION_FAILED",
    "CONNECTION_REFUSED",
  ].map((name) => `net::ERR_${name}`),
);

const networkFailureByCode: Record<string, string> = {
  UND_ERR_SOCKET: "CONNECTION_CLOSED",
  ECONNRESET: "CONNECTION_RESET",
  ETIMEDOUT: "CONNECTION_TIMED_OUT",
  UND_ERR_CONNECT_TIMEOUT: "CONNECTION_TIMED_OUT",
  ENETUNREACH: "INTERNET_DISCONNECTED",
  ENOTFOUND: "NAME_NOT_RESOLVED",
  EAI_AGAIN: "NAME_NOT_RESOLVED",
  UND_ERR_HEADERS_TIMEOUT: "TIMED_OUT",
  UND_ERR_BODY_TIMEOUT: "TIMED_OUT",
  EHOSTUNREACH: "ADDRESS_UNREACHABLE",
  ECONNREFUSED: "CONNECTION_REFUSED",
};

/** `fetch` says only that it has failed, and keeps the reason in the error's cause. */
export function nameNetworkFailure(error: Error): Error {
  const name = networkFailureByCode[failureOf(error.cause).code ?? ""];
  return name ? new Error(`net::ERR_${name}`, { cause: error }) : error;
}

/** Failures caused by being offline or by an installation that cannot update. They are not faults of the program. */
export function isTransientUpdateError(error: unknown): boolean {
  const { message, code, syscall, path } = failureOf<NodeJS.ErrnoException>(error);
  const isWithoutConfiguration =
    code === "ENOENT" && syscall === "open" && fileNameOf(path ?? "") === "app-update.yml";
  return transientNetworkFailures.has(message) || isWithoutConfiguration;
}

export const fileNameOf = (path: string): string => path.split(/[\\/]/).at(-1)!;
