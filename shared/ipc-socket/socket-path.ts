import { getEnvironment } from "../environment/environment.ts";
import type { EnvironmentInfo } from "../environment/environment-info.ts";

/** The prefix of all our socket names, which distinguishes them from other files in the folder. */
export const APPSPACE = "app.";

const pathLimits: Partial<Record<string, number>> = { darwin: 104, linux: 108 };

/** A unique id for a process that can be connected to. */
export function makeSocketId(): string {
  return crypto.randomUUID().replaceAll("-", "").slice(0, 12);
}

/** The folder of the sockets. The sandbox of macOS allows the home folder only. */
export function selectSocketRoot(environment: EnvironmentInfo): string {
  const isInSandbox = environment.platform === "mac" && environment.isMacosSandbox;
  const root = isInSandbox ? environment.homePath : environment.userDataPath;
  return root.endsWith("/") ? root : `${root}/`;
}

function buildSocketPath(root: string, appspace: string, id: string): string {
  return root + appspace + id;
}

export function assertSocketPathFits(path: string, platform: string = process.platform): void {
  const limit = pathLimits[platform];
  const length = new TextEncoder().encode(path).length;
  if (limit === undefined || length <= limit) return;
  throw new Error(
    `IPC socket path is ${length} bytes, which exceeds the ${limit} byte limit for unix domain sockets on this platform. The product name, and in the macOS sandbox the user name, are part of this path.`,
  );
}

/** Where the process with this id can be reached; the same on both sides. */
export function socketPathOf(id: string): string {
  const path = buildSocketPath(selectSocketRoot(getEnvironment()), APPSPACE, id);
  assertSocketPathFits(path);
  return process.platform === "win32" ? `\\\\.\\pipe\\${path.replaceAll(/[\\/]/g, "-")}` : path;
}
