import { posix } from "node:path";
import { FAILURE, NO_SUCH_FILE } from "#native/libvellmar/sftp-answer.ts";
import { hasStatus } from "#shared/failure.ts";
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
import { inTheWay, PERMISSION_BITS, type PlaceTaker } from "./place-taker.ts";
import type { Placed } from "./placed.ts";

/** A file above this size is copied alone, and is given up when its copy is closed. */
export const LARGE_FILE_BYTES = 1024 * 1024;

const DEFAULT_MODE = 0o644;

export interface WritingOptions {
  /** For new files, in place of their source's. */
  mode?: number;
  /**
   * Given for an edited file, and called just before the old one is replaced, which may have changed meanwhile. Rejects with
   * `SftpUserError` if the user keeps that.
   */
  confirmReplacing?: () => Promise<void>;
  /** Called whenever a file is about to be read, since a further attempt reads it as it is then. */
  onReading?: () => void;
  /** Called whenever a file is about to be written in place. */
  onOverwriting?: () => void;
}

interface Source {
  reader: FileReader;
  path: string;
  attrs: FileAttributes;
}

/** How a file is written. `#waysFor` tells which of them are tried, and in which order. */
type Way =
  /** It grows beside its place, and takes that with the owner, group and mode of the old file. */
  | "beside"
  /** The place itself is written, as any editor would. */
  | "inPlace"
  /** As the first, but the new file belongs to the user, and has the old one's group only if the user is in that. */
  | "besideAsOwn";

/** No file that has grown elsewhere can take this place, but another way may be open. */
class NotBeside extends Error {}

/** A file that was being written in place was not finished. */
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

/**
 * Copies single files. Each grows beside its place and then takes it. Where the server or the folder does not allow that, and
 * for small edited files, the place itself is written, as any editor would.
 */
export class FileCopier {
  #parts: CopyParts;
  #places: PlaceTaker;
  #attempted = new WeakSet<Placed>();
  /** Files that may have got their places, whole or in part, when the line was lost. What stands there counts as theirs. */
  #cutOff = new WeakSet<Placed>();
  /** Asked once, before the first file is written. */
  #canGrowBeside: Promise<boolean> | undefined;
  /** Files that are being written in place, and hold only a part until that is done. */
  readonly overwriting = new Set<Placed>();

  constructor(parts: CopyParts, places: PlaceTaker) {
    this.#parts = parts;
    this.#places = places;
  }

  /** Whatever goes wrong, an old file stays as it is, unless it is written in place. */
  async copy(file: Placed, path: string, onBlock: (bytes: number) => void): Promise<void> {
    let copied = 0;
    const count = (bytes: number) => {
      copied += bytes;
      onBlock(bytes);
    };
    let refusal: unknown;
    for (const way of await this.#waysFor(file)) {
      count(-copied);
      try {
        await this.#write(way, file, path, count);
        return this.#places.take(path);
      } catch (error) {
        if (way === "inPlace" && isForbidden(error)) refusal = error;
        else if (!(error instanceof NotBeside)) throw error;
      }
    }
    throw refusal;
  }

