import type { SFTPWrapper } from "ssh2";
import type { FileAttributes } from "#shared/files/file-entry.ts";
import { attributesOf, END_OF_FILE, type SftpEntry, type SftpError, sftpAnswer } from "./sftp-answer.ts";
import { SftpFile } from "./sftp-file.ts";
import { SftpHandles } from "./sftp-handles.ts";
import { SftpLinks } from "./sftp-links.ts";
import { SftpPacer } from "./sftp-pacer.ts";
import { canRenameOver, widenSftpWindow } from "./ssh2-extension.ts";

const EXTRA_WINDOW_BYTES = 8 * 1024 * 1024;
/** A server names about 100 entries in one answer, so a large folder takes hundreds of requests. */
const MAX_LISTING_REQUESTS = 32;
const GROWTH_OF_LISTING_REQUESTS = 3;
/** A server can go on listing for ever. No real folder that a person works with comes near these. */
const MAX_LISTED_ENTRIES = 1_000_000;
const MAX_LISTED_LETTERS = 100_000_000;

/** In blocks of `f_frsize` bytes: all, and those that are left to an ordinary user. */
interface DiskSize {
  f_frsize: number;
  f_blocks: number;
  f_bavail: number;
}

/** The files of a host. */
export class Sftp {
  readonly id = crypto.randomUUID();
  readonly closed: Promise<void>;
  #sftp: SFTPWrapper;
  #close: () => void;
  #pacer = new SftpPacer();
  #handles: SftpHandles;
  #links: SftpLinks;

  constructor(sftp: SFTPWrapper) {
    this.#sftp = sftp;
    this.#handles = new SftpHandles(sftp);
    this.#links = new SftpLinks(sftp);
    const { promise, resolve } = Promise.withResolvers<void>();
    this.closed = promise;
    this.#close = resolve;
    sftp.on("close", resolve).on("error", () => this.end());
    widenSftpWindow(sftp, EXTRA_WINDOW_BYTES);
  }

  /** All entries but "." and "..". After an abort, nothing more is requested. */
  async listDir(path: string, signal?: AbortSignal): Promise<SftpEntry[]> {
    const handle = await this.#handles.open("listing", (answer) => this.#sftp.opendir(path, answer));
    const entries: SftpEntry[] = [];
    let letters = 0;
    try {
      const ask = () =>
        sftpAnswer<SftpEntry[]>((answer) => this.#sftp.readdir(handle, answer)).catch(
          (error: SftpError) => error,
        );
      // The second request of a small folder finds its end without a further round trip.
      const underWay = [ask(), ask()];
      for (let isFirst = true, isAtEnd = false; underWay.length > 0; isFirst = false) {
        const answer = await underWay.shift()!;
        signal?.throwIfAborted();
        if (Array.isArray(answer)) {
          entries.push(...answer);
          for (const { filename, longname } of answer) letters += filename.length + longname.length;
          if (entries.length > MAX_LISTED_ENTRIES || letters > MAX_LISTED_LETTERS) {
            throw new Error("The folder has too many entries");
          }
        } else if (answer.status === END_OF_FILE) isAtEnd = true;
        // Servers differ in what they say when asked again after the end.
        else if (!isAtEnd) throw answer;
        if (isFirst || isAtEnd) continue;
        // Asking again at once keeps the server busy while its earlier answers travel and are read.
        const count = Math.min(underWay.length + GROWTH_OF_LISTING_REQUESTS, MAX_LISTING_REQUESTS);
        while (underWay.length < count) underWay.push(ask());
      }
    } finally {
      this.#handles.close(handle).catch(() => {});
    }
    return entries.map(({ filename, longname, attrs }) => ({
      filename,
      longname,
      attrs: attributesOf(attrs),
    }));
  }

