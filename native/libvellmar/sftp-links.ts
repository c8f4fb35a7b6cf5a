import { posix } from "node:path";
import type { SFTPWrapper } from "ssh2";
import type { FileAttributes } from "#shared/files/file-entry.ts";
import { temporaryName } from "#shared/temporary-name.ts";
import { attributesOf, CONNECTION_LOST, type SftpError, sftpAnswer } from "./sftp-answer.ts";

const KIND_BITS = 0o170000;
const LINK = 0o120000;
/** In one path. Systems give up at this number, too. */
const MAX_LINKS = 40;
/** Systems have no longer paths. One without an end would keep us busy for ever. */
const MAX_PATH_LETTERS = 4096;

/**
 * The links of a host. Some servers read the two paths of a new link the other way round, or make it absolute. Some
 * follow a link even when they are asked about the link itself or told to rename it, so that what it leads to would be
 * moved or emptied. No server says so: it shows when a link is made or looked at.
 */
export class SftpLinks {
  #sftp: SFTPWrapper;
  /** Whether the paths of a new link must be exchanged for this server; undefined until the first new link. */
  #areSwapped: Promise<boolean> | undefined;
  /** Whether the server follows links always; undefined until one has shown it. */
  #areFollowed: boolean | undefined;
  /** Whether a new link's text is not told, or not even kept, as it was given. */
  #areTextsChanged = false;

  constructor(sftp: SFTPWrapper) {
    this.#sftp = sftp;
  }

  /** `finalPath` is where the link will stand, if it is made elsewhere. */
  async make(linkPath: string, targetPath: string, finalPath = linkPath): Promise<void> {
    const areSwapped = await this.#learnOrder(posix.dirname(linkPath));
    await this.#request(linkPath, targetPath, areSwapped);
    if (!this.#areTextsChanged || posix.isAbsolute(targetPath)) return;
    if (await this.#leadsTo(linkPath, targetPath)) return;
    await this.#remove(linkPath);
    await this.#request(linkPath, posix.resolve(posix.dirname(finalPath), targetPath), areSwapped);
  }

  /**
   * Some servers give a relative link as an absolute path, and without its first slash if the link leads up to the root. The
   * size with which it is listed is that of its own text; 0 if it isn't known.
   */
  async read(path: string, listedSize?: number): Promise<string> {
    const target = await sftpAnswer<string>((answer) => this.#sftp.readlink(path, answer));
    // The relative text can be just as long, but most servers tell what a link really says.
    if (!listedSize || Buffer.byteLength(target) === listedSize) return target;
    const relative = posix.relative(posix.dirname(path), posix.join("/", target)) || ".";
    return Buffer.byteLength(relative) === listedSize ? relative : target;
  }

  /** Where a link leads, whatever the server lists or describes it as. Undefined for anything else. */
  async find(path: string): Promise<string | undefined> {
    const target = await this.read(path).catch((error: SftpError) => {
      if (error.status === CONNECTION_LOST) throw error;
    });
    // Of a file that is no link, some servers give the file's own name.
    const isOther = target && posix.resolve(posix.dirname(path), target) !== posix.normalize(path);
    return isOther ? target : undefined;
  }

  /** The path without any link in it. Some servers only tidy it up. */
  async resolve(path: string): Promise<string> {
    let resolved = await sftpAnswer<string>((answer) => this.#sftp.realpath(path, answer));
    for (let count = 0; count < MAX_LINKS; count++) {
      if (resolved.length > MAX_PATH_LETTERS) throw new Error("The server has given a path that is too long");
      const folders = resolved.split("/").map((_, index, names) => names.slice(0, index + 1).join("/"));
      const targets = await Promise.all(folders.map((folder) => folder && this.find(folder)));
      const first = targets.findIndex(Boolean);
      if (first < 0) break;
      const rest = resolved.slice(folders[first]!.length + 1);
      resolved = posix.resolve(posix.dirname(folders[first]!), targets[first]!, rest);
    }
    return resolved;
  }

  /** Describes a link itself. */
  async describe(path: string): Promise<FileAttributes> {
    const asking = this.#describeByServer(path);
    if (this.#areFollowed === false) return asking;
    const [attrs, target] = await Promise.all([asking, this.find(path)]);
    if (target === undefined || isLink(attrs)) return attrs;
    this.#areFollowed = true;
    return { ...attrs, mode: LINK | 0o777, size: 0 };
  }

  /** Rejects if this is a link, and the server would rename what it leads to. */
  async refuseToRename(path: string): Promise<void> {
    if (this.#areFollowed && (await this.find(path)) !== undefined) {
      throw new Error("This server cannot rename links");
    }
  }

  /** Whether the paths of a new link must be exchanged. Also shows whether the server follows links. */
  #learnOrder(folder: string): Promise<boolean> {
    this.#areSwapped ??= this.#tryOut(folder).catch((error) => {
      // Another folder may allow links, and their removal.
      this.#areSwapped = undefined;
      throw error;
    });
    return this.#areSwapped;
  }

  #request(linkPath: string, targetPath: string, areSwapped: boolean): Promise<void> {
    const [target, link] = areSwapped ? [linkPath, targetPath] : [targetPath, linkPath];
    return sftpAnswer((answer) => this.#sftp.symlink(target, link, answer as never));
  }

  #remove(path: string): Promise<void> {
    return sftpAnswer((answer) => this.#sftp.unlink(path, answer as never));
  }

  async #describeByServer(path: string): Promise<FileAttributes> {
    return attributesOf(
      await sftpAnswer<Partial<FileAttributes>>((answer) => this.#sftp.lstat(path, answer)),
    );
  }

  /** Links two new names of a folder: which one of them appears tells how the server reads such a request. */
  async #tryOut(folder: string): Promise<boolean> {
    // Some servers forbid hidden names.
    const names = [temporaryName(), temporaryName()].map((name) => name.slice(1));
    const [target, link] = names.map((name) => posix.join(folder, name)) as [string, string];
    const isThere = async (path: string) => {
      const looking = this.#describeByServer(path).catch(() => undefined);
      const [attrs, target] = await Promise.all([looking, this.find(path)]);
      return (attrs ?? target) !== undefined;
    };
    await this.#request(link, target, false);
    const [isSwapped, isRight] = await Promise.all([target, link].map(isThere));
    await this.#remove(isSwapped ? target : link).catch(() => {});
    // If neither is there, this rejects with the reason.
    if (!isSwapped && !isRight) await this.#describeByServer(link);
    await this.#tryFollowing(link, isSwapped!).catch((error) => {
      if (error.status === CONNECTION_LOST) throw error;
    });
    return isSwapped!;
  }

  /** Looks at a new link that leads to something. */
  async #tryFollowing(link: string, areSwapped: boolean): Promise<void> {
    await this.#request(link, ".", areSwapped);
    const looking = Promise.all([this.#describeByServer(link), this.read(link)]);
    const [attrs, text] = await looking.finally(() => this.#remove(link));
    this.#areFollowed = !isLink(attrs);
    this.#areTextsChanged = text !== ".";
  }

  /** Some servers take the relative target of a new link from the folder in which they started, not from the link's. */
  async #leadsTo(linkPath: string, targetPath: string): Promise<boolean> {
    const folder = posix.dirname(linkPath);
    const place = posix.resolve(folder, await this.read(linkPath));
    const folders = [folder, await this.resolve(folder)];
    return folders.some((path) => posix.resolve(path, targetPath) === place);
  }
}

const isLink = ({ mode }: FileAttributes) => (mode & KIND_BITS) === LINK;
