import { type FileAttributes, isDirectory, isSpecialFile, isSymbolicLink } from "#shared/files/file-entry.ts";
import type { TransferNode } from "#shared/files/transfer.ts";
import type { FileReader, FileWriter } from "../file-systems/file-system-client.ts";
import type { SftpSession } from "../sessions/sftp-session.ts";
import { PartialFiles } from "./partial-files.ts";

/** A file above this size is copied alone, and is given up when its copy is closed. */
export const LARGE_FILE_BYTES = 1024 * 1024;

/** Not the set-user-id bit and its kin, which a server could plant. */
const PERMISSION_BITS = 0o777;
const DEFAULT_MODE = 0o644;
const FOLLOWING = { followsLinks: true };

export interface WritingOptions {
  /** For new files, in place of their source's. */
  mode?: number;
  /** The destination is the user's own file, which a begun copy has cut: it is finished, and never removed. */
  isOnlyCopy?: boolean;
  /** The copy writes over what the destination already holds. */
  isMerging?: boolean;
}

/** A node of the source, and its path relative to the destination folder. */
export interface Placed {
  source: TransferNode;
  destination: string;
}

/** Makes the folders, links and files of one copy, each by itself. */
export class DestinationWriter {
  #source: SftpSession;
  #destination: SftpSession;
  #options: WritingOptions;
  #closed: AbortSignal;
  #linkTargets = new Set<string>();
  #attempted = new WeakSet<Placed>();
  #partialFiles: PartialFiles;

  constructor(source: SftpSession, destination: SftpSession, options: WritingOptions, closed: AbortSignal) {
    this.#source = source;
    this.#destination = destination;
    this.#options = options;
    this.#closed = closed;
    this.#partialFiles = new PartialFiles(destination);
  }

  /** Servers answer most refusals with the same "Failure", so only a look tells whether the folder is there. */
  async makeFolder({ destination }: Placed): Promise<void> {
    const { client } = this.#destination;
    const path = this.#destination.fullPath(destination);
    await client.mkdir(path).catch(async (error) => {
      const attrs = await client.getAttrs(path).catch(() => undefined);
      if (!attrs || !isDirectory(attrs)) throw error;
    });
  }

  async makeLink({ source, destination }: Placed): Promise<void> {
    const { client } = this.#destination;
    const path = this.#destination.fullPath(destination);
    const target = source.targetPath!;
    this.#linkTargets.add(target);
    await client.symlink(path, target).catch(async (error) => {
      if ((await client.readlink(path).catch(() => undefined)) !== target) throw error;
    });
  }

  /** Rejects as a copy of this file would. */
  async checkSource(file: Placed): Promise<void> {
    const { reader } = await this.#openSource(file);
    await reader.close();
  }

  /** Leaves no partly written file behind, as far as the destination can be reached. */
  async copyFile(file: Placed, onBlock: (bytes: number) => void): Promise<void> {
    // First, so that a source that cannot be read costs the destination nothing.
    const { reader, attrs } = await this.#openSource(file);
    try {
      await this.#write(reader, attrs, file.destination, onBlock);
    } finally {
      await reader.close().catch(() => {});
    }
  }

  /** Tries again to remove what failed copies have left. Called when no file is being written. */
  removeLeftovers(): Promise<void> {
    return this.#partialFiles.removeLeftovers();
  }

  async #openSource(file: Placed): Promise<{ reader: FileReader; attrs: FileAttributes }> {
    const { origin, path, refusal } = file.source;
    if (refusal) throw new Error(refusal);
    const sourcePath = this.#source.fullPath(path);
    const { client } = this.#source;
    // Before a retry the user may have changed the file, above all its mode.
    const attrs =
      (this.#attempted.has(file) && (await client.getAttrs(sourcePath, FOLLOWING))) || origin.attrs;
    this.#attempted.add(file);
    if (isSpecialFile(attrs)) throw new Error("Pipes, sockets and devices cannot be copied");
    return { reader: await client.createReadStream(sourcePath, attrs.size), attrs };
  }

  async #write(reader: FileReader, source: FileAttributes, path: string, onBlock: (bytes: number) => void) {
    const fullPath = this.#destination.fullPath(path);
    await this.#refuseHarmfulLink(fullPath, source);
    this.#closed.throwIfAborted();
    const mode = this.#options.mode ?? (source.mode === 0 ? DEFAULT_MODE : source.mode & PERMISSION_BITS);
    const writer = await this.#destination.client.createWriteStream(fullPath, { mode });
    if (!this.#options.isOnlyCopy) this.#partialFiles.begin(path, source.size);
    try {
      await this.#pipe(reader, writer, source.size, onBlock).catch(async (error) => {
        await writer.close().catch(() => {});
        throw error;
      });
      await writer.close();
    } catch (error) {
      await this.#partialFiles.remove(path);
      throw error;
    }
    this.#partialFiles.forget(path);
  }

  /** Opening a link for writing empties the file that it leads to. */
  async #refuseHarmfulLink(path: string, source: FileAttributes): Promise<void> {
    if (this.#linkTargets.size === 0 && !this.#options.isMerging) return;
    const { client } = this.#destination;
    const attrs = await client.getAttrs(path);
    if (!attrs || !isSymbolicLink(attrs)) return;
    // The destination may take two names for one, as where case is ignored.
    if (this.#linkTargets.has(await client.readlink(path))) {
      throw new Error("A link of this copy has the same name");
    }
    const target = await client.getAttrs(path, FOLLOWING);
    if (target && looksLikeOneFile(target, source)) {
      throw new Error("The destination is a link to the file that is being copied");
    }
  }

  async #pipe(reader: FileReader, writer: FileWriter, listedSize: number, onBlock: (bytes: number) => void) {
    let copied = 0;
    for (let block = await reader.read(); block.length > 0; ) {
      // A small file is finished: it may have taken the place of one that was there before.
      const isLarge = Math.max(listedSize, copied) > LARGE_FILE_BYTES;
      if (isLarge && !this.#options.isOnlyCopy) this.#closed.throwIfAborted();
      const next = reader.read();
      // If the write fails, nobody waits for this read.
      next.catch(() => {});
      await writer.write(block);
      copied += block.length;
      onBlock(block.length);
      block = await next;
    }
  }
}

/** SFTP gives no file numbers, and its times are whole seconds. A copy does not keep its source's time. */
function looksLikeOneFile(one: FileAttributes, other: FileAttributes): boolean {
  return (
    (["size", "mode", "uid", "gid"] as const).every((field) => one[field] === other[field]) &&
    Math.floor(one.mtime) === Math.floor(other.mtime)
  );
}
