import { posix } from "node:path";
import { type FileAttributes, isDirectory, isRegularFile } from "#shared/files/file-entry.ts";
import { isConnectionLost } from "#shared/files/is-connection-lost.ts";
import { temporaryName } from "#shared/temporary-name.ts";
import { isForbidden } from "../failure-reasons.ts";
import { limitConcurrency } from "../limit-concurrency.ts";
import type { SftpSession } from "../sessions/sftp-session.ts";
import { foldPath } from "./placed.ts";

const ACCESS_BITS = 0o7777;

/** By place, the temporary paths of the new files that are about to take it, in any copy. No look shows them there yet. */
const claims = new Map<string, string>();

/** The file that has the place must stay. If it holds what the new one would, the copy has nothing left to do there. */
export class PlaceTakenError extends Error {
  override name = "Error";

  constructor(message = "Another file has come there since the copy began") {
    super(message);
  }
}

/**
 * Puts new files and folders, which have grown under a temporary name, where they belong. What stood there before is
 * removed last, so that at any moment the old or the new one is whole.
 */
export class PlaceTaker {
  #destination: SftpSession;
  /**
   * Paths at which something may stand that is to be removed. A lost connection leaves it for later. All are temporary but
   * those with the sizes that a part of a new file can have there.
   */
  #leftovers = new Map<string, "made" | "outdated" | number[]>();
  /** Old files and folders that may have lost their place, by the temporary path that each has then. */
  #movedAside = new Map<string, { path: string; made: string }>();
  /** The temporary paths of those that have lost it, by the path under which the new one has grown. */
  #outdated = new Map<string, string>();
  /** The temporary paths of those that are no folders. */
  #files = new Set<string>();

  /** The first path that was taken of all that differ in case only. */
  #taken = new Map<string, string>();

  constructor(destination: SftpSession) {
    this.#destination = destination;
  }

  /** A new path in the same folder. What is made there is removed by `clear`, unless it has found its place. */
  pathBeside(path: string): string {
    const temporary = temporaryPathBeside(path);
    this.giveUp(temporary);
    return temporary;
  }

  /** From now on, `clear` and `clearAll` remove what this copy has made there. */
  giveUp(made: string): void {
    this.#leftovers.set(made, "made");
  }

  /** Whether what has grown there has taken the place of something else. */
  hasPlaced(made: string): boolean {
    return this.#outdated.has(made);
  }

  /** The same for a file that has one of these sizes. Anything else is not what this copy has left there. */
  giveUpPart(path: string, sizes: number[]): void {
    this.#leftovers.set(path, sizes);
  }

