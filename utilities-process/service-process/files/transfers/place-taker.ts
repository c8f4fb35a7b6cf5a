import { posix } from "node:path";
import { type FileAttributes, isDirectory } from "#shared/files/file-entry.ts";
import { temporaryName } from "#shared/temporary-name.ts";
import type { SftpSession } from "../sessions/sftp-session.ts";

const ACCESS_BITS = 0o7777;

/**
 * Puts new files and folders, which have grown under a temporary name, where they belong. What stood there before is
 * removed last, so that at any moment the old or the new one is whole.
 */
export class PlaceTaker {
  #destination: SftpSession;
  /** What to do about each temporary path that still stands. A lost connection leaves it for later. */
  #leftovers = new Map<string, () => Promise<void>>();
  /** Old files and folders that have lost their place, by the path under which the new one has grown. */
  #outdated = new Map<string, string>();

  constructor(destination: SftpSession) {
    this.#destination = destination;
  }

  /** A new path in the same folder. What is made there is removed by `clear`, unless it has found its place. */
  pathBeside(path: string): string {
    const temporary = posix.join(posix.dirname(path), temporaryName());
    this.#leftovers.set(temporary, () => this.#remove(temporary));
    return temporary;
  }

  /** If it fails now, `clearAll` tries again. */
  async clear(temporary: string): Promise<void> {
    try {
      await this.#leftovers.get(temporary)?.();
      this.#leftovers.delete(temporary);
    } catch {}
  }

  async clearAll(): Promise<void> {
    await Promise.all([...this.#leftovers.keys()].map((temporary) => this.clear(temporary)));
  }

  /** Gives a new file the owner, group and mode of the old one. Rejects where the system refuses any of them. */
  async keepAttributes(made: string, old: FileAttributes): Promise<void> {
    const { client } = this.#destination;
    const attrs = await client.getAttrs(made);
    if (!attrs) return;
    if (attrs.uid !== old.uid || attrs.gid !== old.gid) await client.chown(made, old.uid, old.gid);
    const mode = old.mode & ACCESS_BITS;
    if ((attrs.mode & ACCESS_BITS) !== mode) await client.chmod(made, mode);
  }

  /** Replaces a file or a link, but no folder. */
  async placeFile(made: string, path: string): Promise<void> {
    const { client } = this.#destination;
    await client.renameOver(made, path).catch(async (error) => {
      const old = await client.getAttrs(path);
      if (!old || isDirectory(old)) throw error;
      await this.clear(await this.#exchange(made, path));
    });
    this.#leftovers.delete(made);
  }

  /** Replaces whatever is there. Rejects if the old one cannot be removed, which a further call tries again. */
  async placeAny(made: string, path: string): Promise<void> {
    const { client } = this.#destination;
    if (!this.#outdated.has(made)) {
      if (!(await client.getAttrs(path))) return client.rename(made, path);
      this.#outdated.set(made, await this.#exchange(made, path));
    }
    const outdated = this.#outdated.get(made)!;
    await this.#remove(outdated);
    this.#leftovers.delete(outdated);
  }

  /** Gives the path at which the old one now waits for its removal. */
  async #exchange(made: string, path: string): Promise<string> {
    const { client } = this.#destination;
    const aside = this.pathBeside(path);
    const removeAside = this.#leftovers.get(aside)!;
    // Until the new one is in place, the old one belongs back.
    this.#leftovers.set(aside, async () => {
      if (!(await client.getAttrs(path))) await client.rename(aside, path);
    });
    try {
      await client.rename(path, aside);
      await client.rename(made, path);
    } catch (error) {
      await this.clear(aside);
      throw error;
    }
    this.#leftovers.set(aside, removeAside);
    return aside;
  }

  #remove(path: string): Promise<void> {
    return this.#destination.clone(posix.dirname(path)).delete(posix.basename(path), { mayBeMissing: true });
  }
}
