import { spawn } from "node:child_process";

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
