import { mkdirSync, readdirSync, renameSync, rmSync, statSync, utimesSync } from "node:fs";
import { join } from "node:path";

export const root = join(import.meta.dirname, "..");

const OLD_BUILDS_KEPT_MS = 3_600_000;

interface BuiltFolderOptions {
  /** For the user, and as the name of its place. */
  name: string;
  sources: string[];
  /** What is built holds paths into this folder: of no use once the program has been moved. */
  isTiedToPlace?: boolean;
  /** Fills a folder that is not there yet. */
  build(folder: string): Promise<unknown>;
}

/** When the sources of one folder, or one file, have changed last; looked up once in a run. */
const changes = new Map<string, number>();

/** Gives a folder that is made from sources: the last one, or a new one where the sources have changed since. */
export async function getBuiltFolder(options: BuiltFolderOptions): Promise<string> {
  const { name, sources, isTiedToPlace, build } = options;
  // Holds a folder for each build, named by the time of its start. Who has begun with one goes on using it.
  const builds = join(root, "dist", name + (isTiedToPlace ? root.replaceAll(/\W+/g, "-") : ""));
  mkdirSync(builds, { recursive: true });
  const times = readdirSync(builds).map(Number);
  const latest = Math.max(0, ...times);
  if (latest > Math.max(...sources.map(lastChange))) return keepInUse(join(builds, String(latest)));

  console.log(`Building the ${name} …`);
  const startedAt = Date.now();
  // Several instances may build at once: each in a place of its own, which counts once it is whole.
  const unfinished = join(root, `dist/unfinished-${name}-${process.pid}`);
  await build(unfinished);
  const finished = join(builds, String(startedAt));
  renameSync(unfinished, finished);
  for (const time of times) removeUnused(join(builds, String(time)));
  return keepInUse(finished);
}

function lastChange(source: string): number {
  let latest = changes.get(source);
  if (latest === undefined) {
    const path = join(root, source);
    const paths = statSync(path).isDirectory()
      ? readdirSync(path, { recursive: true, encoding: "utf8" }).map((name) => join(path, name))
      : [path];
    latest = Math.max(...paths.map((path) => statSync(path).mtimeMs));
    changes.set(source, latest);
  }
  return latest;
}

/** A program that runs for days loads parts of its build only when they are needed. */
function keepInUse(folder: string): string {
  const touch = () => utimesSync(folder, new Date(), new Date());
  touch();
  setInterval(touch, OLD_BUILDS_KEPT_MS / 4).unref();
  return folder;
}

function removeUnused(folder: string): void {
  // Another instance may be removing the same one.
  const usedAt = statSync(folder, { throwIfNoEntry: false })?.mtimeMs ?? Date.now();
  if (usedAt < Date.now() - OLD_BUILDS_KEPT_MS)
    rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
}
