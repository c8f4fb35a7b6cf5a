import { setTimeout as delay } from "node:timers/promises";
import type { Dispose } from "#shared/dispose.ts";
import { Subject } from "#shared/event-stream.ts";
import { SftpUserError } from "#shared/files/errors.ts";
import { isConnectionLost } from "#shared/files/is-connection-lost.ts";
import {
  type DeferredFile,
  describeTransferFailure,
  type RequestTransfer,
  type TransferBehavior,
  type TransferEvent,
  type TransferNode,
} from "#shared/files/transfer.ts";
import type { SftpSession } from "../sessions/sftp-session.ts";
import type { DirectoryData } from "../sessions/walk-tree.ts";
import { DestinationWriter } from "./destination-writer.ts";
import { CutShortError, looksOf, type WritingOptions } from "./file-copier.ts";
import type { Placed } from "./placed.ts";
import { runTogether } from "./run-together.ts";
import { TransferProgress } from "./transfer-progress.ts";

/** However long a server takes to answer, a closed copy is over for the user by then. */
const CLOSE_LIMIT_MS = 3000;
/** An upload that outlasts its window is given up once nothing has moved for this long. */
const SILENCE_LIMIT_MS = 10_000;
/** After that, what is left of a closed copy no longer keeps its connection open. */
const CLEAN_UP_LIMIT_MS = 300_000;

/** One top-level item of a copy. */
export interface TransferItemData {
  data: DirectoryData;
  behavior: TransferBehavior;
  newName?: string;
  /** Something has the item's name at the destination. */
  clashes: boolean;
  /** With "replace": a file is to replace files or links, or a link links. */
  replacesFile?: boolean;
}

interface TransferOptions extends WritingOptions {
  /** Asked before an old folder gives way to a new one of which parts were skipped. */
  requestTransfer?: RequestTransfer;
  /** Awaited before the copy reports its end. Must not reject. */
  beforeEnd?: () => Promise<void>;
}

/**
 * One copy between the current folders of two sessions. A run makes folders, links and files, and then lets what is
 * to be replaced give way. It ends the copy, or leaves it waiting with its failures for a further run.
 */
