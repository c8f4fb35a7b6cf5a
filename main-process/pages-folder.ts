import { mkdirSync, readdirSync, renameSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";

const root = join(import.meta.dirname, "..");
/** Holds a folder for each build, named by the time of its start. Windows that are open go on using theirs. */
const builds = join(root, "dist/pages");
const sources = ["ui-process", "page-bridge", "shared", "native", "vite.config.ts", "package-lock.json"];
const OLD_BUILDS_KEPT_MS = 3_600_000;

let folder: Promise<string> | undefined;

/** The folder of the built pages. They are built first where their sources have changed since. */
export function getPagesFolder(): Promise<string> {
  folder ??= findBuild();
  return folder;
}

async function findBuild(): Promise<string> {
  mkdirSync(builds, { recursive: true });
  const times = readdirSync(builds).map(Number);
  const latest = Math.max(0, ...times);
  if (latest > lastChange()) return join(builds, String(latest));

  console.log("Building the pages …");
  const startedAt = Date.now();
  // Several instances may build at once: each in a place of its own, which counts once it is whole.
  const unfinished = join(root, `dist/unfinished-pages-${process.pid}`);
  const { build } = await import("vite");
  await build({ root, logLevel: "warn", build: { outDir: unfinished } });
  const finished = join(builds, String(startedAt));
  renameSync(unfinished, finished);
  for (const time of times) {
    // Another instance may be removing the same ones.
    if (time < startedAt - OLD_BUILDS_KEPT_MS) {
      rmSync(join(builds, String(time)), { recursive: true, force: true, maxRetries: 3 });
    }
  }
  return finished;
}

function lastChange(): number {
  const paths = sources.flatMap((source) => {
    const path = join(root, source);
    if (!statSync(path).isDirectory()) return path;
    return readdirSync(path, { recursive: true, encoding: "utf8" }).map((name) => join(path, name));
  });
  return Math.max(...paths.map((path) => statSync(path).mtimeMs));
}
