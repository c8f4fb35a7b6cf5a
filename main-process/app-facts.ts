import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import type { AppFacts } from "#shared/node/collect-environment.ts";

const appPath = join(import.meta.dirname, "..");

export function getAppFacts(userDataPath: string): AppFacts {
  const { version } = JSON.parse(readFileSync(join(appPath, "package.json"), "utf8"));
  return {
    isReady: true,
    appPath,
    userDataPath,
    downloadsPath: findDownloadsFolder(),
    version,
    locale: navigator.language,
    isPackaged: false,
  };
}

/** On Linux the downloads folder may have been moved, or have a name in the user's language. */
function findDownloadsFolder(): string {
  const home = homedir();
  const usual = join(home, "Downloads");
  if (process.platform !== "linux") return usual;
  try {
    const file = join(process.env.XDG_CONFIG_HOME || join(home, ".config"), "user-dirs.dirs");
    const named = /^XDG_DOWNLOAD_DIR="(.+)"$/m.exec(readFileSync(file, "utf8"))?.[1];
    return named?.replace("$HOME", home) ?? usual;
  } catch {
    return usual;
  }
}
