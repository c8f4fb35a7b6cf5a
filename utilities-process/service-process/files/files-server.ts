import { basename, dirname } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { Sftp } from "#native/libvellmar/sftp.ts";
import { SftpSessionError, SftpUserError } from "#shared/files/errors.ts";
import {
  FILES_MODULE,
  type FilesModule,
  type Folder,
  OPENED_FILE_CHANGED_EVENT,
  type SessionDescription,
  TRANSFER_EVENT,
  TRANSFER_QUESTIONS_MODULE,
  type TransferDescription,
  type TransferMessage,
  type TransferQuestionsModule,
} from "#shared/files/files-module.ts";
import type { RequestTransfer } from "#shared/files/transfer.ts";
import type { Link } from "#shared/link/link.ts";
import { CallbackRegistry } from "#shared/service-protocol/callback-registry.ts";
import type { SftpFileSystemAdapter } from "./file-systems/sftp-file-system-adapter.ts";
import { OpenedFiles } from "./opened-files/opened-files.ts";
import { LocalSftpSession } from "./sessions/local-sftp-session.ts";
import { SftpConnectionRegistry } from "./sessions/sftp-connection-registry.ts";
import { SftpSession } from "./sessions/sftp-session.ts";
import { createTransferStream } from "./transfers/create-transfer-stream.ts";
import type { TransferStream } from "./transfers/transfer-stream.ts";

/** What a copy has not removed by then stays. */
const END_LIMIT_MS = 10_000;

/** Holds the file sessions, copies and opened files of one window, which knows them by their ids. */
export class FilesServer {
  #link: Link;
  /** Open channels that no session has taken yet. */
  #channels = new CallbackRegistry<Sftp>();
  #sessions = new CallbackRegistry<SftpSession>();
  #transfers = new CallbackRegistry<TransferStream>();
  #registry = new SftpConnectionRegistry();
  #openedFiles: OpenedFiles;
  /** Ends the work that the user no longer waits for, by session or by copy. */
  #work = new Map<string, AbortController>();
  #isClosed = false;
  #uploads = new WeakSet<TransferStream>();
  #onUploading: () => void;

  /** `onUploading` is called again and again while an edited file is on its way to its host, or any is written in place. */
  constructor(link: Link, onUploading: () => void) {
    this.#link = link;
    this.#onUploading = onUploading;
    this.#openedFiles = new OpenedFiles((change) => link.emit(OPENED_FILE_CHANGED_EVENT, change));
    link.provide(FILES_MODULE, this.#module);
  }

  addChannel(channel: Sftp): void {
    this.#channels.set(channel.id, channel);
    void channel.closed.then(() => this.#channels.delete(channel.id));
  }

  /** Settles when no copy writes any more, or can be waited for. The connections are their owner's to end. */
  async close(): Promise<void> {
    this.#isClosed = true;
    const endings = this.#transfers.takeAll().map(async (stream) => {
      if (this.#uploads.has(stream)) await stream.untilStopped();
      await stream.close();
      await Promise.race([stream.settled, delay(END_LIMIT_MS, undefined, { ref: false })]);
    });
    await Promise.all(endings);
    this.#openedFiles.close();
  }

  #module: FilesModule = {
    connectLocal: async () => this.#addSession(await LocalSftpSession.connect()),
    connectRemote: async (channelId) => {
      const session = await SftpSession.connectRemote(this.#takeChannel(channelId));
      this.#registry.addConnection(session);
      return this.#addSession(session);
    },
    reconnect: (handle, channelId) =>
      (this.#session(handle).client as SftpFileSystemAdapter).replaceChannel(this.#takeChannel(channelId)),
    closeSession: (handle) => {
      const session = this.#sessions.take(handle);
      if (session) this.#registry.closeConnection(session);
    },

    changeDirectory: async (handle, path) => {
      const session = this.#session(handle);
      const entries = await this.#stoppable(handle, (signal) => session.changeDirectory(path, signal));
      return { entries, path: session.currentPath, isAtRoot: session.isAtRoot };
    },
    getLogicalDiskList: (handle) => this.#session(handle).getLogicalDiskList(),
    followLink: (handle, name) =>
      this.#inFolder(handle, (folder) => folder.getEntry(name, { followsLinks: true })),
    rename: (handle, name, newName) => this.#inFolder(handle, (folder) => folder.rename(name, newName)),
    newFolder: (handle, name) => this.#inFolder(handle, (folder) => folder.newFolder(name)),
    editPermissions: (handle, name, mode) =>
      this.#inFolder(handle, (folder) => folder.editPermissions(name, mode)),
    delete: (handle, names, files) =>
      this.#inFolder(handle, (folder, signal) => folder.deleteEntries(names, { files, signal })),
    stopWork: (handle) => this.#work.get(handle)?.abort(new SftpUserError()),

    createTransfer: (id, from, items, to) => {
      const [source, destination] = [this.#folder(from), this.#folder(to)];
      return this.#addTransfer(id, [source, destination], (signal) =>
        createTransferStream(source, items, destination, this.#asker(id), signal),
      );
    },
    createTransferFromPaths: (id, paths, to) => {
      const destination = this.#folder(to);
      return this.#addTransfer(id, [destination], async (signal) => {
        const source = (await LocalSftpSession.connect()).clone(dirname(paths[0]!));
        const items = await Promise.all(paths.map((path) => source.getEntry(basename(path))));
        return createTransferStream(source, items, destination, this.#asker(id), signal);
      });
    },
    createDownload: async (id, from, name, hostName) => {
      const source = this.#folder(from);
      return (await this.#addTransfer(id, [source], () =>
        this.#openedFiles.createDownload(source, name, hostName),
      ))!;
    },
    createUpload: async (id, file, to) => {
      const destination = this.#folder(to);
      return (await this.#addTransfer(id, [destination], async () => {
        const stream = await this.#openedFiles.createUpload(file, destination, this.#asker(id));
        this.#uploads.add(stream);
        stream.onMoved(this.#onUploading);
        return stream;
      }))!;
    },
    startTransfer: (id) => this.#transfers.get(id)?.start(),
    skipItems: (id, paths) => this.#transfers.get(id)?.skipItems(paths),
    skipAllFilesWithError: (id) => this.#transfers.get(id)?.skipAllFilesWithError(),
    closeTransfer: async (id) => {
      this.#work.get(id)?.abort(new SftpUserError());
      await this.#transfers.get(id)?.close();
    },

    watchOpenedFile: (file) => void this.#openedFiles.watch(file),
    discardOpenedFile: (file) => this.#openedFiles.discard(file),
  };

