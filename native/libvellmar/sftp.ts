import type { SFTPWrapper } from "ssh2";
import { sftpAnswer } from "./sftp-answer.ts";
import { SftpFile } from "./sftp-file.ts";

export interface SftpAttributes {
  /** With the bits that tell the kind of file. */
  mode: number;
  uid: number;
  gid: number;
  size: number;
  /** In seconds, as `mtime`. */
  atime: number;
  mtime: number;
}

export interface SftpEntry {
  filename: string;
  /** The entry as the server's `ls -l` would show it. */
  longname: string;
  attrs: SftpAttributes;
}

/** The files of a host. */
export class Sftp {
  readonly closed: Promise<void>;
  #sftp: SFTPWrapper;
  #close: () => void;

  constructor(sftp: SFTPWrapper) {
    this.#sftp = sftp;
    const { promise, resolve } = Promise.withResolvers<void>();
    this.closed = promise;
    this.#close = resolve;
    sftp.on("close", resolve).on("error", () => this.end());
  }

  /** All entries but "." and "..". */
  async listDir(path: string): Promise<SftpEntry[]> {
    const entries = await sftpAnswer<SftpEntry[]>((answer) => this.#sftp.readdir(path, answer));
    return entries.map(({ filename, longname, attrs }) => ({ filename, longname, attrs: plain(attrs) }));
  }

  realPath(path: string): Promise<string> {
    return sftpAnswer((answer) => this.#sftp.realpath(path, answer));
  }

  /** Of the file itself, not of what a link leads to. */
  async stat(path: string): Promise<SftpAttributes> {
    return plain(await sftpAnswer<SftpAttributes>((answer) => this.#sftp.lstat(path, answer)));
  }

  symlink(linkPath: string, targetPath: string): Promise<void> {
    return sftpAnswer((answer) => this.#sftp.symlink(targetPath, linkPath, answer as never));
  }

  readLink(path: string): Promise<string> {
    return sftpAnswer((answer) => this.#sftp.readlink(path, answer));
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

  rename(oldPath: string, newPath: string): Promise<void> {
    return sftpAnswer((answer) => this.#sftp.rename(oldPath, newPath, answer as never));
  }

  chmod(path: string, mode: number): Promise<void> {
    return sftpAnswer((answer) => this.#sftp.chmod(path, mode, answer as never));
  }

  /** "w" makes the file, or cuts an existing one to nothing. */
  async open(path: string, flags: "r" | "w", mode = 0o644): Promise<SftpFile> {
    const attributes = flags === "w" ? { mode } : {};
    const handle = await sftpAnswer<Buffer>((answer) => this.#sftp.open(path, flags, attributes, answer));
    return new SftpFile(this.#sftp, handle);
  }

  /** Ends the channel; whatever is still asked for fails. */
  end(): void {
    this.#sftp.end();
    this.#close();
  }
}

function plain({ mode, uid, gid, size, atime, mtime }: SftpAttributes): SftpAttributes {
  return { mode, uid, gid, size, atime, mtime };
}
