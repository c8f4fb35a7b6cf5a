import type { FileAttributes, FileEntry, TransferEntry } from "#shared/files/file-entry.ts";

export interface FileReader {
  /** The next block, or an empty one at the end. A block stays valid until the second read after it. */
  read(): Promise<Buffer>;
  /** Differs after every write to the open file, whatever has its path by now. Only this machine's disk tells. */
  version?(): Promise<string>;
  close(): Promise<void>;
}

export interface FileWriter {
  /** Settles once the block may be reused. */
  write(block: Buffer): Promise<void>;
  /** Rejects when anything of the file has not been written. */
  close(): Promise<void>;
}

/** A host, this machine's disk, or the disk around the sandbox. A copy works the same between any two. */
export interface FileSystemClient {
  end(): void;
  realpath(path: string): Promise<string>;
  /** A signal ends a listing that may be endless, at the server's next answer. */
  readdir(path: string, signal?: AbortSignal): Promise<FileEntry[]>;
  readdirTransfer(path: string, signal?: AbortSignal): Promise<TransferEntry[]>;
  /** Undefined when nothing has that path. Describes a link itself, unless `followsLinks` is set. */
  getAttrs(path: string, options?: { followsLinks: boolean }): Promise<FileAttributes | undefined>;
  /** `finalPath` is where the link will stand, if it is made elsewhere: some servers make only absolute links. */
  symlink(linkPath: string, targetPath: string, finalPath?: string): Promise<void>;
  /** `listedSize` helps where a server does not give a link's own text. */
  readlink(path: string, listedSize?: number): Promise<string>;
  /** Where a link leads that was listed as a folder. Undefined for a real folder. */
  findLink(path: string): Promise<string | undefined>;
  rmdir(path: string): Promise<void>;
  /**
   * Renames a link itself. Rejects if the server would rename what it leads to, which is known only after `getAttrs` has
   * looked at the link, or `symlink` has made it.
   */
  rename(oldPath: string, newPath: string): Promise<void>;
  /** Moves a file, also over another one, in one step. Some servers cannot, and refuse. */
  renameOver(oldPath: string, newPath: string): Promise<void>;
  /** Moves what has a path aside, and something else there. Rejects unless the path has been taken. */
  exchange(path: string, asidePath: string, replacementPath: string): Promise<void>;
  unlink(path: string): Promise<void>;
  /** With a mode, the new folder gets no more of the usual rights than that allows. */
  mkdir(path: string, mode?: number): Promise<void>;
  chmod(path: string, mode: number): Promise<void>;
  chown(path: string, uid: number, gid: number): Promise<void>;
  /** Gives a new file the access list of another. SFTP knows nothing of such lists. */
  copyAccessList(fromPath: string, toPath: string): Promise<void>;
  /** Undefined if the system does not tell. */
  getFreeBytes(path: string): Promise<number | undefined>;
  /** `expectedSize` only saves work: a file of another size is still read whole. */
  createReadStream(path: string, expectedSize: number): Promise<FileReader>;
  /** Makes a file with this mode. Rejects if the path is taken, also by a link. */
  createWriteStream(path: string, options: { mode: number }): Promise<FileWriter>;
  /** Cuts an existing file to nothing. Callers must have seen that the path is no link. */
  overwriteInPlace(path: string): Promise<FileWriter>;
}
