import { createHash } from "node:crypto";
import { NO_SUCH_FILE } from "#native/libvellmar/sftp-answer.ts";
import { hasStatus } from "#shared/failure.ts";
import { SftpUserError } from "#shared/files/errors.ts";
import {
  type FileAttributes,
  isDirectory,
  isRegularFile,
  isSpecialFile,
  isSymbolicLink,
} from "#shared/files/file-entry.ts";
import { isConnectionLost } from "#shared/files/is-connection-lost.ts";
import { isForbidden, isRefused } from "../failure-reasons.ts";
import type { FileReader, FileWriter } from "../file-systems/file-system-client.ts";
import type { SftpSession } from "../sessions/sftp-session.ts";
import { PlaceTakenError, type PlaceTaker } from "./place-taker.ts";
import type { Placed } from "./placed.ts";

/** A file above this size is copied alone, and is given up when its copy is closed. */
export const LARGE_FILE_BYTES = 1024 * 1024;

/** Not the set-user-id bit and its kin, which a server could plant. */
const PERMISSION_BITS = 0o777;
const DEFAULT_MODE = 0o644;

export interface WritingOptions {
  /** For new files, in place of their source's. */
  mode?: number;
  /**
   * Asked just before an old file is replaced, since it may have changed while the new one was on its way, and before a
   * retry. `isCutShort` tells that the last run may have left a part of the new file in its place.
   */
  mayReplace?: (isCutShort?: boolean) => Promise<boolean>;
  /** Called whenever a file is about to be read, since a further attempt reads it as it is then. */
  onReading?: () => void;
  /** Called whenever an old file is about to be written in place. */
  onOverwriting?: () => void;
  /**
   * Called with a whole new file before it takes its place, since the connection may be lost just then, and with what was
   * written in place.
   */
  onWritten?: (attrs: FileAttributes) => void;
}

interface Source {
  reader: FileReader;
  path: string;
  attrs: FileAttributes;
}

/** No file that has grown elsewhere can take this place, but perhaps the place itself can be written. */
class OnlyInPlace extends Error {}

class ShorterThanListedError extends Error {
  override name = "Error";
}

/** A file that had to be written in place was not finished. */
export class CutShortError extends Error {
  override name = "Error";

  constructor(cause: Error) {
    super(`${cause.message}; the file now holds only a part`, { cause });
  }
}

export interface CopyParts {
  source: SftpSession;
  destination: SftpSession;
  /** What `looksOf` gives for each file of the copy. */
  sourceLooks: ReadonlySet<string>;
  options: WritingOptions;
  /** After this, no large file is finished. */
  closed: AbortSignal;
  /** After this, no file takes its place. */
  abandoned: AbortSignal;
}

/** Copies single files. Each grows beside its place if the destination allows that. */
export class FileCopier {
  #source: SftpSession;
  #destination: SftpSession;
  #sourceLooks: ReadonlySet<string>;
  #options: WritingOptions;
  #closed: AbortSignal;
  #abandoned: AbortSignal;
  #places: PlaceTaker;
  #isLinkPath: (file: Placed) => boolean;
  #attempted = new WeakSet<Placed>();
  /** New files that failed copies may have left in their places, whole or in part, and the sizes that they can have there. */
  #perhapsPlaced = new WeakMap<Placed, number[]>();
  /** Since an earlier run, somebody else may have put other files in the places of new ones. */
  isFurtherRun = false;
  /** Whether new files may grow beside their places. Asked once, before the first one is written. */
  #canGrowBeside: Promise<boolean> | undefined;
  /** Their old files are being written in place, and hold only a part of the new ones until that is done. */
  readonly overwriting = new Set<Placed>();

  /** `isLinkPath` tells whether the copy has made a link whose name the destination may take for the file's. */
  constructor(parts: CopyParts, places: PlaceTaker, isLinkPath: (file: Placed) => boolean) {
    this.#source = parts.source;
    this.#destination = parts.destination;
    this.#sourceLooks = parts.sourceLooks;
    this.#options = parts.options;
    this.#closed = parts.closed;
    this.#abandoned = parts.abandoned;
    this.#places = places;
    this.#isLinkPath = isLinkPath;
  }

