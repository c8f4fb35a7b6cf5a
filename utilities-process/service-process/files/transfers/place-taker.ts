import { posix } from "node:path";
import { type FileAttributes, isDirectory, isSymbolicLink } from "#shared/files/file-entry.ts";
import { isConnectionLost } from "#shared/files/is-connection-lost.ts";
import { temporaryName } from "#shared/temporary-name.ts";
import { isForbidden } from "../failure-reasons.ts";
import { limitConcurrency } from "../limit-concurrency.ts";
import type { SftpSession } from "../sessions/sftp-session.ts";
import { foldPath } from "./placed.ts";

const ALL_MODE_BITS = 0o7777;
/** Not the set-user-id bit and its kin, which another user could plant. */
export const PERMISSION_BITS = 0o777;

/** Says more than the "Failure" with which most servers answer. */
export function inTheWay(attrs: FileAttributes): Error {
  const kind = isDirectory(attrs) ? "folder" : isSymbolicLink(attrs) ? "link" : "file";
  return new Error(`A ${kind} of the same name is in the way`);
}

/**
 * Puts new files and folders, which have grown under a temporary name, where they belong. What stood there before is
 * removed last, so that at any moment the old or the new one is whole.
 */
export class PlaceTaker {
  #destination: SftpSession;
  /**
   * The temporary paths of what is to be removed, which a lost connection leaves for later. An old file or folder goes back to
   * its place if nothing has taken that.
   */
  #leftovers = new Map<string, { place?: string }>();
  /** The temporary paths of what has lost its place, by the path under which the new one has grown. */
  #outdated = new Map<string, string>();
  /** The first path that was taken of all that differ in case only. */
  #taken = new Map<string, string>();

  constructor(destination: SftpSession) {
    this.#destination = destination;
  }

  /** A new path in the same folder. What is made there is removed by `clear`, unless it has found its place. */
  pathBeside(path: string): string {
    const temporary = temporaryPathBeside(path);
    this.markAsLeftover(temporary);
    return temporary;
  }

  /** From now on, `clear` and `clearAll` remove what this copy has made there. */
  markAsLeftover(made: string): void {
    this.#leftovers.set(made, {});
  }

  /** Whether what has grown there has taken the place of something else. */
  hasPlaced(made: string): boolean {
    return this.#outdated.has(made);
  }

  /** If it fails now, `clearAll` tries again. */
  async clear(temporary: string): Promise<void> {
    await this.#remove(temporary).catch(() => {});
  }

