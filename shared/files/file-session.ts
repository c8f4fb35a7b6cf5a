import type { Connection } from "../connecting/connection.ts";
import { onAbortSignal } from "../connecting/on-abort-signal.ts";
import type { FileSystem, ServiceProvider } from "../connecting/service-provider.ts";
import { ConnectionAborted } from "../errors.ts";
import type { Remote } from "../link/link.ts";
import type { FileEntry, TransferEntry } from "./file-entry.ts";
import type { FilesModule, Folder, SessionDescription } from "./files-module.ts";

interface OpenChannel {
  channel: FileSystem;
  finished: Promise<void>;
}

/** Rejects with `ConnectionAborted` when there is no channel; the connection's delegate has been told why. */
export function openChannel(
  connection: Connection,
  provider: Pick<ServiceProvider, "fs">,
): Promise<OpenChannel> {
  const opened = Promise.withResolvers<OpenChannel>();
  const finished = Promise.withResolvers<void>();
  const giveUp = () => opened.reject(new ConnectionAborted());
  const forgetAbort = onAbortSignal(connection.signal, giveUp);
  provider
    .fs(connection.clone({ protocol: "ssh" }), {
      onReady: (channel) => opened.resolve({ channel, finished: finished.promise }),
      onFinished: finished.resolve,
    })
    .then(giveUp, opened.reject);
  return opened.promise.finally(forgetAbort);
}

/** A window's handle on a session of its service host. Names are those of entries of the current folder. */
export class FileSession {
  readonly sessionId: string;
  currentPath: string;
  isAtRoot = false;
  /** Settles when the session's channel, or the service host, has ended. A reconnect renews it. */
  finished: Promise<void>;
  #module: Remote<FilesModule>;
  #handle: string;

  constructor(
    module: Remote<FilesModule>,
    { handle, sessionId, path }: SessionDescription,
    finished: Promise<void>,
  ) {
    this.#module = module;
    this.#handle = handle;
    this.sessionId = sessionId;
    this.currentPath = path;
    this.finished = finished;
  }

  /** The current folder, for a copy that goes on there wherever the session is led meanwhile. */
  get folder(): Folder {
    return { handle: this.#handle, path: this.currentPath };
  }

  /** Lists a folder and makes it the current one; "." lists the current one again. */
  async changeDirectory(path: string): Promise<FileEntry[]> {
    const listing = await this.#module.changeDirectory(this.#handle, path);
    this.currentPath = listing.path;
    this.isAtRoot = listing.isAtRoot;
    return listing.entries;
  }

  getLogicalDiskList(): Promise<FileEntry[]> {
    return this.#module.getLogicalDiskList(this.#handle);
  }

  /** Describes what a link leads to, under the link's name. */
  followLink(name: string): Promise<TransferEntry> {
    return this.#module.followLink(this.#handle, name);
  }

  rename(name: string, newName: string): Promise<void> {
    return this.#module.rename(this.#handle, name, newName);
  }

  newFolder(name: string): Promise<void> {
    return this.#module.newFolder(this.#handle, name);
  }

  editPermissions(name: string, mode: number): Promise<void> {
    return this.#module.editPermissions(this.#handle, name, mode);
  }

  /** With `files`, those of the names are named that must not have become folders. */
  delete(names: string[], files: string[] = []): Promise<void> {
    return this.#module.delete(this.#handle, names, files);
  }

  /** Ends what this session is listing or deleting, which then rejects with `SftpUserError`. */
  stopWork(): void {
    this.#module.stopWork(this.#handle).catch(() => {});
  }

  /** Goes on over a new connection, in the same folder. A retry of a failed copy then uses it too. */
  async reconnect(connection: Connection, provider: Pick<ServiceProvider, "fs">): Promise<void> {
    const { channel, finished } = await openChannel(connection, provider);
    await this.#module.reconnect(this.#handle, channel.id).catch((error) => {
      channel.end();
      throw error;
    });
    this.finished = finished;
  }

  /** Running copies finish first. */
  close(): void {
    // A service host that has died has closed everything.
    this.#module.closeSession(this.#handle).catch(() => {});
  }
}
