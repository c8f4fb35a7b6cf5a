import { readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join, parse, resolve } from "node:path";
import type { FolderContent, FolderEntry, FoundPath } from "./file-choice.ts";

/** Reads a folder; of a file's path the folder that holds it, and of one that is gone the nearest that is there. */
export async function listFolder(path: string = homedir()): Promise<FolderContent> {
  const folder = resolve(path);
  try {
    const names = await readdir(folder);
    const entries = await Promise.all(names.map((name) => describe(folder, name)));
    return { path: folder, trail: trailOf(folder), entries: entries.filter((entry) => entry !== undefined) };
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if ((code !== "ENOENT" && code !== "ENOTDIR") || folder === dirname(folder)) throw error;
    return listFolder(dirname(folder));
  }
}

/** What a text that the user typed in a folder stands for. */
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
    // A link to nowhere, or a file that was deleted just now.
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
