import type { Sftp } from "#native/libvellmar/sftp.ts";
import { NO_SUCH_FILE, type SftpError } from "#native/libvellmar/sftp-answer.ts";
import { makeFileEntry, makeTransferEntry } from "#shared/files/file-entry.ts";
import type { FileSystemClient } from "./file-system-client.ts";
import { parseLongLine } from "./long-listing.ts";

/** The files of a host. */
export class SftpFileSystemAdapter implements FileSystemClient {
  #sftp: Sftp;

  constructor(sftp: Sftp) {
    this.#sftp = sftp;
  }

  /** All sessions and copies that share this client go on over the new channel. */
  replaceChannel(sftp: Sftp): void {
    this.#sftp.end();
    this.#sftp = sftp;
  }

  end() {
    this.#sftp.end();
  }

  realpath(path: string) {
    return this.#sftp.realPath(path);
  }

  async readdir(path: string, signal?: AbortSignal) {
    const entries = await this.#sftp.listDir(path, signal);
    return entries.map(({ attrs, filename, longname }) =>
      makeFileEntry(attrs, filename, parseLongLine(longname)),
    );
  }

  async readdirTransfer(path: string, signal?: AbortSignal) {
    return (await this.#sftp.listDir(path, signal)).map(({ attrs, filename }) =>
      makeTransferEntry(attrs, filename),
    );
  }

  getAttrs(path: string, options?: { followsLinks: boolean }) {
    return this.#sftp.stat(path, options).catch((error: SftpError) => {
      if (error.status !== NO_SUCH_FILE) throw error;
      return undefined;
    });
  }

  symlink(linkPath: string, targetPath: string, finalPath?: string) {
    return this.#sftp.symlink(linkPath, targetPath, finalPath);
  }

  readlink(path: string, listedSize?: number) {
    return this.#sftp.readLink(path, listedSize);
  }

  findLink(path: string) {
    return this.#sftp.findLink(path);
  }

  rmdir(path: string) {
    return this.#sftp.removeDir(path);
  }

  rename(oldPath: string, newPath: string) {
    return this.#sftp.rename(oldPath, newPath);
  }

  renameOver(oldPath: string, newPath: string) {
    return this.#sftp.renameOver(oldPath, newPath);
  }

  exchange(path: string, asidePath: string, replacementPath: string) {
    return this.#sftp.exchange(path, asidePath, replacementPath);
  }

  unlink(path: string) {
    return this.#sftp.removeFile(path);
  }

  mkdir(path: string, mode = 0o755) {
    return this.#sftp.makeDir(path, mode & 0o755);
  }

  chmod(path: string, mode: number) {
    return this.#sftp.chmod(path, mode);
  }

  chown(path: string, uid: number, gid: number) {
    return this.#sftp.chown(path, uid, gid);
  }

  async copyAccessList() {}

  getFreeBytes(path: string) {
    return this.#sftp.freeBytes(path);
  }

  createReadStream(path: string, expectedSize: number) {
    return this.#sftp.openForReading(path, expectedSize);
  }

  createWriteStream(path: string, { mode }: { mode: number }) {
    return this.#sftp.createFile(path, mode);
  }

  overwriteInPlace(path: string) {
    return this.#sftp.overwriteFile(path);
  }
}