export class TransferStream {
  readonly source: SftpSession;
  readonly destination: SftpSession;
  filesCount = 0;
  readonly progress: TransferProgress;
  #filesTransferred = 0;
  /** Of the completed files, by their listed sizes. */
  #transferredLength = 0;
  /** What remains to do, each in the copy's order. A failed node stays until it is skipped. */
  #toTransfer = {
    dirs: new Set<Placed>(),
    links: new Set<Placed>(),
    files: new Set<Placed>(),
    /** Top-level items that have grown elsewhere, and take the place of old ones once they are whole. */
    replacements: new Set<Placed>(),
  };
  /** The source paths of the top-level items below which something was given up. */
  #incomplete = new Set<string>();
  /** Of the current run. */
  #failures = new Map<Placed, unknown>();
  /** Files of which only a part is at the destination, whatever a retry has failed with since. */
  #cutShort = new WeakSet<Placed>();
  #firstItem: TransferNode;
  #skipsAllFailures = false;
  #requestTransfer: RequestTransfer | undefined;
  #beforeEnd: (() => Promise<void>) | undefined;
  #writer: DestinationWriter;
  #closed = new AbortController();
  #closing: Promise<void> | undefined;
  #abandoned = new AbortController();
  #running: Promise<void> | undefined;
  #settled = Promise.withResolvers<void>();
  #events = new Subject<TransferEvent>();
  #overwritingBegun = new Subject<void>();

  constructor(
    source: SftpSession,
    destination: SftpSession,
    items: TransferItemData[],
    { requestTransfer, beforeEnd, ...options }: TransferOptions = {},
  ) {
    this.source = source;
    this.destination = destination;
    this.#requestTransfer = requestTransfer;
    this.#beforeEnd = beforeEnd;
    // The local copy of an edited file is never the file of the host, though both look alike when saved in the same second.
    const sources = options.confirmReplacing ? [] : items.flatMap(({ data }) => data.files);
    this.#writer = new DestinationWriter({
      source,
      destination,
      sourceLooks: new Set(sources.map(({ origin }) => looksOf(origin.attrs))),
      options: { ...options, onOverwriting: () => this.#overwritingBegun.emit() },
      closed: this.#closed.signal,
      abandoned: this.#abandoned.signal,
    });
    this.#firstItem = items[0]!.data.top;
    this.progress = new TransferProgress(0, (report) =>
      this.#events.emit({
        type: "progress",
        ...report,
        filesCount: this.filesCount,
        filesTransferred: this.#filesTransferred,
        item: this.item,
      }),
    );
    for (const { data, behavior, newName, clashes, replacesFile } of items) {
      const { path: name, refusal } = data.top;
      const top: Placed = {
        source: data.top,
        destination: newName ?? name,
        mayExist: clashes && (behavior === "merge" || replacesFile),
        replacesFile,
      };
      if (behavior === "replace" && !refusal && !replacesFile) {
        this.#writer.growElsewhere(name);
        this.#toTransfer.replacements.add({ ...top });
      }
      this.#addTree(top, data);
    }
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
    return this.#events.subscribe(listener);
  }

  /** Settles when the copy is over and does nothing more at the destination, which a server can hold up. */
  get settled(): Promise<void> {
    return this.#settled.promise;
  }

  /** Calls the listener about once a second while bytes flow. */
  onMoved(listener: () => void): Dispose {
    let known = -1;
    return this.subscribe((event) => {
      if (event.type !== "progress" || event.transferred === known) return;
      known = event.transferred;
      listener();
    });
  }

  /** Calls the listener when an old file begins to be written in place, and about once a second until it is whole. */
  onOverwriting(listener: () => void): void {
    this.#overwritingBegun.subscribe(listener);
    this.subscribe(({ type }) => {
      if (type === "progress" && this.#writer.overwriting.size > 0) listener();
    });
  }

  /** Settles when nothing runs any more, or no bytes have flowed for a while. */
  async untilStopped(): Promise<void> {
    let isSilent = false;
    const unsubscribe = this.onMoved(() => {
      isSilent = false;
    });
    while (this.#running && !isSilent) {
      isSilent = true;
      await Promise.race([this.#running, delay(SILENCE_LIMIT_MS, undefined, { ref: false })]);
    }
    unsubscribe();
  }

  start(): void {
    if (this.#running || this.#closed.signal.aborted) return;
    this.progress.watch();
    this.#running = this.#run().then(async (deferredFiles) => {
      if (deferredFiles.length === 0 && !this.#closed.signal.aborted) await this.#beforeEnd?.();
      this.#running = undefined;
      this.progress.rest();
      if (this.#closed.signal.aborted) return;
      if (deferredFiles.length > 0) return this.#events.emit({ type: "error", deferredFiles });
      this.#closed.abort();
      this.#finish({ type: "end" });
      this.#settled.resolve();
    });
  }

  /** Gives up the nodes with these source paths, and all below them. */
  skipItems(paths: string[]): void {
    const skipped = new Set(paths);
    const isSkipped = (path: string): boolean =>
      skipped.has(path) || (path.includes("/") && isSkipped(path.slice(0, path.lastIndexOf("/"))));
    const leftOut = new Set<TransferNode>();
    let [files, bytes] = [0, 0];
    for (const nodes of Object.values(this.#toTransfer)) {
      for (const node of nodes) {
        const { path } = node.source;
        if (!isSkipped(path)) continue;
        nodes.delete(node);
        if (path.includes("/")) this.#incomplete.add(topOf(path));
        const isReplacement = nodes === this.#toTransfer.replacements;
        if (!isReplacement || this.#writer.giveUpReplacing(node.destination)) leftOut.add(node.source);
        if (nodes !== this.#toTransfer.files) continue;
        files++;
        bytes += node.source.origin.attrs.size;
      }
    }
    this.#events.emit({ type: "skip", items: leftOut.size, files, bytes });
  }

  /** Gives up what has failed, and from now on whatever fails. What a lost connection has stopped is tried again. */
  skipAllFilesWithError(): void {
    this.#skipsAllFailures = true;
    this.#skipPassedOver([...this.#failures.keys()]);
  }

  /**
   * Starts nothing further. The small files under way are finished, and the large one is removed. One that is written in
   * place would leave only a part of itself there: it is waited for as long as it moves on.
   */
  close(): Promise<void> {
    this.#closing ??= this.#close();
    return this.#closing;
  }

  async #close(): Promise<void> {
    if (this.#closed.signal.aborted) return;
    this.#closed.abort();
    const cleaningUp = this.#cleanUp();
    const atMost = (ms: number) => Promise.race([cleaningUp, delay(ms, undefined, { ref: false })]);
    await atMost(CLOSE_LIMIT_MS);
    if (this.#writer.overwriting.size > 0) await this.untilStopped();
    this.#abandoned.abort();
    this.#finish({ type: "close", cutShort: this.#filesCutShort.map(({ destination }) => destination) });
    void atMost(CLEAN_UP_LIMIT_MS).then(() => this.#settled.resolve());
  }

  async #cleanUp(): Promise<void> {
    await this.#running;
    for (const { destination } of this.#toTransfer.replacements) this.#writer.giveUpReplacing(destination);
    await this.#writer.removeLeftovers();
  }

  /** Gives the failures that wait for the user. */
  async #run(): Promise<DeferredFile[]> {
    for (;;) {
      await this.#writer.removeLeftovers();
      const failed = await this.#runOnce();
      if (failed.length === 0) await this.#writer.removeLeftovers();
      const reported = failed.filter((node) => !this.#isPassedOver(node));
      this.#skipPassedOver(failed);
      if (reported.length > 0 || failed.length === 0) return reported.map((node) => this.#defer(node));
    }
  }

  #skipPassedOver(failed: Placed[]): void {
    const passedOver = failed.filter((node) => this.#isPassedOver(node));
    if (passedOver.length > 0) this.skipItems(passedOver.map(({ source }) => source.path));
  }

  get #filesCutShort(): Placed[] {
    const { overwriting } = this.#writer;
    return [...this.#toTransfer.files].filter((file) => overwriting.has(file) || this.#cutShort.has(file));
  }

  /** Gives the nodes whose failures end the run. */
  async #runOnce(): Promise<Placed[]> {
    const { dirs, links, files, replacements } = this.#toTransfer;
    this.#failures.clear();
    this.progress.setTransferredLength(this.#transferredLength);
    this.progress.transferred(0);

    for (const [nodes, make] of [
      [dirs, "makeFolder"],
      [links, "makeLink"],
    ] as const) {
      const failed = await this.#makeAll(nodes, (node) => this.#writer[make](node));
      if (failed.length > 0) return failed;
    }
    await runTogether([...files], (file) => this.#attempt(files, file, () => this.#copyFile(file)));

    const unfinished = new Set([...dirs, ...links, ...files].map(({ source }) => topOf(source.path)));
    const whole = [...replacements].filter(({ source }) => !unfinished.has(source.path));
    await runTogether(whole, (item) => this.#attempt(replacements, item, () => this.#replaceOld(item)));
    return [...files, ...whole].filter((node) => this.#failures.has(node));
  }

  #addTree(top: Placed, data: DirectoryData): void {
    for (const kind of ["dirs", "links", "files"] as const) {
      for (const source of data[kind]) {
        const destination = top.destination + source.path.slice(top.source.path.length);
        this.#toTransfer[kind].add({ ...top, source, destination });
      }
    }
    this.filesCount += data.files.length;
    this.progress.length += data.length;
  }

  async #replaceOld({ source, destination }: Placed): Promise<void> {
    if (this.#incomplete.has(source.path) && !(await this.#mayReplaceBy(source))) {
      return void this.#writer.giveUpReplacing(destination);
    }
    this.#incomplete.delete(source.path);
    await this.#writer.replaceOld(destination);
  }

  async #mayReplaceBy({ path }: TransferNode): Promise<boolean> {
    const question = { text: path, isSingle: true, isDirectory: true, doubt: "partsSkipped" } as const;
    const answer = await this.#requestTransfer?.(question).catch(() => undefined);
    return answer?.behavior === "replace" && !this.#closed.signal.aborted;
  }

  /** Gives the earliest failure, behind which nothing more is begun, and all that are passed over. */
  async #makeAll(remaining: Set<Placed>, make: (node: Placed) => Promise<void>): Promise<Placed[]> {
    const nodes = [...remaining];
    let earliestFailure = Number.POSITIVE_INFINITY;
    const failedFolders: string[] = [];
    await runTogether(nodes, async (node, index) => {
      if (index > earliestFailure) return;
      // A link may stand where the folder should: nothing is made through it.
      if (failedFolders.some((folder) => node.destination.startsWith(folder))) return;
      await this.#attempt(remaining, node, () => make(node));
      if (!this.#failures.has(node)) return;
      if (!this.#isPassedOver(node)) earliestFailure = Math.min(earliestFailure, index);
      if (node.source.origin.isDirectory) failedFolders.push(`${node.destination}/`);
    });
    return nodes.filter(
      (node, index) => this.#failures.has(node) && (index === earliestFailure || this.#isPassedOver(node)),
    );
  }

  #isPassedOver(node: Placed): boolean {
    return this.#skipsAllFailures && !isConnectionLost(this.#failures.get(node));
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
      if (error instanceof CutShortError) this.#cutShort.add(node);
      // The user keeps what the host has.
      if (error instanceof SftpUserError) void this.close();
    }
  }

  #defer(node: Placed): DeferredFile {
    // Not joined as a path: a refused name is shown as it came.
    const path = `${this.destination.currentPath.replace(/\/$/, "")}/${node.destination}`;
    return {
      source: node.source,
      destination: this.#toTransfer.files.has(node) ? node.destination : "",
      error: describeTransferFailure(this.#failures.get(node), path),
      isCutShort: this.#cutShort.has(node),
    };
  }

  #finish(event: TransferEvent): void {
    this.progress.dispose();
    this.#events.emit(event);
    this.#events.dismissListeners();
  }
}

const topOf = (path: string) => path.split("/", 1)[0]!;
