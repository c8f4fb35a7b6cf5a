import type { Sftp } from "#native/libvellmar/sftp.ts";
import { SftpReadLinkError, SftpSessionError, SftpUserError } from "#shared/files/errors.ts";
import { type FileEntry, makeTransferEntry, type TransferEntry } from "#shared/files/file-entry.ts";
import type { TransferNode } from "#shared/files/transfer.ts";
import type { FileSystemClient } from "../file-systems/file-system-client.ts";
import { SftpFileSystemAdapter } from "../file-systems/sftp-file-system-adapter.ts";
import { SessionPath } from "./session-path.ts";
import { type DirectoryData, type Entered, walkTrees } from "./walk-tree.ts";

const REMOVALS_AT_ONCE = 16;

/** A file system with a current folder. Paths are relative to that folder, and names are entries of it. */
export class SftpSession {
  path: SessionPath;
  readonly client: FileSystemClient;
  readonly sessionId: string;

  constructor(client: FileSystemClient, path: SessionPath, sessionId: string) {
    this.client = client;
    this.path = path;
    this.sessionId = sessionId;
  }

  /** A session on a host, in the folder in which its server starts. */
  static async connectRemote(channel: Sftp): Promise<SftpSession> {
    const home = await channel.home().catch(failAt("."));
    return new SftpSession(
      new SftpFileSystemAdapter(channel),
      new SessionPath(home || "/"),
      crypto.randomUUID(),
    );
  }

  get currentPath(): string {
    return this.path.path;
  }

  get isAtRoot(): boolean {
    return this.path.isRoot();
  }

  fullPath(path: string): string {
    return this.path.join(path);
  }

  /** A session on the same file system that stays in its folder wherever this one is led. */
  clone(path = "."): SftpSession {
    return new SftpSession(this.client, this.path.at(path), this.sessionId);
  }

  /** Lists a folder, which becomes the current one only if that works. */
  async changeDirectory(path: string, signal?: AbortSignal): Promise<FileEntry[]> {
    const target = this.path.at(path);
    const entries = await this.client.readdir(target.path, signal).catch(failToList(target.path));
    this.path = target;
    return entries;
  }

  async getLogicalDiskList(): Promise<FileEntry[]> {
    return [];
  }

  readDirTransfer(path = ".", signal?: AbortSignal): Promise<TransferEntry[]> {
    const fullPath = this.fullPath(path);
    return this.client.readdirTransfer(fullPath, signal).catch(failToList(fullPath));
  }

  readLink(path: string, listedSize?: number): Promise<string> {
    return this.#at(path, (fullPath) => this.client.readlink(fullPath, listedSize));
  }

  /** The entry as it is now; undefined when there is none. */
  async findEntry(name: string, options?: { followsLinks: boolean }): Promise<TransferEntry | undefined> {
    const attrs = await this.#named(name, (path) => this.client.getAttrs(path, options));
    return attrs && makeTransferEntry(attrs, name);
  }

  async getEntry(name: string, options?: { followsLinks: boolean }): Promise<TransferEntry> {
    const entry = await this.findEntry(name, options);
    return entry ?? failAt(this.fullPath(name))(new Error("No such file"));
  }

  /**
   * With a destination, names are also refused that would not stay single entries there, and what cannot be read does not
   * keep the rest from being copied.
   */
  getDirectoryData(
    entries: TransferEntry[],
    { destination, signal }: { destination?: SftpSession; signal?: AbortSignal } = {},
  ): Promise<DirectoryData[]> {
    return walkTrees(entries, {
      signal,
      enter: (path) => this.#enter(path, signal),
      readLink: (path, listedSize) => this.readLink(path, listedSize),
      isPlainName: (name) => this.path.isPlainName(name) && (destination ?? this).path.isPlainName(name),
      toleratesUnread: destination !== undefined,
    });
  }

