import type { Dispose } from "../dispose.ts";
import { Subject } from "../event-stream.ts";
import type { Remote } from "../link/link.ts";
import type { FilesModule, TransferDescription } from "./files-module.ts";
import { describeTransferFailure, type TransferEvent, type TransferNode } from "./transfer.ts";

const LOST_HOST = new Error("The process that ran this copy has ended");

/** A window's handle on a copy that runs in its service host. Nothing happens before `start`. */
export class TransferHandle {
  readonly description: TransferDescription;
  #module: Remote<FilesModule>;
  #events = new Subject<TransferEvent>();
  #item: TransferNode;

  constructor(module: Remote<FilesModule>, description: TransferDescription) {
    this.#module = module;
    this.description = description;
    this.#item = description.item;
  }

  subscribe(listener: (event: TransferEvent) => void): Dispose {
    return this.#events.subscribe(listener);
  }

  /** Starts the copy. After an error, it goes on with what remains. */
  start(): void {
    this.#module.startTransfer(this.description.id).catch(() => this.lose());
  }

  /** Gives up the nodes with these source paths, and all below them. */
  skipItems(paths: string[]): void {
    // With the service host gone, the start that follows reports the failure.
    this.#module.skipItems(this.description.id, paths).catch(() => {});
  }

  /** Gives up what has failed, and whatever will fail, but for a lost connection. */
  skipAllFilesWithError(): void {
    this.#module.skipAllFilesWithError(this.description.id).catch(() => {});
  }

  /** Ends the copy for good. Settles once nothing is written any more. */
  async close(): Promise<void> {
    await this.#module
      .closeTransfer(this.description.id)
      .catch(() => this.receive({ type: "close", cutShort: [] }));
  }

  /** Called by the client that made this handle. */
  receive(event: TransferEvent): void {
    if (event.type === "progress") this.#item = event.item;
    this.#events.emit(event);
  }

  /** Reports that the service host has died, as a failure of the item that was being copied. */
  lose(): void {
    const path = `${this.description.destination.path.replace(/\/$/, "")}/${this.#item.path}`;
    const error = describeTransferFailure(LOST_HOST, path);
    this.receive({
      type: "error",
      deferredFiles: [{ source: this.#item, destination: "", error }],
    });
  }
}