  /** Rejects as soon as the user gives up, also when a server is silent. */
  async #stoppable<Value>(id: string, work: (signal: AbortSignal) => Promise<Value>): Promise<Value> {
    const controller = new AbortController();
    const { signal } = controller;
    const stopped = Promise.withResolvers<never>();
    signal.addEventListener("abort", () => stopped.reject(signal.reason));
    this.#work.set(id, controller);
    try {
      return await Promise.race([work(signal), stopped.promise]);
    } finally {
      if (this.#work.get(id) === controller) this.#work.delete(id);
    }
  }

  #takeChannel(channelId: string): Sftp {
    const channel = this.#channels.take(channelId);
    if (!channel) throw new SftpSessionError("Connection lost");
    return channel;
  }

  #addSession(session: SftpSession): SessionDescription {
    return { handle: this.#sessions.add(session), sessionId: session.sessionId, path: session.currentPath };
  }

  #session(handle: string): SftpSession {
    const session = this.#sessions.get(handle);
    if (!session) throw new SftpSessionError("The session has been closed.");
    return session;
  }

  /** Work of several steps must not follow the session into another folder. The user can stop it. */
  async #inFolder<Value>(
    handle: string,
    work: (folder: SftpSession, signal: AbortSignal) => Promise<Value>,
  ): Promise<Value> {
    const folder = this.#session(handle).clone();
    return this.#stoppable(handle, (signal) => work(folder, signal));
  }

  #folder({ handle, path }: Folder): SftpSession {
    return this.#session(handle).clone(path);
  }

  #asker(id: string): RequestTransfer {
    return (question) =>
      this.#link.use<TransferQuestionsModule>(TRANSFER_QUESTIONS_MODULE).requestTransfer(id, question);
  }

  /** The sessions stay open from the first question to the copy's last event. */
  async #addTransfer(
    id: string,
    sessions: SftpSession[],
    create: (signal: AbortSignal) => Promise<TransferStream | null>,
  ): Promise<TransferDescription | null> {
    const finishTransfer = this.#registry.startTransfer(sessions);
    const stream = await this.#stoppable(id, create).catch((error) => {
      finishTransfer();
      throw error;
    });
    if (!stream) {
      finishTransfer();
      return null;
    }
    stream.subscribe((event) => {
      this.#link.emit(TRANSFER_EVENT, { id, event } satisfies TransferMessage);
      if (event.type === "end" || event.type === "close") this.#transfers.delete(id);
    });
    stream.onOverwriting(this.#onUploading);
    // What a closed copy has left is removed over the same connection, but a silent server may never let that end.
    void stream.settled.then(finishTransfer);
    this.#transfers.set(id, stream);
    if (this.#isClosed) await stream.close();
    const describe = ({ sessionId, currentPath }: SftpSession) => ({ sessionId, path: currentPath });
    const { source, destination, filesCount, progress, item } = stream;
    return {
      id,
      source: describe(source),
      destination: describe(destination),
      filesCount,
      length: progress.length,
      item,
    };
  }
}
