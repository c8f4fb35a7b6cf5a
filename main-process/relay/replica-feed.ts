import type { Action } from "#shared/actions/create-action.ts";
import { processLost } from "#shared/actions/settle-abandoned-requests.ts";
import type { BootData } from "#shared/boot-data.ts";
import {
  ACTION_CHANNEL,
  BOOT_CHANNEL,
  FINISH_CHANNEL,
  RECORDS_WANTED_CHANNEL,
  REPLICA_CURRENT_CHANNEL,
  REPLICA_READY_CHANNEL,
} from "#shared/channels.ts";
import { type Link, type WrittenEvent, writeEvent } from "#shared/link/link.ts";
import { markLocal } from "#shared/relay/mark-local.ts";
import { noEntities, updateEntities } from "#shared/state/entities.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import type { MainStore } from "../application/main-store.ts";
import { type ActionTarget, takeReceivedAction } from "./action-retranslator.ts";

/** A replica with this much backlog has stopped listening. The limit is high because single actions can be large. */
const MOST_WAITING_BYTES = 128 * 1024 * 1024;

interface HandOver {
  initialState: RootState;
  actionBuffer: WrittenEvent[];
  bufferedBytes: number;
  taken: PromiseWithResolvers<void>;
}

interface FeedOptions {
  /**
   * Leaves the user's records out of the snapshot until the replica asks for them. With thousands of hosts they make up
   * nearly all of it.
   */
  hasRecordsOnRequest?: boolean;
}

/** The boot data that a process gets besides the state; called for each of its links. */
export type GetBootData = (link: Link) => Omit<BootData, "state">;

/**
 * Keeps one replica equal to the main store: a snapshot, then every later action, once and in order. It starts over
 * whenever the other side does, so nothing is lost when a page reloads.
 */
export class ReplicaFeed implements ActionTarget {
  readonly #store: MainStore;
  readonly #getBootData: GetBootData;
  readonly #hasRecordsOnRequest: boolean;
  #link: Link | undefined;
  #windowId: number | undefined;
  /** Armed until the replica has taken its snapshot and listens. */
  #handOver: HandOver | undefined;

  constructor(store: MainStore, getBootData: GetBootData, { hasRecordsOnRequest = false }: FeedOptions = {}) {
    this.#store = store;
    this.#getBootData = getBootData;
    this.#hasRecordsOnRequest = hasRecordsOnRequest;
    this.#handOver = this.#takeSnapshot();
  }

  connect(link: Link): void {
    const { initialState } = this.#handOver ?? this.#startOver();
    this.#link = link;
    const bootData = this.#getBootData(link);
    this.#windowId = bootData.windowId;
    link.on<Action>(
      ACTION_CHANNEL,
      (action, written) => void this.#store.dispatch(takeReceivedAction(action, written)),
    );
    link.on(REPLICA_READY_CHANNEL, () => {
      // A page's last messages can arrive after its replacement has connected.
      if (this.#link !== link || !this.#handOver) return;
      const { actionBuffer, taken } = this.#handOver;
      this.#handOver = undefined;
      for (const action of actionBuffer) link.emitWritten(action);
      link.emit(REPLICA_CURRENT_CHANNEL);
      taken.resolve();
    });
    void link.closed.then(() => {
      if (this.#link === link && !this.#handOver) this.#startOver();
    });
    if (this.#hasRecordsOnRequest) {
      link.on(RECORDS_WANTED_CHANNEL, () => this.#sendRecords(link));
      link.emit(BOOT_CHANNEL, { ...bootData, state: { ...initialState, entities: noEntities } });
      return;
    }
    link.emit(BOOT_CHANNEL, { ...bootData, state: initialState });
  }

  sendAction(action: WrittenEvent): void {
    const waitingBytes = this.#handOver?.bufferedBytes ?? this.#link?.unhandledBytes ?? 0;
    if (waitingBytes > MOST_WAITING_BYTES) this.#startOver();
    if (this.#handOver) {
      this.#handOver.actionBuffer.push(action);
      this.#handOver.bufferedBytes += action.bytes.length;
    } else {
      this.#link?.emitWritten(action);
    }
  }

  /** Asks the replica to exit once it has received everything up to now, even if it is still starting. */
  async finish(): Promise<void> {
    await this.#handOver?.taken.promise;
    this.#link?.emit(FINISH_CHANNEL);
  }

  /** The replica has had every action up to now, so the present lists replace whatever those made of its empty ones. */
  #sendRecords(link: Link): void {
    if (this.#link !== link || this.#handOver) return;
    link.emitWritten(writeEvent(ACTION_CHANNEL, markLocal(updateEntities(this.#store.getState().entities))));
  }

  /** Requests that the replica was handling are lost with it. */
  #startOver(): HandOver {
    this.#link?.close();
    this.#link = undefined;
    this.#handOver = this.#takeSnapshot();
    const windowId = this.#windowId;
    // Deferred until the current action has been sent, so that all replicas see the same order.
    if (windowId !== undefined) queueMicrotask(() => this.#store.dispatch(processLost(windowId)));
    return this.#handOver;
  }

  #takeSnapshot(): HandOver {
    return {
      initialState: this.#store.getState(),
      actionBuffer: [],
      bufferedBytes: 0,
      taken: Promise.withResolvers(),
    };
  }
}
