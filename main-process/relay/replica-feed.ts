import type { Action } from "#shared/actions/create-action.ts";
import { processLost } from "#shared/actions/settle-abandoned-requests.ts";
import type { BootData } from "#shared/boot-data.ts";
import { ACTION_CHANNEL, BOOT_CHANNEL, FINISH_CHANNEL, REPLICA_READY_CHANNEL } from "#shared/channels.ts";
import type { Link, WrittenEvent } from "#shared/link/link.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import type { MainStore } from "../application/main-store.ts";
import { type ActionTarget, takeReceivedAction } from "./action-retranslator.ts";

/** What one process gets beside the state; called for each of its links. */
export type GetBootData = (link: Link) => Omit<BootData, "state">;

/**
 * Keeps one replica equal to the main store: a snapshot, then every action after it, each once and in order. It
 * starts over whenever the other side does, so nothing is lost between two loads of a page.
 */
export class ReplicaFeed implements ActionTarget {
  readonly #store: MainStore;
  readonly #getBootData: GetBootData;
  #link: Link | undefined;
  #windowId: number | undefined;
  /** Armed until the replica has taken its snapshot and listens. */
  #handOver:
    | { initialState: RootState; actionBuffer: WrittenEvent[]; taken: PromiseWithResolvers<void> }
    | undefined;

  constructor(store: MainStore, getBootData: GetBootData) {
    this.#store = store;
    this.#getBootData = getBootData;
    this.#arm();
  }

  connect(link: Link): void {
    if (!this.#handOver) this.#startOver();
    this.#link = link;
    const bootData = this.#getBootData(link);
    this.#windowId = bootData.windowId;
    link.on<Action>(
      ACTION_CHANNEL,
      (action, written) => void this.#store.dispatch(takeReceivedAction(action, written)),
    );
    link.on(REPLICA_READY_CHANNEL, () => {
      const { actionBuffer, taken } = this.#handOver!;
      this.#handOver = undefined;
      for (const action of actionBuffer) link.emitWritten(action);
      taken.resolve();
    });
    void link.closed.then(() => {
      if (this.#link === link && !this.#handOver) this.#startOver();
    });
    link.emit(BOOT_CHANNEL, { ...bootData, state: this.#handOver!.initialState });
  }

  sendAction(action: WrittenEvent): void {
    if (this.#handOver) this.#handOver.actionBuffer.push(action);
    else this.#link?.emitWritten(action);
  }

  /** Asks the replica to end once it has everything up to now, also when it is only just starting. */
  async finish(): Promise<void> {
    await this.#handOver?.taken.promise;
    this.#link?.emit(FINISH_CHANNEL);
  }

  /** Whatever the replica had taken on is lost with it. */
  #startOver(): void {
    this.#arm();
    if (this.#windowId !== undefined) this.#store.dispatch(processLost(this.#windowId));
  }

  #arm(): void {
    this.#handOver = {
      initialState: this.#store.getState(),
      actionBuffer: [],
      taken: Promise.withResolvers(),
    };
  }
}
