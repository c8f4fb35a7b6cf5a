import { execFile } from "node:child_process";
import { mkdirSync, realpathSync, rmSync } from "node:fs";
import { join } from "node:path";
import { promisify } from "node:util";
import { getBuiltFolder, root } from "../built-folder.ts";

const specPackage = join(root, "node_modules/@withfig/autocomplete");

let folder: Promise<string> | undefined;

/** The folder with the syntax of the commands that autocomplete knows. */
export function getCompletionFolder(): Promise<string> {
  folder ??= getBuiltFolder({
    name: "completions",
    sources: ["main-process/completion-data", "package-lock.json"],
    build: (target) => convertSpecs(specPackage, target),
  });
  return folder;
}

/** The package's files are code, so they are read by a process that may write nowhere but into `target`. */
export async function convertSpecs(packageFolder: string, target: string): Promise<void> {
  mkdirSync(target, { recursive: true });
  const [scripts, from, to] = [import.meta.dirname, realpathSync(packageFolder), realpathSync(target)];
  const converting = promisify(execFile)(
    process.execPath,
    [
      "--permission",
      ...[scripts, from].map((readable) => `--allow-fs-read=${readable}`),
      `--allow-fs-write=${to}`,
      "--experimental-vm-modules",
      "--disallow-code-generation-from-strings",
      "--no-warnings",
      ...[join(scripts, "convert-specs.child.ts"), from, to],
    ],
    { env: {} },
  );
  const giveUp = () => {
    converting.child.kill("SIGKILL");
    rmSync(target, { recursive: true, force: true, maxRetries: 3 });
  };
  process.once("exit", giveUp);
  await converting.finally(() => process.off("exit", giveUp));
}
