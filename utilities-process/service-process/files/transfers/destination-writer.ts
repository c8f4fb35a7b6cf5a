import { posix } from "node:path";
import {
  type FileAttributes,
  isDirectory,
  isRegularFile,
  isSpecialFile,
  isSymbolicLink,
} from "#shared/files/file-entry.ts";
import { LOCAL_SESSION_ID } from "#shared/files/files-module.ts";
import type { TransferNode } from "#shared/files/transfer.ts";
import { temporaryName } from "#shared/temporary-name.ts";
import { isForbidden, isRefused } from "../failure-reasons.ts";
import type { FileReader, FileWriter } from "../file-systems/file-system-client.ts";
import { limitConcurrency } from "../limit-concurrency.ts";
import type { SftpSession } from "../sessions/sftp-session.ts";
import { PlaceTaker } from "./place-taker.ts";

/** A file above this size is copied alone, and is given up when its copy is closed. */
export const LARGE_FILE_BYTES = 1024 * 1024;

/** Not the set-user-id bit and its kin, which a server could plant. */
const PERMISSION_BITS = 0o777;
const DEFAULT_MODE = 0o644;

export interface WritingOptions {
  /** For new files, in place of their source's. */
  mode?: number;
}

/** A node of the source, and its path relative to the destination folder. */
export interface Placed {
  source: TransferNode;
  destination: string;
  /** Something may stand at the destination, and lends a new file its owner, group and mode. */
  mayExist?: boolean;
  /** The user wants this file in the place of another one even if it cannot have that one's owner, group and mode. */
  isReplacement?: boolean;
}

interface Source {
  reader: FileReader;
  path: string;
  attrs: FileAttributes;
}

/** No file that has grown elsewhere can take this place, but perhaps the place itself can be written. */
class OnlyInPlace extends Error {}

/** A file that had to be written in place was not finished. */
export class CutShortError extends Error {
  override name = "Error";

  constructor(cause: Error) {
    super(`${cause.message}; the file now holds only a part`, { cause });
  }
}

/** The same for names that a destination may take for one. */
export const foldPath = (path: string) => path.normalize().toLowerCase();

/** Makes the folders, links and files of one copy, each by itself. A file grows beside its place. */
export class DestinationWriter {
  #source: SftpSession;
  #destination: SftpSession;
  #options: WritingOptions;
  #sourceFiles: TransferNode[];
  #closed: AbortSignal;
  #abandoned: AbortSignal;
  #places: PlaceTaker;
  /** The items that are to replace others, by name, with the name under which each grows. */
  #replacing = new Map<string, string>();
  /** Those that have been begun, by their folded paths. */
  #links = new Map<string, Placed>();
  /** The path at which the first file or folder of each folded path has found its place. */
  #taken = new Map<string, string>();
  #attempted = new WeakSet<Placed>();
  /** New files that were begun in their places. A part of one may be left there. */
  #begunInPlace = new WeakSet<Placed>();
  /** Some servers let nobody rename a file, or have no hidden names. Each new file would be written twice. */
  #writesNewInPlace = false;

  /** After `closed`, no large file is finished. After `abandoned`, none takes its place. */
  constructor(
    source: SftpSession,
    destination: SftpSession,
    sourceFiles: TransferNode[],
    options: WritingOptions,
    { closed, abandoned }: { closed: AbortSignal; abandoned: AbortSignal },
  ) {
    this.#source = source;
    this.#destination = destination;
    this.#sourceFiles = sourceFiles;
    this.#options = options;
    this.#closed = closed;
    this.#abandoned = abandoned;
    this.#places = new PlaceTaker(destination);
  }

  /** From now on the top-level item of this name, with all below it, grows elsewhere until `replaceOld`. */
  growElsewhere(name: string): void {
    this.#replacing.set(name, temporaryName());
  }

  async replaceOld(name: string): Promise<void> {
    const path = this.#destination.fullPath(name);
    await this.#refuseTaken(path);
    await this.#places.placeAny(this.#grownPath(name), path);
    this.#take(path);
  }