  /** The folder in which the server starts. */
  home(): Promise<string> {
    return sftpAnswer((answer) => this.#sftp.realpath(".", answer));
  }

  /** The absolute path, without any link in it. */
  realPath(path: string): Promise<string> {
    return this.#links.resolve(path);
  }

  /** Describes a link itself, unless `followsLinks` is set. */
  async stat(path: string, { followsLinks = false } = {}): Promise<FileAttributes> {
    if (!followsLinks) return this.#links.describe(path);
    return attributesOf(await sftpAnswer<FileAttributes>((answer) => this.#sftp.stat(path, answer)));
  }

  /** `finalPath` is where the link will stand, if it is made elsewhere. */
  symlink(linkPath: string, targetPath: string, finalPath?: string): Promise<void> {
    return this.#links.make(linkPath, targetPath, finalPath);
  }

  /** `listedSize` helps where a server does not give a link's own text. */
  readLink(path: string, listedSize?: number): Promise<string> {
    return this.#links.read(path, listedSize);
  }

  /** Where a link leads that may have been listed as something else. Undefined if it is no link. */
  findLink(path: string): Promise<string | undefined> {
    return this.#links.find(path);
  }

  makeDir(path: string, mode: number): Promise<void> {
    return sftpAnswer((answer) => this.#sftp.mkdir(path, { mode }, answer as never));
  }

  removeDir(path: string): Promise<void> {
    return sftpAnswer((answer) => this.#sftp.rmdir(path, answer as never));
  }

  removeFile(path: string): Promise<void> {
    return sftpAnswer((answer) => this.#sftp.unlink(path, answer as never));
  }

  /** Before a link is renamed, it must have been made here, or described by `stat`. */
  async rename(oldPath: string, newPath: string): Promise<void> {
    await this.#links.refuseToRename(oldPath);
    await this.#rename(oldPath, newPath);
  }

  /** Moves a file, also over another one. An older server refuses that. */
  renameOver(oldPath: string, newPath: string): Promise<void> {
    if (!canRenameOver(this.#sftp)) return this.rename(oldPath, newPath);
    return sftpAnswer((answer) => this.#sftp.ext_openssh_rename(oldPath, newPath, answer as never));
  }

  /**
   * Moves what has a path aside, and something else there. Both requests leave in one piece, since the socket gathers
   * them, so that hardly any loss of the connection comes between them. Rejects unless the path has been taken.
   */
  async exchange(path: string, asidePath: string, replacementPath: string): Promise<void> {
    await Promise.all([path, replacementPath].map((moved) => this.#links.refuseToRename(moved)));
    const [moved, taken] = await Promise.allSettled([
      this.#rename(path, asidePath),
      this.#rename(replacementPath, path),
    ]);
    if (taken.status === "fulfilled") return;
    if (moved.status === "rejected") throw moved.reason;
    // A server that works on several requests at once may have begun with the second.
    await this.#rename(replacementPath, path);
  }

  chmod(path: string, mode: number): Promise<void> {
    return sftpAnswer((answer) => this.#sftp.chmod(path, mode, answer as never));
  }

  chown(path: string, uid: number, gid: number): Promise<void> {
    return sftpAnswer((answer) => this.#sftp.chown(path, uid, gid, answer as never));
  }

  /** Undefined if the server does not tell. */
  async freeBytes(path: string): Promise<number | undefined> {
    const disk = await sftpAnswer<DiskSize>((answer) => this.#sftp.ext_openssh_statvfs(path, answer)).catch(
      () => undefined,
    );
    return disk && disk.f_blocks > 0 ? disk.f_bavail * disk.f_frsize : undefined;
  }

  openForReading(path: string, expectedSize?: number): Promise<SftpFile> {
    return this.#open(path, "r", {}, expectedSize);
  }

  /** Makes a file with this mode. Fails if the path is taken, also by a link. */
  createFile(path: string, mode: number): Promise<SftpFile> {
    return this.#open(path, "wx", { mode });
  }

  /** Cuts an existing file to nothing. A link is followed. */
  overwriteFile(path: string): Promise<SftpFile> {
    return this.#open(path, "w", {});
  }

  /** Closes the channel; pending requests fail. */
  end(): void {
    this.#sftp.end();
    this.#close();
  }

  #rename(oldPath: string, newPath: string): Promise<void> {
    return sftpAnswer((answer) => this.#sftp.rename(oldPath, newPath, answer as never));
  }

  async #open(
    path: string,
    flags: "r" | "w" | "wx",
    attributes: { mode?: number },
    expectedSize?: number,
  ): Promise<SftpFile> {
    const start = performance.now();
    const handle = await this.#handles.open(flags === "r" ? "reading" : "writing", (answer) =>
      this.#sftp.open(path, flags, attributes, answer),
    );
    this.#pacer.noteRoundTrip(performance.now() - start);
    return new SftpFile(
      { sftp: this.#sftp, handles: this.#handles, pacer: this.#pacer },
      handle,
      path,
      expectedSize,
    );
  }
}