  async rename(name: string, newName: string): Promise<void> {
    if (newName === name) return;
    // A link must have been looked at, or some servers would move what it leads to.
    const [isTaken] = await Promise.all([this.#isTaken(newName, name), this.getEntry(name)]);
    if (isTaken) failAt(this.fullPath(newName))(new Error("Name is already used"));
    await this.#named(name, (path) => this.client.rename(path, this.fullPath(newName)));
  }

  newFolder(name: string): Promise<void> {
    return this.#named(name, (path) => this.client.mkdir(path));
  }

  editPermissions(name: string, mode: number): Promise<void> {
    return this.#named(name, (path) => this.client.chmod(path, mode & 0o7777));
  }

  /**
   * Removes whatever has that name now, a folder with all in it. An earlier listing is not trusted: a folder that
   * has become a link since would be emptied at its target.
   */
  async delete(
    name: string,
    { mayBeMissing = false, signal }: { mayBeMissing?: boolean; signal?: AbortSignal } = {},
  ): Promise<void> {
    const entry = await (mayBeMissing ? this.findEntry(name) : this.getEntry(name));
    if (!entry?.isDirectory) return entry && this.deleteFile(name);
    const [{ dirs, files, links }] = (await this.getDirectoryData([entry], { signal })) as [DirectoryData];
    const refused = files.find(({ refusal }) => refusal);
    if (refused)
      failAt(`${this.fullPath(name)}${refused.path.slice(name.length)}`)(new Error(refused.refusal));
    const byDepth = Map.groupBy(dirs, ({ path }) => path.split("/").length);
    const folders = [...byDepth].toSorted(([one], [other]) => other - one).map(([, nodes]) => nodes);
    for (const nodes of [files, links, ...folders]) await this.#deleteAll(nodes, signal);
  }

  /**
   * Does the same to several entries. Files do not wait for each other, which would take minutes on a slow line. Rejects if
   * one of `files` has become a folder, since nobody has agreed to lose what is in it.
   */
  async deleteEntries(
    names: string[],
    { files, signal }: { files: string[]; signal: AbortSignal },
  ): Promise<void> {
    const folders: string[] = [];
    await inGroups(names, signal, async (name) => {
      const { isDirectory } = await this.getEntry(name);
      if (!isDirectory) return this.deleteFile(name);
      const isNewFolder =
        files.includes(name) && !(await this.#named(name, (path) => this.client.findLink(path)));
      if (isNewFolder) failAt(this.fullPath(name))(new Error("This has become a folder"));
      folders.push(name);
    });
    for (const name of folders) await this.delete(name, { signal });
  }

  deleteFile(path: string): Promise<void> {
    return this.#at(path, (fullPath) => this.client.unlink(fullPath));
  }

  close(): void {
    this.client.end();
  }

  /** Some servers list a link as the folder to which it leads. That must neither be emptied nor copied in its place. */
  async #enter(path: string, signal: AbortSignal | undefined): Promise<Entered> {
    const listing = this.readDirTransfer(path, signal);
    // Behind a link, nobody waits for it.
    listing.catch(() => {});
    const targetPath = await this.#at(path, (fullPath) => this.client.findLink(fullPath));
    return targetPath === undefined ? { entries: await listing } : { targetPath };
  }

  /** None of the nodes may stand in another one. */
  #deleteAll(nodes: TransferNode[], signal: AbortSignal | undefined): Promise<void> {
    return inGroups(nodes, signal, ({ path, origin }) =>
      origin.isDirectory ? this.#at(path, (fullPath) => this.client.rmdir(fullPath)) : this.deleteFile(path),
    );
  }

  async #isTaken(newName: string, oldName: string): Promise<boolean> {
    if (!(await this.findEntry(newName))) return false;
    if (newName.toLowerCase() !== oldName.toLowerCase()) return true;
    // A disk that ignores case finds the entry itself under its new spelling.
    return (await this.readDirTransfer()).some(({ filename }) => filename === newName);
  }

  async #named<Value>(name: string, work: (fullPath: string) => Promise<Value>): Promise<Value> {
    if (this.path.isPlainName(name)) return this.#at(name, work);
    return failAt(this.currentPath)(new Error(`The name ${JSON.stringify(name)} is not allowed`));
  }

  #at<Value>(path: string, work: (fullPath: string) => Promise<Value>): Promise<Value> {
    const fullPath = this.fullPath(path);
    return work(fullPath).catch(failAt(fullPath));
  }
}

/** After a failure nothing further is begun, and nothing is still under way. */
async function inGroups<Item>(
  items: Item[],
  signal: AbortSignal | undefined,
  remove: (item: Item) => Promise<void>,
): Promise<void> {
  for (let start = 0; start < items.length; start += REMOVALS_AT_ONCE) {
    signal?.throwIfAborted();
    const removals = items.slice(start, start + REMOVALS_AT_ONCE).map(remove);
    await Promise.allSettled(removals);
    await Promise.all(removals);
  }
}

/** A server's failures name no path; those of the local disk do. */
export function failAt(path: string, Kind = SftpSessionError): (cause: Error) => never {
  return (cause) => {
    if (cause instanceof SftpUserError) throw cause;
    throw new Kind("path" in cause ? cause.message : `${cause.message}: "${path}"`, { cause });
  };
}

function failToList(path: string): (cause: NodeJS.ErrnoException) => never {
  return (cause) => {
    const isNoFolder = cause.message === "No such file" || cause.code === "ENOTDIR";
    return failAt(path, isNoFolder ? SftpReadLinkError : SftpSessionError)(cause);
  };
}