  /** The old item stays, and `removeLeftovers` removes what has been made to replace it. */
  giveUpReplacing(name: string): void {
    this.#places.giveUp(this.#grownPath(name));
  }

  /**
   * Servers answer most refusals with the same "Failure", so only a look tells whether the folder is there. A link to a
   * folder will do for files of this machine. A host may have planted it with an earlier copy.
   */
  async makeFolder(folder: Placed): Promise<void> {
    const { client } = this.#destination;
    const path = this.#pathOf(folder);
    const followsLinks = this.#source.sessionId === LOCAL_SESSION_ID;
    await client.mkdir(path).catch(async (error) => {
      const attrs = await client.getAttrs(path, { followsLinks }).catch(() => undefined);
      if (!attrs || !isDirectory(attrs)) throw error;
    });
  }

  /** Makes the folders of these nodes again that somebody has removed since an earlier run. */
  async restoreFolders(nodes: Placed[]): Promise<void> {
    const { client } = this.#destination;
    const limit = limitConcurrency();
    const restored = new Map<string, Promise<void>>();
    const restore = (folder: string): Promise<void> => {
      const restoring = async () => {
        if (await limit(() => client.getAttrs(folder))) return;
        await restore(posix.dirname(folder));
        await limit(() => client.mkdir(folder));
      };
      const work = restored.get(folder) ?? restoring();
      restored.set(folder, work);
      return work;
    };
    // A folder that cannot be made fails again with its own files.
    await Promise.allSettled(nodes.map(async (node) => restore(posix.dirname(this.#pathOf(node)))));
  }

  /** Replaces another link, but nothing else, nor a link of this copy whose name the destination takes for the same. */
  async makeLink(link: Placed): Promise<void> {
    const { client } = this.#destination;
    const path = this.#pathOf(link);
    const target = link.source.targetPath!;
    const finalPath = this.#destination.fullPath(link.destination);
    const name = foldPath(link.destination);
    const namesake = this.#links.get(name) ?? link;
    this.#links.set(name, namesake);
    await client.symlink(path, target, finalPath).catch(async (error) => {
      const old = await client.getAttrs(path).catch(() => undefined);
      if (!old || !isSymbolicLink(old)) throw error;
      const oldTarget = await client.readlink(path, old.size);
      if (oldTarget === target) return;
      if (!link.mayExist || namesake !== link) throw error;
      if (client.followsLinks) {
        await client.unlink(path);
        return client.symlink(path, target, finalPath).catch(async (error) => {
          await client.symlink(path, oldTarget).catch(() => {});
          throw error;
        });
      }
      const made = this.#places.pathBeside(path);
      try {
        await client.symlink(made, target, finalPath);
        await this.#places.placeFile(made, path);
      } catch (error) {
        await this.#places.clear(made);
        throw error;
      }
    });
  }

  /** Whatever goes wrong, an old file stays as it is, unless it can only be written in place. */
  async copyFile(file: Placed, onBlock: (bytes: number) => void): Promise<void> {
    let copied = 0;
    const count = (bytes: number) => {
      copied += bytes;
      onBlock(bytes);
    };
    const attempt = (work: (source: Source) => Promise<void>) => {
      count(-copied);
      return this.#withSource(file, work);
    };
    try {
      await attempt((source) => this.#writeBeside(file, source, count));
    } catch (error) {
      if (!(error instanceof OnlyInPlace)) throw error;
      try {
        await attempt((source) => this.#writeInPlace(file, source, count));
      } catch (error) {
        if (!file.isReplacement || error instanceof CutShortError) throw error;
        await attempt((source) => this.#writeBeside({ ...file, mayExist: false }, source, count)).catch(
          (further) => {
            throw further instanceof OnlyInPlace ? error : further;
          },
        );
      }
    }
    this.#take(this.#pathOf(file));
  }

  /** Removes what failed copies have left, as far as that is possible now. Called when no file is being written. */
  removeLeftovers(): Promise<void> {
    return this.#places.clearAll();
  }

  #grownPath(name: string): string {
    return this.#destination.fullPath(this.#replacing.get(name)!);
  }

  #pathOf({ source, destination }: Placed): string {
    // Such a name could lead out of the destination, so nothing at all is made for it.
    if (source.refusal) throw new Error(source.refusal);
    const [name] = destination.split("/", 1) as [string];
    const grown = this.#replacing.get(name) ?? name;
    return this.#destination.fullPath(grown + destination.slice(name.length));
  }

  async #withSource(file: Placed, work: (source: Source) => Promise<void>): Promise<void> {
    const { origin, path: relativePath, refusal } = file.source;
    if (refusal) throw new Error(refusal);
    const path = this.#source.fullPath(relativePath);
    const { client } = this.#source;
    // Before a retry the user may have changed the file, above all its mode.
    const attrs =
      (this.#attempted.has(file) && (await client.getAttrs(path, { followsLinks: true }))) || origin.attrs;
    this.#attempted.add(file);
    if (isSpecialFile(attrs)) throw new Error("Pipes, sockets and devices cannot be copied");
    const reader = await client.createReadStream(path, attrs.size);
    try {
      await work({ reader, path, attrs });
    } finally {
      await reader.close().catch(() => {});
    }
  }

  async #writeBeside(file: Placed, source: Source, onBlock: (bytes: number) => void): Promise<void> {
    const { client } = this.#destination;
    const path = this.#pathOf(file);
    const old = await this.#findOldFile(file, path);
    this.#closed.throwIfAborted();
    if (!old && this.#writesNewInPlace) throw new OnlyInPlace();
    const failWith = (isReason: (error: unknown) => boolean) => (error: unknown) => {
      throw isReason(error) ? new OnlyInPlace() : error;
    };
    const made = this.#places.pathBeside(path);
    try {
      const mode = old ? modeFor(old) : this.#modeOfNew(source);
      // On a full disk, an old file must not be cut to nothing.
      const writer = await client
        .createWriteStream(made, { mode })
        .catch(failWith(old ? isForbidden : isRefused));
      const preparing = Promise.all([
        old && this.#places.keepAttributes(made, path, old),
        source.attrs.size > LARGE_FILE_BYTES && this.#places.tryRenaming(path),
      ]).catch(failWith(isRefused));
      // It goes on beside the writing, but a large file must not be copied in vain.
      let refusal: unknown;
      preparing.catch((error) => {
        refusal = error;
      });
      await this.#pipe(source, writer, onBlock, () => {
        this.#closed.throwIfAborted();
        if (refusal) throw refusal;
      });
      await preparing;
      this.#abandoned.throwIfAborted();
      await this.#places.placeFile(made, path).catch(failWith(isRefused));
    } catch (error) {
      await this.#places.clear(made);
      // The user knows nothing of the temporary name.
      if (error instanceof Error) error.message = error.message.replaceAll(made, path);
      throw error;
    }
  }

  #take(path: string): void {
    const folded = foldPath(path);
    if (!this.#taken.has(folded)) this.#taken.set(folded, path);
  }

  /** On a disk that ignores case, the second of two names that differ in nothing else would replace the first. */
  async #refuseTaken(path: string): Promise<void> {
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

  /** Gives the file that is to be replaced. A link is replaced, too, but has nothing to pass on. */
  async #findOldFile(file: Placed, path: string): Promise<FileAttributes | undefined> {
    await this.#refuseTaken(path);
    const isLinkPath = this.#links.has(foldPath(file.destination));
    if (!file.mayExist && !isLinkPath && !this.#begunInPlace.has(file)) return undefined;
    const old = await this.#destination.client.getAttrs(path);
    if (!old) return undefined;
    if (isLinkPath && isSymbolicLink(old)) throw new Error("A link of this copy has the same name");
    if (isDirectory(old)) throw new Error("A folder of the same name is in the way");
    if (isSpecialFile(old)) throw new Error("Pipes, sockets and devices are not replaced");
    return isRegularFile(old) ? old : undefined;
  }

  async #writeInPlace(file: Placed, source: Source, onBlock: (bytes: number) => void): Promise<void> {
    const path = this.#pathOf(file);
    const old = await this.#findOldFile(file, path);
    // A late refusal may have led here after the user has given the copy up.
    this.#closed.throwIfAborted();
    await (old ? this.#overwrite(path, old, source, onBlock) : this.#writeNew(file, path, source, onBlock));
  }

  /** Rejects if anything stands there, also a link. */
  async #writeNew(
    file: Placed,
    path: string,
    source: Source,
    onBlock: (bytes: number) => void,
  ): Promise<void> {
    const writer = await this.#destination.client.createWriteStream(path, { mode: this.#modeOfNew(source) });
    this.#begunInPlace.add(file);
    try {
      await this.#pipe(source, writer, onBlock, () => this.#closed.throwIfAborted());
      this.#abandoned.throwIfAborted();
    } catch (error) {
      this.#places.giveUp(path);
      await this.#places.clear(path);
      throw error;
    }
    this.#writesNewInPlace = true;
  }

  /** The old file may have other names, and its source may be one of them. */
  async #overwrite(
    path: string,
    old: FileAttributes,
    source: Source,
    onBlock: (bytes: number) => void,
  ): Promise<void> {
    const { client } = this.#destination;
    const isSource = this.#sourceFiles.some(({ origin }) => looksLikeOneFile(old, origin.attrs));
    if (isSource) throw new Error("The file may be one of those that are being copied");
    const room = await client.getFreeBytes(path);
    if (room !== undefined && source.attrs.size > old.size + room) {
      throw new Error("There is not enough room for the file");
    }
    const writer = await client.overwriteInPlace(path);
    await this.#pipe(source, writer, onBlock).catch((error) => {
      throw new CutShortError(error);
    });
  }

  #modeOfNew({ attrs }: Source): number {
    return this.#options.mode ?? modeFor(attrs);
  }

  /** Writes and closes the file. A large one is given up as soon as `check` throws. */
  async #pipe(
    { reader, path, attrs }: Source,
    writer: FileWriter,
    onBlock: (bytes: number) => void,
    check?: () => void,
  ): Promise<void> {
    let copied = 0;
    try {
      for (let block = await reader.read(); block.length > 0; ) {
        if (Math.max(attrs.size, copied) > LARGE_FILE_BYTES) check?.();
        const next = reader.read();
        // If the write fails, nobody waits for this read.
        next.catch(() => {});
        await writer.write(block);
        copied += block.length;
        onBlock(block.length);
        block = await next;
      }
    } catch (error) {
      await writer.close().catch(() => {});
      throw error;
    }
    await writer.close();
    if (copied < attrs.size && !(await this.#isSystemFile(path))) {
      throw new Error("The file has become shorter while it was being copied");
    }
  }

  /** The sizes that the system lists for these say nothing. */
  async #isSystemFile(path: string): Promise<boolean> {
    const realPath = await this.#source.client.realpath(path).catch(() => path);
    return /^\/(proc|sys)\//.test(realPath);
  }
}

/** What a new file gets from the one that it is a copy of. */
export const modeFor = ({ mode }: FileAttributes) => (mode === 0 ? DEFAULT_MODE : mode & PERMISSION_BITS);

/** SFTP gives no file numbers, and its times are whole seconds. A copy does not keep its source's time. */
function looksLikeOneFile(one: FileAttributes, other: FileAttributes): boolean {
  return (
    (["size", "mode", "uid", "gid"] as const).every((field) => one[field] === other[field]) &&
    Math.floor(one.mtime) === Math.floor(other.mtime)
  );
}
