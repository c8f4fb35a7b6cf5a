import { isDirectory, isSpecialFile, isSymbolicLink } from "#shared/files/file-entry.ts";
import type { TransferNode } from "#shared/files/transfer.ts";
import type { FileReader, FileWriter } from "../file-systems/file-system-client.ts";
import type { SftpSession } from "../sessions/sftp-session.ts";

/** A file above this size is copied alone, and is given up when its copy is closed. */
export const LARGE_FILE_BYTES = 1024 * 1024;

/** Not the set-user-id bit and its kin, which a server could plant. */
const PERMISSION_BITS = 0o777;
const DEFAULT_MODE = 0o644;

export interface WritingOptions {
  /** For new files, in place of their source's. */
  mode?: number;
  /** The destination is the user's own file, which a begun copy has cut: it is finished, and never removed. */
  isOnlyCopy?: boolean;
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
  /** Cut-off files that could not be removed yet, as the connection was lost. */
  #partlyWritten = new Set<Placed>();

  constructor(source: SftpSession, destination: SftpSession, options: WritingOptions, closed: AbortSignal) {
    this.#source = source;
    this.#destination = destination;
    this.#options = options;
    this.#closed = closed;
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

  /** Leaves no partly written file behind, as far as the destination can be reached. */
  async copyFile(file: Placed, onBlock: (bytes: number) => void): Promise<void> {
    const { origin, path, refusal } = file.source;
    if (refusal) throw new Error(refusal);
    if (isSpecialFile(origin.attrs)) throw new Error("Pipes, sockets and devices cannot be copied");
    // First, so that a source that cannot be read costs the destination nothing.
    const reader = await this.#source.client.createReadStream(this.#source.fullPath(path), origin.attrs.size);
    try {
      const writer = await this.#openDestination(file);
      await this.#pipe(reader, writer, origin.attrs.size, onBlock).catch(async (error) => {
        await writer.close().catch(() => {});
        throw error;
      });
      await writer.close();
      this.#partlyWritten.delete(file);
    } finally {
      await Promise.all([reader.close().catch(() => {}), this.#removeIfPartlyWritten(file)]);
    }
  }

  /** Tries again to remove what failed copies have left. Called when no file is being written. */
  async removeLeftovers(): Promise<void> {
    await Promise.all([...this.#partlyWritten].map((file) => this.#removeIfPartlyWritten(file)));
  }

  async #openDestination(file: Placed): Promise<FileWriter> {
    const path = this.#destination.fullPath(file.destination);
    await this.#refuseOwnLink(path);
    this.#closed.throwIfAborted();
    const { mode: sourceMode } = file.source.origin.attrs;
    const mode = this.#options.mode ?? (sourceMode === 0 ? DEFAULT_MODE : sourceMode & PERMISSION_BITS);
    const writer = await this.#destination.client.createWriteStream(path, { mode });
    if (!this.#options.isOnlyCopy) this.#partlyWritten.add(file);
    return writer;
  }

  /** The destination may take two names for one, as where case is ignored: then a link of this copy stands here. */
  async #refuseOwnLink(path: string): Promise<void> {
    if (this.#linkTargets.size === 0) return;
    const { client } = this.#destination;
    const attrs = await client.getAttrs(path);
    if (attrs && isSymbolicLink(attrs) && this.#linkTargets.has(await client.readlink(path))) {
      throw new Error("A link of this copy has the same name");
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

  async #removeIfPartlyWritten(file: Placed): Promise<void> {
    if (!this.#partlyWritten.has(file)) return;
    await this.#destination.deleteFile(file.destination).then(
      () => this.#partlyWritten.delete(file),
      () => {},
    );
  }
}
