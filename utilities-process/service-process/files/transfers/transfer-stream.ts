import type { Dispose } from "#shared/dispose.ts";
import {
  type DeferredFile,
  describeTransferFailure,
  type TransferBehavior,
  type TransferEvent,
  type TransferNode,
} from "#shared/files/transfer.ts";
import type { SftpSession } from "../sessions/sftp-session.ts";
import type { DirectoryData } from "../sessions/walk-tree.ts";
import { DestinationWriter, type Placed, type WritingOptions } from "./destination-writer.ts";
import { runTogether } from "./run-together.ts";
import { TransferProgress } from "./transfer-progress.ts";

/** One top-level item of a copy. */
export interface TransferItemData {
  data: DirectoryData;
  behavior: TransferBehavior;
  newName?: string;
}

/**
 * One copy between the current folders of two sessions. A run removes what is to be replaced, then makes folders,
 * links and files. It ends the copy, or leaves it waiting with its failures for a further run.
 */
export class TransferStream {
  readonly source: SftpSession;
  readonly destination: SftpSession;
  readonly filesCount: number;
  readonly progress: TransferProgress;
  #filesTransferred = 0;
  /** Of the completed files, by their listed sizes. */
  #transferredLength = 0;
  /** What remains to do, each in the copy's order. A failed node stays until it is skipped. */
  #toTransfer = {
    removals: new Set<Placed>(),
    dirs: new Set<Placed>(),
    links: new Set<Placed>(),
    files: new Set<Placed>(),
  };
  /** Of the current run. */
  #failures = new Map<Placed, unknown>();
  #firstItem: TransferNode;
  #isSkipAllFilesWithError = false;
  #writer: DestinationWriter;
  #closed = new AbortController();
  #running: Promise<void> | undefined;
  #listeners = new Set<(event: TransferEvent) => void>();

  constructor(
    source: SftpSession,
    destination: SftpSession,
    items: TransferItemData[],
    options: WritingOptions = {},
  ) {
    this.source = source;
    this.destination = destination;
    this.#writer = new DestinationWriter(source, destination, options, this.#closed.signal);
    this.#firstItem = items[0]!.data.top;
    let length = 0;
    for (const { data, behavior, newName } of items) {
      const { path: name, refusal } = data.top;
      const place = (node: TransferNode) => ({
        source: node,
        destination: (newName ?? name) + node.path.slice(name.length),
      });
      if (behavior === "replace" && !refusal) this.#toTransfer.removals.add(place(data.top));
      for (const kind of ["dirs", "links", "files"] as const) {
        for (const node of data[kind]) this.#toTransfer[kind].add(place(node));
      }
      length += data.length;
    }
    this.filesCount = this.#toTransfer.files.size;
    this.progress = new TransferProgress(length, (report) =>
      this.#emit({ type: "progress", ...report, filesTransferred: this.#filesTransferred, item: this.item }),
    );
  }

  /** The earliest node that is not done; with none left in this run, the earliest that failed. */
  get item(): TransferNode {
    const [failed] = this.#failures.keys();
    if (!this.#running) return failed?.source ?? this.#firstItem;
    for (const nodes of Object.values(this.#toTransfer)) {
      for (const node of nodes) if (!this.#failures.has(node)) return node.source;
    }
    return failed?.source ?? this.#firstItem;
  }

  subscribe(listener: (event: TransferEvent) => void): Dispose {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  start(): void {
    if (this.#running || this.#closed.signal.aborted) return;
    this.#running = this.#run().then((deferredFiles) => {
      this.#running = undefined;
      if (this.#closed.signal.aborted) return;
      if (deferredFiles.length > 0) return this.#emit({ type: "error", deferredFiles });
      this.#closed.abort();
      this.#finish({ type: "end" });
    });
  }

  /** Gives up the nodes with these source paths, and all below them. */
  skipItems(paths: string[]): void {
    const skipped = new Set(paths);
    const isSkipped = (path: string): boolean =>
      skipped.has(path) || (path.includes("/") && isSkipped(path.slice(0, path.lastIndexOf("/"))));
    let [files, bytes] = [0, 0];
    for (const nodes of Object.values(this.#toTransfer)) {
      for (const node of nodes) {
        if (!isSkipped(node.source.path)) continue;
        nodes.delete(node);
        if (nodes !== this.#toTransfer.files) continue;
        files++;
        bytes += node.source.origin.attrs.size;
      }
    }
    this.#emit({ type: "skip", files, bytes });
  }

  skipAllFilesWithError(): void {
    this.#isSkipAllFilesWithError = true;
  }

  /** Starts nothing further. Settles once the small files under way are whole and the large one is removed. */
  async close(): Promise<void> {
    const wasClosed = this.#closed.signal.aborted;
    this.#closed.abort();
    await this.#running;
    if (wasClosed) return;
    await this.#writer.removeLeftovers();
    this.#finish({ type: "close" });
  }

  /** Gives the failures that wait for the user. */
  async #run(): Promise<DeferredFile[]> {
    for (;;) {
      await this.#writer.removeLeftovers();
      const deferredFiles = await this.#runOnce();
      if (deferredFiles.length === 0 || !this.#isSkipAllFilesWithError) return deferredFiles;
      this.skipItems(deferredFiles.map(({ source }) => source.path));
    }
  }

  async #runOnce(): Promise<DeferredFile[]> {
    const { removals, dirs, links, files } = this.#toTransfer;
    this.#failures.clear();
    this.progress.setTransferredLength(this.#transferredLength);
    this.progress.transferred(0);

    // Removals destroy, so they run strictly one after the other.
    const filesBySource = new Map([...files].map((file) => [file.source, file]));
    for (const node of removals) {
      // A file that cannot be read must not cost the one that it was to replace.
      const file = filesBySource.get(node.source);
      if (file && !(await this.#canRead(file))) continue;
      await this.#attempt(removals, node, () =>
        this.destination.delete(node.destination, { mayBeMissing: true }),
      );
      if (!this.#failures.has(node)) continue;
      if (!this.#isSkipAllFilesWithError) return [this.#defer(node, "")];
      removals.delete(node);
      this.#failures.delete(node);
    }
    for (const [nodes, make] of [
      [dirs, "makeFolder"],
      [links, "makeLink"],
    ] as const) {
      const failed = await this.#makeAll(nodes, (node) => this.#writer[make](node));
      if (failed.length > 0) return failed.map((node) => this.#defer(node, ""));
    }
    const readable = [...files].filter((file) => !this.#failures.has(file));
    await runTogether(readable, (file) => this.#attempt(files, file, () => this.#copyFile(file)));
    return [...files]
      .filter((file) => this.#failures.has(file))
      .map((file) => this.#defer(file, file.destination));
  }

  async #canRead(file: Placed): Promise<boolean> {
    try {
      await this.#writer.checkSource(file);
      return true;
    } catch (error) {
      this.#failures.set(file, error);
      return false;
    }
  }

  /** Gives the earliest failure, behind which nothing more is begun; when all failures are skipped, all of them. */
  async #makeAll(remaining: Set<Placed>, make: (node: Placed) => Promise<void>): Promise<Placed[]> {
    const nodes = [...remaining];
    let earliestFailure = Number.POSITIVE_INFINITY;
    const failedFolders: string[] = [];
    await runTogether(nodes, async (node, index) => {
      if (index > earliestFailure && !this.#isSkipAllFilesWithError) return;
      // A link may stand where the folder should: nothing is made through it.
      if (failedFolders.some((folder) => node.destination.startsWith(folder))) return;
      await this.#attempt(remaining, node, () => make(node));
      if (!this.#failures.has(node)) return;
      earliestFailure = Math.min(earliestFailure, index);
      if (node.source.origin.isDirectory) failedFolders.push(`${node.destination}/`);
    });
    const failed = nodes.filter((node) => this.#failures.has(node));
    return this.#isSkipAllFilesWithError ? failed : failed.slice(0, 1);
  }

  async #copyFile(file: Placed): Promise<void> {
    await this.#writer.copyFile(file, (bytes) => this.progress.transferred(bytes));
    this.#filesTransferred++;
    this.#transferredLength += file.source.origin.attrs.size;
    this.progress.transferred(0);
  }

  async #attempt(remaining: Set<Placed>, node: Placed, work: () => Promise<void>): Promise<void> {
    if (this.#closed.signal.aborted) return;
    try {
      await work();
      remaining.delete(node);
    } catch (error) {
      this.#failures.set(node, error);
    }
  }

  #defer(node: Placed, destination: string): DeferredFile {
    // Not joined as a path: a refused name is shown as it came.
    const path = `${this.destination.currentPath.replace(/\/$/, "")}/${node.destination}`;
    return {
      source: node.source,
      destination,
      error: describeTransferFailure(this.#failures.get(node), path),
    };
  }

  #finish(event: TransferEvent): void {
    this.progress.dispose();
    this.#emit(event);
    this.#listeners.clear();
  }

  #emit(event: TransferEvent): void {
    for (const listener of this.#listeners) listener(event);
  }
}
