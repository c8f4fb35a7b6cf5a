import { dispatchRequest } from "#shared/actions/requests.ts";
import {
  closeSignallingSocket,
  registerPeer,
  type SignallingFailure,
  sendSignal,
  signallingSocketLost,
  signalReceived,
} from "#shared/actions/signalling.ts";
import type { IncomingSignal, OutgoingSignal } from "#shared/cloud/signalling.ts";
import { Subject } from "#shared/event-stream.ts";
import { failureOf } from "#shared/failure.ts";
import { MultiplayerError, SERVICE_UNREACHABLE } from "#shared/sharing/multiplayer-error.ts";
import { backgroundProcessId } from "#shared/window-ids.ts";
import { listenToActions } from "../../kit/hooks/listen-to-actions.ts";
import type { SharingContext } from "../sharing-context.ts";

const FIRST_RETRY_MS = 250;
const LONGEST_RETRY_MS = 5000;

/** The error for a failed request to the background process, which may also have died. */
export function toMultiplayerError(failure: unknown): MultiplayerError {
  const { isRefusal, message } = failureOf<SignallingFailure>(failure);
  return new MultiplayerError(isRefusal ? message : SERVICE_UNREACHABLE);
}

/** A peer's line to the signalling server, through the background process. It is restored whenever it is lost. */
export class SignallingLine {
  readonly onSignal = new Subject<IncomingSignal>();
  readonly onRestored = new Subject<void>();
  /** The service will not register this peer again. */
  readonly onRefused = new Subject<MultiplayerError>();
  isRegistered = false;
  readonly #context: SharingContext;
  readonly #role: "host" | "participant";
  readonly #lifetime: AbortSignal;
  #socketId = "";
  #peerId: string | undefined;
  #retry: ReturnType<typeof setTimeout> | undefined;

  constructor(context: SharingContext, role: "host" | "participant", lifetime: AbortSignal) {
    this.#context = context;
    this.#role = role;
    this.#lifetime = lifetime;
    const { runner, store } = context;
    const listeners = [
      listenToActions<IncomingSignal & { socketId: string }>(runner, signalReceived.type, ({ payload }) => {
        if (payload?.socketId === this.#socketId) this.onSignal.emit(payload);
      }),
      listenToActions<string>(runner, signallingSocketLost.type, ({ payload = this.#socketId }) => {
        if (payload === this.#socketId && this.isRegistered) this.#restore(FIRST_RETRY_MS);
      }),
    ];
    lifetime.addEventListener("abort", () => {
      for (const stop of listeners) stop();
      clearTimeout(this.#retry);
      store.dispatch(closeSignallingSocket(this.#socketId));
    });
  }

  /** Resolves to the peer's id. */
  open(): Promise<string> {
    return this.#register().catch((failure) => Promise.reject(toMultiplayerError(failure)));
  }

  send(signal: OutgoingSignal): void {
    this.#context.store.dispatch(sendSignal({ ...signal, socketId: this.#socketId }, backgroundProcessId));
  }

  /** A host keeps its id, which stands in the link. A guest gets a new one, and its host answers to that. */
  async #register(): Promise<string> {
    this.#socketId = crypto.randomUUID();
    const request = { socketId: this.#socketId, role: this.#role, id: this.#peerId };
    this.#peerId = await dispatchRequest(this.#context.runner, registerPeer, request);
    this.isRegistered = true;
    return this.#peerId;
  }

  #restore(wait: number): void {
    this.isRegistered = false;
    if (this.#lifetime.aborted) return;
    this.#retry = setTimeout(() => {
      this.#register().then(
        () => this.onRestored.emit(),
        (failure) => {
          if (failureOf<SignallingFailure>(failure).isRefusal)
            this.onRefused.emit(toMultiplayerError(failure));
          else this.#restore(Math.min(2 * wait, LONGEST_RETRY_MS));
        },
      );
    }, wait);
  }
}
