import { readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join, parse, resolve } from "node:path";
import { hasCode } from "#shared/failure.ts";
import type { FolderContent, FolderEntry, FoundPath } from "./file-choice.ts";

/** Lists a folder. For a file it lists the containing folder, and for a missing path the nearest existing parent. */
export async function listFolder(path: string = homedir()): Promise<FolderContent> {
  const folder = resolve(path);
  try {
    const names = await readdir(folder);
    const entries = await Promise.all(names.map((name) => describe(folder, name)));
    return { path: folder, trail: trailOf(folder), entries: entries.filter((entry) => entry !== undefined) };
  } catch (error) {
    if (!hasCode(error, "ENOENT", "ENOTDIR") || folder === dirname(folder)) throw error;
    return listFolder(dirname(folder));
  }
}

/** Resolves a path that the user typed, relative to a folder. */
export async function findPath(folder: string, text: string): Promise<FoundPath> {
  const path = resolve(folder, text.replace(/^~(?=$|[\\/])/, homedir()));
  const facts = await stat(path).catch(() => undefined);
  return { path, kind: facts && (facts.isDirectory() ? "folder" : "file") };
}

async function describe(folder: string, name: string): Promise<FolderEntry | undefined> {
  const path = join(folder, name);
  try {
    const facts = await stat(path);
    return { name, path, isFolder: facts.isDirectory(), size: facts.size, modifiedAt: facts.mtime };
  } catch {
    // A broken link, or a file that was just deleted.
    return undefined;
  }
}

function trailOf(folder: string): FolderContent["trail"] {
  const { root } = parse(folder);
  const trail = [];
  for (let path = folder; path !== root; path = dirname(path))
    trail.unshift({ name: parse(path).base, path });
  return [{ name: root, path: root }, ...trail];
}
