import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { normalize } from "node:path";
import { hasCode } from "#shared/failure.ts";

const openers: Partial<Record<NodeJS.Platform, [command: string, ...args: string[]]>> = {
  darwin: ["open"],
  win32: ["rundll32", "url.dll,FileProtocolHandler"],
};

/** Opens an address or an absolute path with the system's default program. */
export function openWithSystem(target: string): Promise<void> {
  const [command, ...args] = openers[process.platform] ?? ["xdg-open"];
  return new Promise((resolve, reject) => {
    const opener = spawn(command, [...args, target], { stdio: "ignore", detached: true });
    opener.unref();
    opener.on("error", reject);
    opener.on("exit", (code) => {
      if (code) reject(new Error(`${command} has ended with code ${code}`));
      else resolve();
    });
  });
}

/** Starts an application, without a shell, on an absolute path. Resolves to false if there is no such application. */
export async function openWithApplication(application: string, path: string): Promise<boolean> {
  const isMac = process.platform === "darwin";
  if (isMac && !existsSync(application)) return false;
  const [command, ...args] = isMac ? ["open", "-a", application] : [application];
  try {
    const started = spawn(command, [...args, normalize(path)], { stdio: "ignore", detached: true });
    started.unref();
    await once(started, "spawn");
    return true;
  } catch (error) {
    if (hasCode(error, "ENOENT", "ENOTDIR")) return false;
    throw error;
  }
}
