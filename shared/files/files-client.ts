import type { Connection } from "../connecting/connection.ts";
import { onAbortSignal } from "../connecting/on-abort-signal.ts";
import type { ServiceProvider } from "../connecting/service-provider.ts";
import type { Dispose } from "../dispose.ts";
import type { Link, Remote } from "../link/link.ts";
import { SftpUserError } from "./errors.ts";
import type { TransferEntry } from "./file-entry.ts";
import { FileSession, openChannel } from "./file-session.ts";
import {
  type ChangedOpenedFile,
  FILES_MODULE,
  type FilesModule,
  type Folder,
  OPENED_FILE_CHANGED_EVENT,
  type OpenedFile,
  TRANSFER_EVENT,
  TRANSFER_QUESTIONS_MODULE,
  type TransferDescription,
  type TransferMessage,
  type TransferQuestionsModule,
} from "./files-module.ts";
import type { RequestTransfer } from "./transfer.ts";
import { TransferHandle } from "./transfer-handle.ts";

/** Works with the files of this machine and of hosts through the service host at the other end of a link. */
export class FilesClient {
  /** Settles when the service host has died. All sessions of this client are gone then. */
  readonly closed: Promise<void>;
  #link: Link;
  #module: Remote<FilesModule>;
  #transfers = new Map<string, TransferHandle>();
  /** A copy can have questions until its end. */
  #askers = new Map<string, RequestTransfer>();

  constructor(link: Link) {
    this.closed = link.closed;
    this.#link = link;
    this.#module = link.use<FilesModule>(FILES_MODULE);
    link.provide(TRANSFER_QUESTIONS_MODULE, {
      requestTransfer: (id, question) => this.#askers.get(id)!(question),
    } satisfies TransferQuestionsModule);
    link.on<TransferMessage>(TRANSFER_EVENT, ({ id, event }) => {
      const transfer = this.#transfers.get(id);
      if (event.type === "end" || event.type === "close") {
        this.#transfers.delete(id);
        this.#askers.delete(id);
      }
      transfer?.receive(event);
    });
    void link.closed.then(() => {
      for (const transfer of this.#transfers.values()) transfer.lose();
    });
  }

  /** A session on this machine, in the home folder. */
  async connectLocal(): Promise<FileSession> {
    return new FileSession(this.#module, await this.#module.connectLocal(), this.closed);
  }

  /** `provider` must run the connection in this client's service host. */
  async connect(connection: Connection, provider: Pick<ServiceProvider, "fs">): Promise<FileSession> {
    const { channel, finished } = await openChannel(connection, provider);
    const description = await this.#module.connectRemote(channel.id).catch((error) => {
      channel.end();
      throw error;
    });
    return new FileSession(this.#module, description, finished);
  }

  /**
   * Asks about every name that exists at the destination. Null when the user has skipped all items. Aborting rejects
   * with `SftpUserError`.
   */
  copy(
    from: Folder,
    items: TransferEntry[],
    to: Folder,
    ask: RequestTransfer,
    signal?: AbortSignal,
  ): Promise<TransferHandle | null> {
    return this.#createAsking(ask, (id) => this.#module.createTransfer(id, from, items, to), signal);
  }

  /** Gives one copy for each folder of this machine in which the paths lie. */
  async *copyPaths(
    paths: string[],
    to: Folder,
    ask: RequestTransfer,
    signal?: AbortSignal,
  ): AsyncGenerator<TransferHandle> {
    for (const neighbours of Map.groupBy(paths, (path) => path.replace(/[^/\\]*$/, "")).values()) {
      const transfer = await this.#createAsking(
        ask,
        (id) => this.#module.createTransferFromPaths(id, neighbours, to),
        signal,
      );
      if (transfer) yield transfer;
    }
  }

  /** Copies a file into a new temporary folder, the copy's destination, and reports its changes from then on. */
  async download(from: Folder, name: string, hostName: string): Promise<TransferHandle> {
    return this.#add(await this.#module.createDownload(crypto.randomUUID(), from, name, hostName));
  }

  /**
   * Writes an opened file back. Asks first if the host's file has been changed by somebody else. If the user saves
   * again meanwhile, a change is reported after the copy's end.
   */
  async upload(file: OpenedFile, to: Folder, ask: RequestTransfer): Promise<TransferHandle> {
    return (await this.#createAsking(ask, (id) => this.#module.createUpload(id, file, to)))!;
  }

  onOpenedFileChanged(listener: (change: ChangedOpenedFile) => void): Dispose {
    return this.#link.on(OPENED_FILE_CHANGED_EVENT, listener);
  }

  /** Takes over a file that was opened through a service host which has died. */
  watchOpenedFile(file: OpenedFile): Promise<void> {
    return this.#module.watchOpenedFile(file);
  }

  /** Removes the temporary copy, also with unsent changes. */
  discardOpenedFile(file: OpenedFile): Promise<void> {
    return this.#module.discardOpenedFile(file);
  }

  async #createAsking(
    ask: RequestTransfer,
    create: (id: string) => Promise<TransferDescription | null>,
    signal?: AbortSignal,
  ) {
    const id = crypto.randomUUID();
    this.#askers.set(id, ask);
    const forgetAbort = signal && onAbortSignal(signal, () => this.#module.closeTransfer(id).catch(() => {}));
    try {
      const description = await create(id);
      if (!description) this.#askers.delete(id);
      const transfer = description && this.#add(description);
      if (!signal?.aborted) return transfer;
      // The answer was on its way already.
      await transfer?.close();
      throw new SftpUserError();
    } catch (error) {
      this.#askers.delete(id);
      throw error;
    } finally {
      forgetAbort?.();
    }
  }

  #add(description: TransferDescription): TransferHandle {
    const transfer = new TransferHandle(this.#module, description);
    this.#transfers.set(description.id, transfer);
    return transfer;
  }
}
