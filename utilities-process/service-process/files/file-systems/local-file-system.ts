import { execFile } from "node:child_process";
import { constants, realpath } from "node:fs";
import * as fs from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { hasCode } from "#shared/failure.ts";
import {
  emptyAttributes,
  type FileAttributes,
  type FileEntry,
  makeFileEntry,
  makeTransferEntry,
  type Ownership,
  type TransferEntry,
} from "#shared/files/file-entry.ts";
import { copyAccessList } from "./access-list.ts";
import type { FileReader, FileSystemClient, FileWriter } from "./file-system-client.ts";
import { describePermissions, parseLongLine } from "./long-listing.ts";

/** As much as one request of SFTP carries. */
const BLOCK_SIZE = 255 * 1024;
const MIN_BLOCK_SIZE = 4096;
/** With this flag, opening a named pipe cannot hold a thread for ever. It does nothing to a regular file. */
const NEVER_WAITS = constants.O_NONBLOCK ?? 0;
const NO_LINK = constants.O_NOFOLLOW ?? 0;

/** The disk of this machine. */
export class LocalFileSystem implements FileSystemClient {
  #isWindows: boolean;

  constructor({ isWindows = false } = {}) {
    this.#isWindows = isWindows;
  }

  end(): void {}

  realpath(path: string): Promise<string> {
    return fs.realpath(path).catch((error) => {
      // Windows gives no answer for some drives, such as RAM disks. This function follows the links itself.
      if (this.#isWindows && hasCode(error, "EISDIR")) return promisify(realpath)(path);
      throw error;
    });
  }

  async readdir(path: string): Promise<FileEntry[]> {
    const entries = await this.readdirTransfer(path);
    if (this.#isWindows) return entries.map(({ attrs, filename }) => makeFileEntry(attrs, filename));
    // Node knows owners only by number. One file of each pair of owner and group is enough to learn the names.
    const ownerOf = ({ attrs }: TransferEntry) => `${attrs.uid}:${attrs.gid}`;
    const known = entries.filter(({ attrs }) => attrs.mode !== 0);
    const ownerships = new Map<string, Ownership>();
    for (const [owner, [sample]] of Map.groupBy(known, ownerOf)) {
      ownerships.set(owner, await readOwnership(join(path, sample!.filename)));
    }
    return entries.map((entry) =>
      makeFileEntry(entry.attrs, entry.filename, {
        permissions: describePermissions(entry.attrs),
        ownership: entry.attrs.mode === 0 ? undefined : ownerships.get(ownerOf(entry)),
      }),
    );
  }

  async readdirTransfer(path: string): Promise<TransferEntry[]> {
    const entries = (await fs.readdir(path)).map(async (name) => {
      // An entry may vanish or be unreadable; the others are still listed.
      const attrs = await this.getAttrs(join(path, name)).catch(() => undefined);
      return makeTransferEntry(attrs ?? emptyAttributes, name);
    });
    return Promise.all(entries);
  }

  async getAttrs(path: string, { followsLinks = false } = {}): Promise<FileAttributes | undefined> {
    try {
      const { mode, uid, gid, size, atimeMs, mtimeMs } = await (followsLinks
        ? fs.stat(path)
        : fs.lstat(path));
      return { mode, uid, gid, size, atime: atimeMs / 1000, mtime: mtimeMs / 1000 };
    } catch (error) {
      if (!hasCode(error, "ENOENT")) throw error;
    }
  }

  symlink(linkPath: string, targetPath: string): Promise<void> {
    return fs.symlink(targetPath, linkPath);
  }

  async readlink(path: string): Promise<string> {
    const target = await fs.readlink(path);
    return this.#isWindows ? target.replaceAll("\\", "/") : target;
  }

  /** This machine lists links as links. */
  async findLink(): Promise<undefined> {}

  rmdir(path: string): Promise<void> {
    return fs.rmdir(path);
  }

  rename(oldPath: string, newPath: string): Promise<void> {
    return fs.rename(oldPath, newPath);
  }

  renameOver(oldPath: string, newPath: string): Promise<void> {
    return fs.rename(oldPath, newPath);
  }

  async exchange(path: string, asidePath: string, replacementPath: string): Promise<void> {
    await fs.rename(path, asidePath);
    await fs.rename(replacementPath, path);
  }

  unlink(path: string): Promise<void> {
    return fs.unlink(path);
  }

  mkdir(path: string, mode?: number): Promise<void> {
    return fs.mkdir(path, mode);
  }

  chmod(path: string, mode: number): Promise<void> {
    return fs.chmod(path, mode);
  }

  chown(path: string, uid: number, gid: number): Promise<void> {
    return fs.chown(path, uid, gid);
  }

  copyAccessList(fromPath: string, toPath: string): Promise<void> {
    return copyAccessList(fromPath, toPath);
  }

  async getFreeBytes(path: string): Promise<number | undefined> {
    const disk = await fs.statfs(path).catch(() => undefined);
    return disk && disk.blocks > 0 ? disk.bavail * disk.bsize : undefined;
  }

  async createReadStream(path: string, expectedSize: number): Promise<FileReader> {
    const file = await fs.open(path, constants.O_RDONLY | NEVER_WAITS);
    const size = Math.min(Math.max(expectedSize, MIN_BLOCK_SIZE), BLOCK_SIZE);
    // One is filled while the other is being written.
    const buffers = [Buffer.allocUnsafe(size), Buffer.allocUnsafe(size)];
    return {
      async read() {
        const { buffer, bytesRead } = await file.read(buffers.reverse()[0]!, 0, size, null);
        return buffer.subarray(0, bytesRead);
      },
      async version() {
        // While the system empties a large file, its time is still the old one.
        const { size, mtimeMs } = await file.stat();
        return `${size}/${mtimeMs}`;
      },
      close: () => file.close(),
    };
  }

  async createWriteStream(path: string, { mode }: { mode: number }): Promise<FileWriter> {
    return makeWriter(await fs.open(path, "wx", mode));
  }

  async overwriteInPlace(path: string): Promise<FileWriter> {
    const { O_WRONLY, O_TRUNC } = constants;
    return makeWriter(await fs.open(path, O_WRONLY | O_TRUNC | NO_LINK | NEVER_WAITS));
  }
}

const makeWriter = (file: fs.FileHandle): FileWriter => ({
  write: (block) => file.writeFile(block),
  close: () => file.close(),
});

async function readOwnership(path: string): Promise<Ownership> {
  const listed = await promisify(execFile)("ls", ["-ld", "--", path]).catch(() => ({ stdout: "" }));
  return parseLongLine(listed.stdout).ownership;
}
