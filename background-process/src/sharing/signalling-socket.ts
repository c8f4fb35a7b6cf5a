import { EventEmitter, once } from "node:events";
import type { Agent } from "node:http";
import { WebSocket } from "ws";
import {
  type IncomingSignal,
  incomingSignal,
  MAX_SIGNAL_BYTES,
  type OutgoingSignal,
  type Registration,
  registrationAnswer,
  SIGNALLING_PATH,
} from "#shared/cloud/signalling.ts";
import { HttpError } from "#shared/errors.ts";
import { attempt } from "#shared/result.ts";
import { keepPinging } from "../api/keep-pinging.ts";

/** The service adds to a signal who has sent it. */
const MAX_RECEIVED_BYTES = MAX_SIGNAL_BYTES + 1024;

/** One peer's connection to the signalling server. It lives until `lifetime` is aborted or it is lost. */
export class SignallingSocket extends EventEmitter<{ signal: [IncomingSignal]; close: [] }> {
  readonly #socket: WebSocket;
  /** The other ends of this peer's data connections, by connection id. */
  readonly #partners = new Map<string, string>();
  readonly #closed = new AbortController();

  constructor(address: string, agent: Agent, lifetime: AbortSignal) {
    super();
    lifetime.throwIfAborted();
    const socket = new WebSocket(address.replace(/^http/, "ws") + SIGNALLING_PATH, {
      agent,
      maxPayload: MAX_RECEIVED_BYTES,
      // Code that awaits the registration runs before the first signal is handled.
      allowSynchronousEvents: false,
    });
    this.#socket = socket;
    lifetime.addEventListener("abort", () => this.#leave());
    keepPinging(socket);
    // Every failure ends in "close".
    socket.on("error", () => {});
    socket.on("close", () => {
      this.#closed.abort();
      this.emit("close");
    });
  }

  /** Resolves to the peer's id. A refusal is an `HttpError` with the service's status. */
  async register(registration: Registration): Promise<string> {
    const { signal } = this.#closed;
    await once(this.#socket, "open", { signal });
    this.#socket.send(JSON.stringify(registration));
    const [frame] = await once(this.#socket, "message", { signal });
    const answer = registrationAnswer.parse(JSON.parse(String(frame)));
    if ("status" in answer) throw new HttpError(answer);
    this.#socket.on("message", (data) => {
      const parsed = attempt(() => incomingSignal.parse(JSON.parse(String(data))));
      if (parsed.ok) this.emit("signal", parsed.value);
    });
    return answer.peerId;
  }

  send(outgoing: OutgoingSignal): void {
    const { to, signal } = outgoing;
    if ("sdp" in signal) this.#partners.set(signal.connectionId, to);
    if (this.#socket.readyState === WebSocket.OPEN) this.#socket.send(JSON.stringify(outgoing));
  }

  #leave(): void {
    for (const [connectionId, to] of this.#partners)
      this.send({ to, signal: { type: "hang-up", connectionId } });
    if (this.#partners.size > 0) this.#socket.close();
    else this.#socket.terminate();
  }
}
