import type { Dirent } from "node:fs";
import { opendir, stat } from "node:fs/promises";
import { getEnvironment } from "#shared/environment/environment.ts";
import { type ListedEntry, MOST_LISTED_ENTRIES } from "#shared/service-protocol/listed-entry.ts";

/** The path is absolute or begins with "~". */
export async function listLocalFolder(path: string): Promise<ListedEntry[]> {
  const folder = path.replace(/^~/, () => getEnvironment().homePath);
  const entries: Dirent[] = [];
  for await (const entry of await opendir(folder, { bufferSize: 512 })) {
    if (entries.push(entry) === MOST_LISTED_ENTRIES) break;
  }
  return Promise.all(entries.map(async (entry) => ({ name: entry.name, kind: await kindOf(folder, entry) })));
}

async function kindOf(folder: string, entry: Dirent): Promise<ListedEntry["kind"]> {
  if (!entry.isSymbolicLink()) return entry.isDirectory() ? "folder" : "filepath";
  // Not joined, because that would resolve ".." by the text and not by the links on the way.
  const target = await stat(`${folder}/${entry.name}`).catch(() => undefined);
  return target?.isDirectory() ? "folder" : "symlink";
}