  /** Whatever goes wrong, an old file stays as it is, unless it can only be written in place. */
  async copy(file: Placed, path: string, onBlock: (bytes: number) => void): Promise<void> {
    let copied = 0;
    const count = (bytes: number) => {
      copied += bytes;
      onBlock(bytes);
    };
    const attempt = async (work: (source: Source) => Promise<void>): Promise<void> => {
      const isAsListed = !this.#attempted.has(file);
      count(-copied);
      try {
        await this.#withSource(file, work);
      } catch (error) {
        // Running applications write their files anew between the listing and the copy. The next attempt looks first.
        if (!isAsListed || !(error instanceof ShorterThanListedError)) throw error;
        await attempt(work);
      }
    };
    // Where two hosts have been set up alike, every file that has not changed since looks like its source. Or somebody else
    // has put the same file there.
    const acceptCopied = async (error: unknown) => {
      if (!(error instanceof PlaceTakenError)) throw error;
      count(-copied);
      if (!(await this.#isCopied(file, path, count))) throw error;
      await this.#reportWritten(path);
    };
    try {
      await attempt((source) => this.#writeBeside(file, path, source, count)).catch(acceptCopied);
    } catch (error) {
      if (!(error instanceof OnlyInPlace)) throw error;
      try {
        await attempt((source) => this.#writeInPlace(file, path, source, count)).catch(acceptCopied);
      } catch (error) {
        if (!file.isReplacement || error instanceof CutShortError) throw error;
        await attempt((source) => this.#writeBeside({ ...file, mayExist: false }, path, source, count)).catch(
          (further) => {
            throw further instanceof OnlyInPlace ? error : further;
          },
        );
      }
    }
    this.#places.take(path);
  }

  async #withSource(file: Placed, work: (source: Source) => Promise<void>): Promise<void> {
    const { origin, path: relativePath } = file.source;
    const path = this.#source.fullPath(relativePath);
    const { client } = this.#source;
    // Before a retry the user may have changed the file, above all its mode.
    const attrs =
      (this.#attempted.has(file) && (await client.getAttrs(path, { followsLinks: true }))) || origin.attrs;
    this.#attempted.add(file);
    if (isSpecialFile(attrs)) throw new Error("Pipes, sockets and devices cannot be copied");
    this.#options.onReading?.();
    const reader = await client.createReadStream(path, attrs.size);
    try {
      await work({ reader, path, attrs });
    } finally {
      await reader.close().catch(() => {});
    }
  }

  async #writeBeside(
    file: Placed,
    path: string,
    source: Source,
    onBlock: (bytes: number) => void,
  ): Promise<void> {
    const { client } = this.#destination;
    const old = await this.#findOldFile(file, path);
    this.#closed.throwIfAborted();
    if (!old) {
      this.#canGrowBeside ??= this.#places.canRename("renameOver");
      if (!(await this.#canGrowBeside)) throw new OnlyInPlace();
    }
    const failWith = (isReason: (error: unknown) => boolean) => (error: unknown) => {
      throw isReason(error) ? new OnlyInPlace() : error;
    };
    const made = this.#places.pathBeside(path);
    try {
      const mode = old ? modeFor(old) : this.#modeOfNew(source);
      // On a full disk, an old file must not be cut to nothing.
      const writer = await client
        .createWriteStream(made, { mode })
        .catch(failWith(old ? isClosedFolder : isRefused));
      const keeping = old && this.#places.keepAttributes(made, path, old).catch(failWith(isRefused));
      // It goes on beside the writing, but a large file must not be copied in vain.
      let refusal: unknown;
      keeping?.catch((error) => {
        refusal = error;
      });
      const check = () => {
        this.#closed.throwIfAborted();
        if (refusal) throw refusal;
      };
      const isNew = !old && !file.mayExist && !file.isReplacement;
      const claim = async () => isNew && this.#places.claim(made, path);
      await this.#pipe(source, writer, onBlock, check, claim);
      await keeping;
      await Promise.all([this.#refuseIfChanged(), this.#reportWritten(made)]);
      this.#abandoned.throwIfAborted();
      await this.#places.placeFile(made, path).catch((error) => {
        if (isConnectionLost(error)) this.#notePlaced(file, writer.possibleSizes);
        failWith(isRefused)(error);
      });
    } catch (error) {
      await this.#places.clear(made);
      if (error instanceof OnlyInPlace) await this.#refuseIfChanged();
      // The user knows nothing of the temporary name.
      if (error instanceof Error) error.message = error.message.replaceAll(made, path);
      throw error;
    } finally {
      this.#places.release(made, path);
    }
  }

  /** Gives the file that is to be replaced. A link is replaced, too, but has nothing to pass on. */
  async #findOldFile(file: Placed, path: string): Promise<FileAttributes | undefined> {
    await this.#places.refuseTaken(path);
    const isLinkPath = this.#isLinkPath(file);
    const mayExist = file.mayExist || isLinkPath;
    const ownSizes = this.#perhapsPlaced.get(file);
    if (!mayExist && !ownSizes && (!this.isFurtherRun || file.isReplacement)) return undefined;
    const old = await this.#destination.client.getAttrs(path).catch((error) => {
      if (mayExist || isConnectionLost(error)) throw error;
      return undefined;
    });
    if (!old) return undefined;
    if (isLinkPath && isSymbolicLink(old)) throw new Error("A link of this copy has the same name");
    if (isDirectory(old)) throw new Error("A folder of the same name is in the way");
    if (isSpecialFile(old)) throw new Error("Pipes, sockets and devices are not replaced");
    const isOwn = ownSizes?.includes(old.size);
    if (!mayExist && !isOwn) throw new PlaceTakenError();
    return isRegularFile(old) ? old : undefined;
  }

  #notePlaced(file: Placed, sizes: number[] = []): void {
    this.#perhapsPlaced.set(file, [...(this.#perhapsPlaced.get(file) ?? []), ...sizes]);
  }

  async #refuseIfChanged(): Promise<void> {
    const { mayReplace } = this.#options;
    if (mayReplace && !(await mayReplace())) throw new SftpUserError();
  }