  /** Each way is tried where the one before is closed. If all are, the user learns why the place itself is. */
  async #waysFor(file: Placed): Promise<Way[]> {
    this.#canGrowBeside ??= this.#places.canRename("renameOver");
    if (!(await this.#canGrowBeside)) return ["inPlace"];
    // Whoever may not write an old file may still be allowed to remove it.
    return file.replacesFile ? ["beside", "inPlace", "besideAsOwn"] : ["beside", "inPlace"];
  }

  async #write(way: Way, file: Placed, path: string, onBlock: (bytes: number) => void): Promise<void> {
    const old = await this.#findOld(file, path);
    await this.#withSource(file, async (source) => {
      const isEdit = this.#parts.options.confirmReplacing && old && isRegularFile(old);
      // Whatever has the old file mounted or linked must see a small edit, so that never grows beside it.
      const isInPlace = way === "inPlace" || (isEdit && source.attrs.size <= LARGE_FILE_BYTES);
      const writing = isInPlace
        ? this.#writeInPlace(file, path, old, source, onBlock)
        : this.#writeBeside(file, path, old, source, onBlock, way === "besideAsOwn");
      await writing.catch(async (error) => {
        // Servers say no more of a full disk.
        if (hasStatus(error, FAILURE))
          await this.#refuseWithoutRoom(path, source, isInPlace ? old : undefined);
        throw error;
      });
    });
  }

  async #withSource(file: Placed, work: (source: Source) => Promise<void>): Promise<void> {
    const { origin, path: relativePath } = file.source;
    const path = this.#parts.source.fullPath(relativePath);
    const { client } = this.#parts.source;
    // Before a retry the user may have changed the file, above all its mode.
    const attrs =
      (this.#attempted.has(file) && (await client.getAttrs(path, { followsLinks: true }))) || origin.attrs;
    this.#attempted.add(file);
    if (isSpecialFile(attrs)) throw new Error("Pipes, sockets and devices cannot be copied");
    this.#parts.options.onReading?.();
    const reader = await client.createReadStream(path, attrs.size);
    try {
      await work({ reader, path, attrs });
    } finally {
      await reader.close().catch(() => {});
    }
  }

  /** Gives the file or link that is to be replaced. */
  async #findOld(file: Placed, path: string): Promise<FileAttributes | undefined> {
    await this.#places.refuseTaken(path);
    const old = this.#mayExist(file) ? await this.#parts.destination.client.getAttrs(path) : undefined;
    if (old && isDirectory(old)) throw inTheWay(old);
    if (old && isSpecialFile(old)) throw new Error("Pipes, sockets and devices are not replaced");
    this.#parts.closed.throwIfAborted();
    return old;
  }

  #mayExist(file: Placed): boolean {
    return file.mayExist || this.#cutOff.has(file);
  }

  async #writeBeside(
    file: Placed,
    path: string,
    old: FileAttributes | undefined,
    source: Source,
    onBlock: (bytes: number) => void,
    isOwn: boolean,
  ): Promise<void> {
    const { client } = this.#parts.destination;
    // A link is replaced, too, but has nothing to pass on.
    const model = old && isRegularFile(old) ? old : undefined;
    const failWith = (isReason: (error: unknown) => boolean) => (error: unknown) => {
      throw isReason(error) ? new NotBeside() : error;
    };
    const made = this.#places.pathBeside(path);
    try {
      const mode = !model ? this.#modeOfNew(source) : isOwn ? modeForOtherGroup(model) : modeFor(model);
      // On a full disk, an old file must not be cut to nothing.
      const writer = await client
        .createWriteStream(made, { mode })
        .catch(failWith(old ? isClosedFolder : isRefused));
      const keeping =
        model &&
        this.#places.keepAttributes(made, path, model, isOwn).catch(isOwn ? () => {} : failWith(isRefused));
      keeping?.catch(() => {});
      const isLarge = source.attrs.size > LARGE_FILE_BYTES;
      await this.#pipe(source, writer, onBlock, {
        signal: this.#parts.closed,
        // A large file must not be copied in vain.
        before: isLarge ? keeping : undefined,
        whileClosing: this.#mayExist(file) ? undefined : () => this.#places.refuseNewcomer(path),
      });
      await keeping;
      await this.#parts.options.confirmReplacing?.();
      this.#parts.abandoned.throwIfAborted();
      await this.#places.placeFile(made, path, old).catch((error) => {
        if (isConnectionLost(error)) this.#cutOff.add(file);
        failWith(isRefused)(error);
      });
    } catch (error) {
      await this.#places.clear(made);
      // The user knows nothing of the temporary name.
      if (error instanceof Error) error.message = error.message.replaceAll(made, path);
      throw error;
    }
  }

  async #writeInPlace(
    file: Placed,
    path: string,
    old: FileAttributes | undefined,
    source: Source,
    onBlock: (bytes: number) => void,
  ): Promise<void> {
    const { client } = this.#parts.destination;
    if (old && isSymbolicLink(old)) throw inTheWay(old);
    if (old) await this.#refuseHarm(path, old, source);
    await this.#parts.options.confirmReplacing?.();
    this.overwriting.add(file);
    this.#parts.options.onOverwriting?.();
    let writer: FileWriter | undefined;
    try {
      writer = await (old
        ? client.overwriteInPlace(path)
        : client.createWriteStream(path, { mode: this.#modeOfNew(source) }));
      await this.#pipe(source, writer, onBlock, { signal: old ? undefined : this.#parts.closed });
    } catch (error) {
      if (!writer && !isConnectionLost(error)) throw error;
      // The part of a new file is removed, if that is possible.
      const isLeft = old || !writer || (await client.unlink(path).catch(() => true));
      if (!isLeft) throw error;
      this.#cutOff.add(file);
      throw new CutShortError(error as Error);
    } finally {
      this.overwriting.delete(file);
    }
  }

  /** The old file may have other names, and its source may be one of them. */
  async #refuseHarm(path: string, old: FileAttributes, source: Source): Promise<void> {
    if (this.#parts.sourceLooks.has(looksOf(old))) {
      throw new Error("The file may be one of those that are being copied");
    }
    await this.#refuseWithoutRoom(path, source, old);
  }

  /** An old file that is written in place gives its own room to the new one. */
  async #refuseWithoutRoom(path: string, { attrs }: Source, old?: FileAttributes): Promise<void> {
    const room = await this.#parts.destination.client.getFreeBytes(old ? path : posix.dirname(path));
    if (room !== undefined && attrs.size > (old?.size ?? 0) + room) {
      throw new Error("There is not enough room for the file");
    }
  }

  #modeOfNew({ attrs }: Source): number {
    return this.#parts.options.mode ?? modeFor(attrs);
  }

  /**
   * Writes and closes the file. A large one is given up after the signal. What `whileClosing` asks of a distant host takes no
   * time of its own.
   */
  async #pipe(
    { reader, path, attrs }: Source,
    writer: FileWriter,
    onBlock: (bytes: number) => void,
    {
      signal,
      before,
      whileClosing,
    }: { signal?: AbortSignal; before?: Promise<void>; whileClosing?: () => Promise<void> },
  ): Promise<void> {
    // Of an edited file that is saved while it is read, a part of each version would arrive.
    const findVersion = async () => this.#parts.options.confirmReplacing && reader.version?.();
    let copied = 0;
    try {
      await before;
      const begun = await findVersion();
      const read = async () => {
        const block = await reader.read();
        if (block.length === 0 && (await findVersion()) !== begun) {
          throw new Error("An application has saved the file again");
        }
        return block;
      };
      for (let block = await read(); block.length > 0; ) {
        if (Math.max(attrs.size, copied) > LARGE_FILE_BYTES) signal?.throwIfAborted();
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
    if (copied < attrs.size) await this.#refuseIfLonger(path, copied);
  }

  /** Running applications write their files anew between the listing and the copy. */
  async #refuseIfLonger(path: string, copied: number): Promise<void> {
    const { client } = this.#parts.source;
    const [attrs, realPath] = await Promise.all([
      client.getAttrs(path, { followsLinks: true }),
      client.realpath(path).catch(() => path),
    ]);
    // The sizes that the system lists for its own files say nothing.
    if (attrs && attrs.size > copied && !/^\/(proc|sys)\//.test(realPath)) {
      throw new Error("The file has become shorter while it was being copied");
    }
  }
}

/** Folders of /proc answer as if the new file should have been there. */
const isClosedFolder = (error: unknown) => isForbidden(error) || hasStatus(error, NO_SUCH_FILE);

/** What a new file gets from the one that it is a copy of. */
export const modeFor = ({ mode }: FileAttributes) => (mode === 0 ? DEFAULT_MODE : mode & PERMISSION_BITS);

/** What the old file's group may do is not meant for another group, which only gets the rights of everybody. */
function modeForOtherGroup(old: FileAttributes): number {
  const mode = modeFor(old);
  return (mode & 0o707) | ((mode & 0o007) << 3);
}

/**
 * Gives the same text for two names of one file. SFTP gives no file numbers, and its times are whole seconds. A copy does
 * not keep its source's time.
 */
export const looksOf = ({ size, mode, uid, gid, mtime }: FileAttributes) =>
  [size, mode, uid, gid, Math.floor(mtime)].join();
