import { posix } from "node:path";
import type { SFTPWrapper } from "ssh2";
import { hasStatus } from "#shared/failure.ts";
import type { FileAttributes } from "#shared/files/file-entry.ts";
import { temporaryName } from "#shared/temporary-name.ts";
import {
  attributesOf,
  CONNECTION_LOST,
  PERMISSION_DENIED,
  type SftpEntry,
  SftpError,
  sftpAnswer,
  UNSUPPORTED,
} from "./sftp-answer.ts";
import { isLinkOrderKnown } from "./ssh2-extension.ts";

const KIND_BITS = 0o170000;
const LINK = 0o120000;
/** In one path. Systems give up at this number, too. */
const MAX_LINKS = 40;
/** Systems have no longer paths. One without an end would keep us busy for ever. */
const MAX_PATH_LETTERS = 4096;

interface Renaming {
  rename: () => Promise<void>;
  /** It replaces what has the new path. */
  isReplacing: boolean;
}

/**
 * The links of a host. Some servers read the two paths of a new link the other way round, or make it absolute. Some
 * follow a link even when they are asked about the link itself or told to rename it, so that what it leads to would be
 * moved or emptied. No server says so: it shows when a link is made or looked at.
 */
export class SftpLinks {
  #sftp: SFTPWrapper;
  #listDir: (path: string) => Promise<SftpEntry[]>;
  /** Whether the paths of a new link must be exchanged for this server; undefined until the first new link. */
  #areSwapped: Promise<boolean> | undefined;
  /** Whether the server follows links always; undefined until one has shown it. */
  #areFollowed: boolean | undefined;
  /** What was described as a link before that was known. A server that follows links does so if they lead nowhere. */
  #unprovenLinks = new Set<string>();
  /** Whether a new link's text is not told, or not even kept, as it was given. */
  #areTextsChanged = false;
  /** Those under way, by their folders. */
  #listings = new Map<string, Promise<SftpEntry[]>>();
  /** Why the server has made no link at all when links were last tried out. */
  #refusal: unknown;
  /** Where links may stand that were only made to try them out. */
  #trials = new Set<string>();

  constructor(sftp: SFTPWrapper, listDir: (path: string) => Promise<SftpEntry[]>) {
    this.#sftp = sftp;
    this.#listDir = listDir;
  }

  /** Whether the server has shown that it follows links even where it should not. */
  get areFollowed(): boolean {
    return this.#areFollowed === true;
  }

