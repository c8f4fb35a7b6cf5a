import {
  accessSync,
  constants,
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
} from "node:fs";
import { join } from "node:path";
import { attempt } from "#shared/result.ts";
import { findUserDataPath } from "./user-data-path.ts";

export const root = join(import.meta.dirname, "..");

const OLD_BUILDS_KEPT_MS = 3_600_000;

interface BuiltFolderOptions {
  /** Shown to the user, and used as the folder's name. */
  name: string;
  sources: string[];
  /**
   * The build contains absolute paths, so it is invalid once the program has been moved, and it needs the packages
   * beside it.
   */
  isTiedToPlace?: boolean;
  /** Builds into a folder that does not exist yet. */
  build(folder: string): Promise<unknown>;
}

/** The last modification time of each source folder or file, looked up once per run. */
const changes = new Map<string, number>();

/** Returns the latest build of the sources, building it first if they have changed. */
export async function getBuiltFolder(options: BuiltFolderOptions): Promise<string> {
  const { name, sources, isTiedToPlace, build } = options;
  const changedAt = Math.max(...sources.map(lastChange));
  // Each holds one folder per build, named by its start time. A running instance keeps using the build that it started
  // with. Whoever may not write to the program's folder, which belongs to another user, builds for themselves.
  const folders = isTiedToPlace
    ? [join(root, "dist", name + root.replaceAll(/\W+/g, "-"))]
    : [join(root, "dist", name), join(findUserDataPath(process.argv.slice(2)), "builds", name)];
  for (const folder of folders) {
    const latest = Math.max(0, ...timesIn(folder));
    if (latest > changedAt) return keepInUse(join(folder, String(latest)));
  }

  const builds = findWritable(folders);
  const times = timesIn(builds);
  console.log(`Building the ${name} …`);
  const startedAt = Date.now();
  // Several instances may build at once, each in its own folder, which only counts as a build once it is complete.
  const unfinished = join(builds, `../unfinished-${name}-${process.pid}`);
  await build(unfinished);
  const finished = join(builds, String(startedAt));
  try {
    renameSync(unfinished, finished);
  } catch (error) {
    // Another instance that began in the same millisecond was faster. Its build is as good.
    if (!existsSync(finished)) throw error;
    rmSync(unfinished, { recursive: true });
  }
  for (const time of times) removeUnused(join(builds, String(time)));
  return keepInUse(finished);
}

const timesIn = (builds: string): number[] => (existsSync(builds) ? readdirSync(builds).map(Number) : []);

/** Gives the first folder that can be written to, or throws why the last one cannot. */
function findWritable([folder, ...others]: string[]): string {
  const outcome = attempt(() => {
    mkdirSync(folder!, { recursive: true });
    accessSync(folder!, constants.W_OK);
  });
  if (outcome.ok) return folder!;
  if (others.length === 0) throw outcome.error;
  return findWritable(others);
}

function lastChange(source: string): number {
  let latest = changes.get(source);
  if (latest === undefined) {
    latest = lastChangeBelow(join(root, source));
    changes.set(source, latest);
  }
  return latest;
}

/** Tests are no part of a build. Every start waits for this, which is why it asks only once about each file. */
function lastChangeBelow(path: string): number {
  const stats = statSync(path);
  if (!stats.isDirectory()) return stats.mtimeMs;
  const names = readdirSync(path).filter((name) => !name.endsWith(".test.ts"));
  return Math.max(stats.mtimeMs, ...names.map((name) => lastChangeBelow(join(path, name))));
}

/** Keeps the build from being cleaned up: a program that runs for days still loads parts of it on demand. */
function keepInUse(folder: string): string {
  const touch = () => {
    try {
      utimesSync(folder, new Date(), new Date());
    } catch {
      // Another user has made this build, and keeps or removes it.
    }
  };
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