  async #reportWritten(path: string): Promise<void> {
    const { onWritten } = this.#options;
    const attrs = onWritten && (await this.#destination.client.getAttrs(path).catch(() => undefined));
    if (attrs) onWritten(attrs);
  }

  async #writeInPlace(
    file: Placed,
    path: string,
    source: Source,
    onBlock: (bytes: number) => void,
  ): Promise<void> {
    const old = await this.#findOldFile(file, path);
    // A late refusal may have led here after the user has given the copy up.
    this.#closed.throwIfAborted();
    if (!old) return this.#writeNew(file, path, source, onBlock);
    this.overwriting.add(file);
    this.#options.onOverwriting?.();
    await this.#overwrite(path, old, source, onBlock).finally(() => this.overwriting.delete(file));
  }

  /** Rejects if anything stands there, also a link. */
  async #writeNew(
    file: Placed,
    path: string,
    source: Source,
    onBlock: (bytes: number) => void,
  ): Promise<void> {
    const partSizes = (sizes: number[]) => sizes.filter((size) => size !== source.attrs.size);
    const writer = await this.#destination.client
      .createWriteStream(path, { mode: this.#modeOfNew(source) })
      .catch((error) => {
        if (isConnectionLost(error)) {
          // The server may have made the file, and only its answer has been lost.
          this.#notePlaced(file, [0]);
          this.#places.giveUpPart(path, partSizes([0]));
        }
        throw error;
      });
    try {
      await this.#pipe(source, writer, onBlock, () => this.#closed.throwIfAborted());
      this.#abandoned.throwIfAborted();
    } catch (error) {
      // One that may not be removed is emptied.
      this.#notePlaced(file, [0, ...(writer.possibleSizes ?? [])]);
      // Before the connection is back, somebody else may have put a whole file there.
      if (isConnectionLost(error) && writer.possibleSizes) {
        this.#places.giveUpPart(path, partSizes(writer.possibleSizes));
      } else this.#places.giveUp(path);
      await this.#places.clear(path);
      throw error;
    }
    // Each further file would be written twice.
    this.#canGrowBeside = Promise.resolve(false);
  }

  /** The old file may have other names, and its source may be one of them. */
  async #overwrite(
    path: string,
    old: FileAttributes,
    source: Source,
    onBlock: (bytes: number) => void,
  ): Promise<void> {
    const { client } = this.#destination;
    if (this.#sourceLooks.has(looksOf(old))) {
      throw new PlaceTakenError("The file may be one of those that are being copied");
    }
    const room = await client.getFreeBytes(path);
    if (room !== undefined && source.attrs.size > old.size + room) {
      throw new Error("There is not enough room for the file");
    }
    const writer = await client.overwriteInPlace(path).catch((error) => {
      // The server may have emptied the file, and only its answer has been lost.
      throw isConnectionLost(error) ? new CutShortError(error) : error;
    });
    let written = 0;
    const count = (bytes: number) => {
      written += bytes;
      onBlock(bytes);
    };
    const failure = await this.#pipe(source, writer, count).then(
      () => undefined,
      (error) => new CutShortError(error),
    );
    const { mayReplace, onWritten } = this.#options;
    const current =
      mayReplace &&
      (await client.getAttrs(path).catch((error) => {
        throw failure ?? new CutShortError(error);
      }));
    // What was written has gone with a file that has lost its place meanwhile.
    const isInPlace = current && isRegularFile(current) && [written, 0].includes(current.size);
    if (isInPlace) onWritten?.(current);
    if (failure) throw failure;
    if (mayReplace && !isInPlace && !(await isSystemFile(this.#destination, path))) {
      throw new Error("Somebody else has changed the file");
    }
  }

  /** Reads one file after the other, since a host may let only a few be open, which all could wait for each other. */
  async #isCopied(file: Placed, path: string, onBlock: (bytes: number) => void): Promise<boolean> {
    const contentOf = async ({ client }: SftpSession, path: string, onBlock?: (bytes: number) => void) => {
      const reader = await client.createReadStream(path, file.source.origin.attrs.size);
      const content = createHash("sha256");
      try {
        for (let block = await reader.read(); block.length > 0; block = await reader.read()) {
          this.#closed.throwIfAborted();
          content.update(block);
          onBlock?.(block.length);
        }
      } finally {
        await reader.close().catch(() => {});
      }
      return content.digest("hex");
    };
    const sourcePath = this.#source.fullPath(file.source.path);
    const sizeOf = async ({ client }: SftpSession, path: string) =>
      (await client.getAttrs(path, { followsLinks: true }))?.size;
    if ((await sizeOf(this.#source, sourcePath)) !== (await sizeOf(this.#destination, path))) return false;
    const wanted = await contentOf(this.#source, sourcePath);
    return (await contentOf(this.#destination, path, onBlock)) === wanted;
  }

  #modeOfNew({ attrs }: Source): number {
    return this.#options.mode ?? modeFor(attrs);
  }

  /**
   * Writes and closes the file. A large one is given up as soon as `check` throws. What `whileClosing` asks of a distant
   * host takes no time of its own.
   */
  async #pipe(
    { reader, path, attrs }: Source,
    writer: FileWriter,
    onBlock: (bytes: number) => void,
    check?: () => void,
    whileClosing?: () => Promise<unknown>,
  ): Promise<void> {
    // Of an edited file that is saved while it is read, a part of each version would arrive.
    const lastWrite = async () => this.#options.mayReplace && reader.lastWrite?.();
    let copied = 0;
    try {
      const begun = await lastWrite();
      const read = async () => {
        const block = await reader.read();
        if (block.length === 0 && (await lastWrite()) !== begun) {
          throw new Error("An application has saved the file again");
        }
        return block;
      };
      for (let block = await read(); block.length > 0; ) {
        if (Math.max(attrs.size, copied) > LARGE_FILE_BYTES) check?.();
        const next = read();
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
    await Promise.all([writer.close(), whileClosing?.()]);
    if (copied < attrs.size && !(await isSystemFile(this.#source, path))) {
      throw new ShorterThanListedError("The file has become shorter while it was being copied");
    }
  }
}

/** Those of /proc answer as if the new file should have been there. */
const isClosedFolder = (error: unknown) => isForbidden(error) || hasStatus(error, NO_SUCH_FILE);

/** The sizes that the system lists for these say nothing. */
async function isSystemFile({ client }: SftpSession, path: string): Promise<boolean> {
  const realPath = await client.realpath(path).catch(() => path);
  return /^\/(proc|sys)\//.test(realPath);
}

/** What a new file gets from the one that it is a copy of. */
export const modeFor = ({ mode }: FileAttributes) => (mode === 0 ? DEFAULT_MODE : mode & PERMISSION_BITS);

/**
 * The same for two names of one file. SFTP gives no file numbers, and its times are whole seconds. A copy does not keep its
 * source's time.
 */
export const looksOf = ({ size, mode, uid, gid, mtime }: FileAttributes) =>
  [size, mode, uid, gid, Math.floor(mtime)].join();