  /**
   * What an earlier connection has shown holds for its links, too, which this one may rename before it looks at any. It
   * may have been lost while it tried links out.
   */
  learnFrom(earlier: SftpLinks): void {
    this.#areFollowed ??= earlier.#areFollowed;
    this.#trials = earlier.#trials;
    for (const path of this.#trials) {
      void this.#remove(path).then(
        () => this.#trials.delete(path),
        () => {},
      );
    }
  }

  /** `finalPath` is where the link will stand, if it is made elsewhere. */
  async make(linkPath: string, targetPath: string, finalPath = linkPath): Promise<void> {
    const areSwapped = await this.#learnOrder(posix.dirname(linkPath)).catch((error) => {
      // The order is known of the server of logins, which can leave files to one that reads it the other way round.
      if (error === this.#refusal || !isLinkOrderKnown(this.#sftp)) throw error;
      return false;
    });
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
    if (posix.isAbsolute(target) && listedSize === undefined) return target;
    const size = listedSize || (this.#areFollowed ? await this.#listedSize(path) : 0);
    // The relative text can be just as long, but most servers tell what a link really says.
    if (Buffer.byteLength(target) === size) return target;
    const relative = posix.relative(posix.dirname(path), posix.join("/", target)) || ".";
    return Buffer.byteLength(relative) === size ? relative : target;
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
    if (isLink(attrs)) this.#unprovenLinks.add(path);
    if (target === undefined || isLink(attrs)) return attrs;
    this.#areFollowed = true;
    return { ...attrs, mode: LINK | 0o777, size: 0 };
  }

  /**
   * Renames a link itself. Where the server would rename or replace what it leads to, the old link is removed and a
   * new one made. That is known only of links that have been made or described before.
   */
  async rename(oldPath: string, newPath: string, { rename, isReplacing }: Renaming): Promise<void> {
    const isUnproven = isReplacing && this.#unprovenLinks.delete(newPath) && this.#areFollowed === undefined;
    if (!this.#areFollowed && !isUnproven) return rename();
    const [moved, replaced] = await Promise.all([
      this.#findFollowed(oldPath),
      isReplacing ? this.#findFollowed(newPath, { orMayBe: true }) : undefined,
    ]);
    if (replaced !== undefined && isUnproven) {
      // Without the link, a line that drops now would leave neither. Most servers replace it in one step.
      await this.#learnOrder(posix.dirname(newPath)).catch(() => {});
      if (this.#areFollowed === false) return rename();
    }
    if (replaced !== undefined) await this.#remove(newPath);
    try {
      if (moved === undefined) return await rename();
      await this.make(newPath, moved);
      await this.#remove(oldPath).catch(async (error) => {
        await this.#remove(newPath).catch(() => {});
        throw error;
      });
    } catch (error) {
      if (replaced !== undefined) await this.make(newPath, replaced).catch(() => {});
      throw error;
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
    const [target, link] = await this.#findFreePaths(folder);
    const isThere = async (path: string) => {
      const looking = this.#describeByServer(path).catch(() => undefined);
      const [attrs, target] = await Promise.all([looking, this.find(path)]);
      return (attrs ?? target) !== undefined;
    };
    for (const path of [target, link]) this.#trials.add(path);
    await this.#request(link, target, false).catch((error) => {
      this.#refusal = error;
      throw error;
    });
    const [isSwapped, isRight] = await Promise.all([target, link].map(isThere));
    await this.#remove(isSwapped ? target : link).catch(() => {});
    // If neither is there, this rejects with the reason.
    if (!isSwapped && !isRight) await this.#describeByServer(link);
    await this.#tryFollowing(link, isSwapped!).catch((error) => {
      if (error.status === CONNECTION_LOST) throw error;
    });
    for (const path of [target, link]) this.#trials.delete(path);
    return isSwapped!;
  }

  /** Two free paths at which a link can be removed again. Some servers forbid that for hidden names. */
  async #findFreePaths(folder: string): Promise<[string, string]> {
    const hidden = [temporaryName(), temporaryName()] as const;
    for (const [target, link] of [hidden, hidden.map((name) => name.slice(1))]) {
      const paths: [string, string] = [posix.join(folder, target!), posix.join(folder, link!)];
      const isForbidden = await this.#remove(paths[0]).then(
        () => false,
        (error) => hasStatus(error, PERMISSION_DENIED, UNSUPPORTED),
      );
      if (!isForbidden) return paths;
    }
    throw new SftpError(PERMISSION_DENIED);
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

  /**
   * The text of a link in whose place the server would rename what it leads to. With `orMayBe`, also that of one which
   * leads nowhere yet, or in a circle: the next file of a copy may be what it leads to.
   */
  async #findFollowed(path: string, { orMayBe = false } = {}): Promise<string | undefined> {
    const [leadsNowhere, attrs, target] = await Promise.all([
      orMayBe &&
        sftpAnswer<unknown>((answer) => this.#sftp.stat(path, answer as never)).then(
          () => false,
          () => true,
        ),
      this.#describeByServer(path).catch(() => undefined),
      this.find(path),
    ]);
    if (target === undefined) return undefined;
    const isFollowed = attrs && !isLink(attrs);
    return isFollowed || leadsNowhere ? this.read(path, 0) : undefined;
  }

  /** A server that follows links tells the size of one only in a listing. Links of one folder share it. */
  async #listedSize(path: string): Promise<number> {
    const folder = posix.dirname(path);
    const listing =
      this.#listings.get(folder) ??
      this.#listDir(folder)
        .catch(() => [])
        .finally(() => this.#listings.delete(folder));
    this.#listings.set(folder, listing);
    const name = posix.basename(path);
    return (await listing).find(({ filename }) => filename === name)?.attrs.size ?? 0;
  }
}

const isLink = ({ mode }: FileAttributes) => (mode & KIND_BITS) === LINK;