  /** Must not run while something takes its place. */
  async clearAll(): Promise<void> {
    const limit = limitConcurrency();
    await Promise.all([...this.#leftovers.keys()].map((temporary) => limit(() => this.clear(temporary))));
  }

  /**
   * Gives a new file the owner, group, mode and access list of the old one. With `isOwn`, it goes on to belong to the user.
   * Rejects where the system refuses any of that.
   */
  async keepAttributes(made: string, path: string, old: FileAttributes, isOwn: boolean): Promise<void> {
    const { client } = this.#destination;
    const attrs = await client.getAttrs(made);
    if (!attrs) return;
    const uid = isOwn ? attrs.uid : old.uid;
    if (attrs.uid !== uid || attrs.gid !== old.gid) await client.chown(made, uid, old.gid);
    // The list grants rights to the file's group, which must be the old one by now.
    await client.copyAccessList(path, made);
    const mode = old.mode & (uid === old.uid ? ALL_MODE_BITS : PERMISSION_BITS);
    if ((attrs.mode & ALL_MODE_BITS) !== mode) await client.chmod(made, mode);
  }

  /** Notes that something of this copy stands there. */
  take(path: string): void {
    const folded = foldPath(path);
    if (!this.#taken.has(folded)) this.#taken.set(folded, path);
  }

  /** On a disk that ignores case, the second of two names that differ in nothing else would replace the first. */
  async refuseTaken(path: string): Promise<void> {
    const { client } = this.#destination;
    const taken = this.#taken.get(foldPath(path));
    if (taken === undefined || taken === path || !(await client.getAttrs(path))) return;
    const [names, takenNames] = [path.split("/"), taken.split("/")];
    const depth = names.findIndex((name, index) => name !== takenNames[index]);
    const siblings = await client.readdirTransfer(names.slice(0, depth).join("/") || "/");
    const alike = siblings.filter(({ filename }) => foldPath(filename) === foldPath(names[depth]!));
    // Both paths exist. A disk that tells them apart lists both.
    if (alike.length > 1) return;
    throw new Error(
      `The disk takes the name for that of "${posix.basename(taken)}", which was copied before`,
    );
  }

  /** Rejects if something has come to the place of a new file while that was on its way. */
  async refuseNewcomer(path: string): Promise<void> {
    const other = await this.#destination.client.getAttrs(path).catch((error) => {
      // Some servers let nobody look, or have another word for a free place.
      if (isConnectionLost(error)) throw error;
    });
    if (other) throw new Error("Another file has come there since the copy began");
  }

  /** Some servers let nobody rename a file, or have no hidden names. They say so even of one that does not exist. */
  canRename(operation: "rename" | "renameOver"): Promise<boolean> {
    const [from, to] = [temporaryName(), temporaryName()].map((name) => this.#destination.fullPath(name));
    return this.#destination.client[operation](from!, to!).then(
      () => true,
      (error) => !isForbidden(error),
    );
  }

  /** Replaces this file or link. */
  async placeFile(made: string, path: string, old: FileAttributes | undefined): Promise<void> {
    const { client } = this.#destination;
    const place = () =>
      client.renameOver(made, path).catch(async (error) => {
        const current = await client.getAttrs(path);
        if (!current || isDirectory(current)) throw error;
        await this.clear(await this.#exchange(made, path));
      });
    await (old && isSymbolicLink(old) ? this.replaceLink(path, old, place) : place());
    this.#leftovers.delete(made);
  }

  /** Replaces whatever is there. Rejects if the old one cannot be removed, which a further call tries again. */
  async placeAny(made: string, path: string): Promise<void> {
    const { client } = this.#destination;
    if (!this.#outdated.has(made)) {
      const [old, grown] = await Promise.all([path, made].map((either) => client.getAttrs(either)));
      // What was made has its place already if only the answer to that was lost.
      if (old && !grown) return;
      const place = () => client.rename(made, path);
      if (!old) return place();
      if (isSymbolicLink(old)) return this.replaceLink(path, old, place);
      this.#outdated.set(made, await this.#exchange(made, path));
    }
    await this.#remove(this.#outdated.get(made)!);
  }

  /** Some servers would replace what the link leads to. So the link goes first, and comes back if nothing takes its place. */
  async replaceLink(path: string, old: FileAttributes, place: () => Promise<void>): Promise<void> {
    const { client } = this.#destination;
    const target = await client.readlink(path, old.size);
    await client.unlink(path);
    await place().catch(async (error) => {
      await client.symlink(path, target).catch(() => {});
      throw error;
    });
  }

  /** Gives the path at which the old one now waits for its removal. */
  async #exchange(made: string, path: string): Promise<string> {
    const aside = temporaryPathBeside(path);
    this.#leftovers.set(aside, { place: path });
    await this.#destination.client.exchange(path, aside, made).catch(async (error) => {
      await this.clear(aside);
      throw error;
    });
    return aside;
  }

  async #remove(temporary: string): Promise<void> {
    const { client } = this.#destination;
    const place = this.#leftovers.get(temporary)?.place;
    if (place && !(await client.getAttrs(place))) await client.rename(temporary, place);
    else {
      const folder = this.#destination.clone(posix.dirname(temporary));
      await folder.delete(posix.basename(temporary), { mayBeMissing: true });
    }
    this.#leftovers.delete(temporary);
  }
}

/** Not joined as a path, which would take one of the two slashes from a network drive of Windows. */
const temporaryPathBeside = (path: string) => path.slice(0, path.lastIndexOf("/") + 1) + temporaryName();
