/*
 * Keeps a handle for each copy under its id, and turns the events of that handle into row changes,
 * notices and calls to `onStopped`. The map is the shared state: `start` fills it, an end or close
 * event removes the entry, and `retry`, `discard` and `settleFailures` look copies up in it. A
 * copy that has merely failed keeps its entry, so it can still be started again or closed.
 */
import type { Action } from "#shared/actions/create-action.ts";
import type { TransferDescription } from "#shared/files/files-module.ts";
import type { TransferHandle } from "#shared/files/transfer-handle.ts";
import { cutShortNotice, leftOutNotice } from "../notices.ts";
import { TransferQuestions } from "./transfer-questions.ts";
import {
  isBetweenSessions,
  type RowEvent,
  type TransferRow,
  transferAdded,
  transferChanged,
} from "./transfer-rows.ts";

/** Runs a window's copies, and keeps their rows in the state up to date. */
export class Transfers {
  readonly questions = new TransferQuestions();
  #handles = new Map<string, TransferHandle>();
  #dispatch: (action: Action) => unknown;
  #onStopped: (destination: TransferDescription["destination"]) => void;
  #onRetried: (copy: TransferDescription) => void;

  /** `onStopped` is called whenever a copy stops writing: at its end, after a failure, or when it is discarded. */
  constructor(
    dispatch: (action: Action) => unknown,
    onStopped: (destination: TransferDescription["destination"]) => void,
    onRetried: (copy: TransferDescription) => void,
  ) {
    this.#dispatch = dispatch;
    this.#onStopped = onStopped;
    this.#onRetried = onRetried;
  }

  start(handle: TransferHandle): void {
    const { id, destination } = handle.description;
    this.#handles.set(id, handle);
    // Lives as long as the subscription, so skips add up over retries: 2 items and later 3 more
    // give one notice about 5 when the copy ends.
    let leftOut = 0;
    // The row has to exist before the handle starts, since its events only change a row by id.
    this.#dispatch(transferAdded(handle.description));
    handle.subscribe((event) => {
      this.#change(id, event);
      if (event.type === "skip") leftOut += event.items;
      if (event.type === "end" && leftOut > 0 && isBetweenSessions(handle.description)) {
        this.#dispatch(leftOutNotice(leftOut, destination.path));
      }
      if (event.type === "close" && event.cutShort.length > 0 && isBetweenSessions(handle.description)) {
        this.#dispatch(cutShortNotice(event.cutShort, destination.path));
      }
      if (event.type === "end" || event.type === "close") this.#handles.delete(id);
      if (event.type !== "progress" && event.type !== "skip") this.#onStopped(destination);
    });
    handle.start();
  }

  retry(id: string): void {
    this.#change(id, { type: "restart" });
    const handle = this.#handles.get(id);
    if (!handle) return;
    this.#onRetried(handle.description);
    handle.start();
  }

  async discard(id: string): Promise<void> {
    this.#change(id, { type: "discard" });
    await this.#handles.get(id)?.close();
  }

  discardAll(): void {
    this.questions.stopAll();
    // Closing handles may delete entries during this loop, which a Map iterator allows.
    for (const id of this.#handles.keys()) void this.discard(id);
  }

  /** Asks the user what to do about a copy's failures, and does it. */
  async settleFailures({ id, itemsWithError }: TransferRow): Promise<void> {
    // A rejected question gives the copy up: `discard` resolves to undefined, so the check below
    // returns. The handle is looked up only after the answer, because the copy may have ended
    // while the user was deciding.
    const answer = await this.questions.requestTransferError(itemsWithError).catch(() => this.discard(id));
    const handle = this.#handles.get(id);
    if (!answer || !handle) return;
    const { skippedItems, isSkipAll } = answer;
    if (skippedItems.length > 0) handle.skipItems(skippedItems.map(({ source }) => source.path));
    if (isSkipAll) handle.skipAllFilesWithError();
    this.retry(id);
  }

  #change(id: string, event: RowEvent): void {
    this.#dispatch(transferChanged({ id, event }));
  }
}