  /** If it fails now, `clearAll` tries again. */
  async clear(temporary: string): Promise<void> {
    const kind = this.#leftovers.get(temporary);
    try {
      const isForeign = Array.isArray(kind) && !(await this.#hasSize(temporary, kind));
      if (kind && !isForeign) {
        await this.#remove(temporary).catch((error) => {
          // An old file can have further names, under which it must not lose its content.
          if (kind === "outdated" || !isForbidden(error)) throw error;
          return this.#empty(temporary);
        });
      }
      this.#leftovers.delete(temporary);
    } catch {}
  }

  /** Must not run while something takes its place. */
  async clearAll(): Promise<void> {
    const limit = limitConcurrency();
    await Promise.allSettled([...this.#movedAside.keys()].map((aside) => limit(() => this.#settle(aside))));
    await Promise.all([...this.#leftovers.keys()].map((temporary) => limit(() => this.clear(temporary))));
  }

  /**
   * Gives a new file the owner, group, mode and access list of the old one. Rejects where the system refuses any of
   * them.
   */
  async keepAttributes(made: string, path: string, old: FileAttributes): Promise<void> {
    const { client } = this.#destination;
    await client.copyAccessList(path, made);
    const attrs = await client.getAttrs(made);
    if (!attrs) return;
    if (attrs.uid !== old.uid || attrs.gid !== old.gid) await client.chown(made, old.uid, old.gid);
    const mode = old.mode & ACCESS_BITS;
    if ((attrs.mode & ACCESS_BITS) !== mode) await client.chmod(made, mode);
  }

  /** Notes that something of this copy stands there, which is to stay. */
  take(path: string): void {
    this.#leftovers.delete(path);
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

  /** Some servers let nobody rename a file, or have no hidden names. They say so even of one that does not exist. */
  canRename(operation: "rename" | "renameOver"): Promise<boolean> {
    const [from, to] = [temporaryName(), temporaryName()].map((name) => this.#destination.fullPath(name));
    return this.#destination.client[operation](from!, to!).then(
      () => true,
      (error) => !isForbidden(error),
    );
  }

  /** Rejects if something has come to the place of a new file, or is about to. Call `release` afterwards in any case. */
  async claim(made: string, path: string): Promise<void> {
    const place = this.#placeOf(path);
    if (claims.has(place)) throw new PlaceTakenError();
    claims.set(place, made);
    const other = await this.#destination.client.getAttrs(path).catch((error) => {
      // Some servers let nobody look, or have another word for a free place.
      if (isConnectionLost(error)) throw error;
    });
    if (other) throw new PlaceTakenError();
  }

  release(made: string, path: string): void {
    const place = this.#placeOf(path);
    if (claims.get(place) === made) claims.delete(place);
  }

  /** Replaces a file or a link, but no folder. */
  async placeFile(made: string, path: string): Promise<void> {
    const { client } = this.#destination;
    await client.renameOver(made, path).catch(async (error) => {
      const old = await client.getAttrs(path);
      if (!old || isDirectory(old)) throw error;
      await this.clear(await this.#exchange(made, path, old));
    });
    this.#leftovers.delete(made);
  }

  /**
   * Replaces whatever is there. Rejects if the old one cannot be removed, which a further call tries again. A folder of
   * which nothing may be removed, such as a colleague's, then keeps its place.
   */
  async placeAny(made: string, path: string): Promise<void> {
    const { client } = this.#destination;
    let outdated = this.#outdated.get(made);
    let isWhole = false;
    if (!outdated) {
      const old = await client.getAttrs(path);
      if (!old) return client.rename(made, path);
      outdated = await this.#exchange(made, path, old);
      isWhole = isDirectory(old);
    }
    const onBegun = () => {
      isWhole = false;
    };
    await this.#remove(outdated, onBegun).catch(async (error) => {
      if (!isWhole || isConnectionLost(error)) throw error;
      await this.#putBack(outdated, made, path);
      // The user knows nothing of the temporary name.
      error.message = error.message.replaceAll(outdated, path);
      throw error;
    });
    this.#leftovers.delete(outdated);
  }

  /** Gives the path at which the old one now waits for its removal. */
  async #exchange(made: string, path: string, old: FileAttributes): Promise<string> {
    const aside = temporaryPathBeside(path);
    if (!isDirectory(old)) this.#files.add(aside);
    this.#movedAside.set(aside, { path, made });
    try {
      await this.#destination.client.exchange(path, aside, made);
    } catch (error) {
      await this.#settle(aside).catch(() => {});
      throw error;
    }
    this.#retire(aside, made);
    return aside;
  }

  /** Finds out how far an exchange has come. Until the new one is in place, the old one belongs back. */
  async #settle(aside: string): Promise<void> {
    const { client } = this.#destination;
    const { path, made } = this.#movedAside.get(aside)!;
    if (!(await client.getAttrs(path))) await client.rename(aside, path);
    else if (!(await client.getAttrs(made))) this.#retire(aside, made);
    this.#movedAside.delete(aside);
  }

  async #putBack(aside: string, made: string, path: string): Promise<void> {
    this.#outdated.delete(made);
    this.#leftovers.delete(aside);
    this.#movedAside.set(aside, { path, made });
    await this.#destination.client.exchange(path, made, aside).catch(() => {});
    await this.#settle(aside).catch(() => {});
  }

  #retire(aside: string, made: string): void {
    this.#movedAside.delete(aside);
    this.#outdated.set(made, aside);
    this.#leftovers.set(aside, "outdated");
  }

  #placeOf(path: string): string {
    return `${this.#destination.sessionId} ${path}`;
  }

  async #hasSize(path: string, sizes: number[]): Promise<boolean> {
    const attrs = await this.#destination.client.getAttrs(path);
    return attrs !== undefined && isRegularFile(attrs) && sizes.includes(attrs.size);
  }

  async #empty(path: string): Promise<void> {
    const { client } = this.#destination;
    const left = await client.getAttrs(path);
    if (left && isRegularFile(left)) await (await client.overwriteInPlace(path)).close();
  }

  async #remove(path: string, onBegun?: () => void): Promise<void> {
    const [folder, name] = [this.#destination.clone(posix.dirname(path)), posix.basename(path)];
    if (!this.#files.has(path)) return folder.delete(name, { mayBeMissing: true, onBegun });
    // Should a server have moved a folder aside instead of the link that led to it, this fails, and the folder stays.
    if (await folder.findEntry(name)) await folder.deleteFile(name);
  }
}

/** Not joined as a path, which would take one of the two slashes from a network drive of Windows. */
const temporaryPathBeside = (path: string) => path.slice(0, path.lastIndexOf("/") + 1) + temporaryName();
