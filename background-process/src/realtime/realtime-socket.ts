import { EventEmitter, once } from "node:events";
import type { Agent } from "node:http";
import { WebSocket } from "ws";
import {
  type CommandName,
  commands,
  MAX_FRAME_BYTES,
  type ParamsOf,
  type RealtimeEvent,
  type ResultOf,
  serviceFrame,
} from "#shared/cloud/realtime.ts";
import { HttpError } from "#shared/errors.ts";
import { attempt } from "#shared/result.ts";
import { keepPinging, PING_MS } from "../api/keep-pinging.ts";

/** The service adds to a publication who has sent it. */
const MAX_RECEIVED_BYTES = MAX_FRAME_BYTES + 1024;

/** One connection to the realtime server. A command fails with an `HttpError`: status 0 once the connection is lost. */
export class RealtimeSocket extends EventEmitter<{ event: [RealtimeEvent] }> {
  readonly opened: Promise<unknown>;
  /** Never rejects. */
  readonly closed: Promise<void>;
  readonly #socket: WebSocket;
  readonly #waiting = new Map<number, PromiseWithResolvers<unknown>>();
  #lastId = 0;

  constructor(address: string, agent: Agent) {
    super();
    const socket = new WebSocket(address, {
      agent,
      handshakeTimeout: PING_MS,
      maxPayload: MAX_RECEIVED_BYTES,
      // Code that awaits a response runs before the next frame is handled.
      allowSynchronousEvents: false,
    });
    this.#socket = socket;
    this.opened = once(socket, "open");
    // Every failure ends in "close".
    socket.on("error", () => {});
    socket.on("message", (data) => this.#take(String(data)));
    keepPinging(socket);
    this.closed = new Promise((resolve) => {
      socket.on("close", () => {
        for (const { reject } of this.#waiting.values()) reject(HttpError.connectionAborted());
        this.#waiting.clear();
        resolve();
      });
    });
  }

  async call<Name extends CommandName>(method: Name, params: ParamsOf<Name>): Promise<ResultOf<Name>> {
    if (this.#socket.readyState !== WebSocket.OPEN) throw HttpError.connectionAborted();
    const id = ++this.#lastId;
    const frame = JSON.stringify({ id, method, params });
    // The service would cut the connection for it.
    if (Buffer.byteLength(frame) > MAX_FRAME_BYTES) throw new HttpError({ status: 413 });
    const answer = Promise.withResolvers<unknown>();
    this.#waiting.set(id, answer);
    this.#socket.send(frame);
    return commands[method].result.parse(await answer.promise) as ResultOf<Name>;
  }

  close(): void {
    this.#socket.terminate();
  }

  /** A frame that makes no sense, such as a notice of a newer kind, is passed over. */
  #take(text: string): void {
    const parsed = attempt(() => serviceFrame.parse(JSON.parse(text)));
    if (!parsed.ok) return;
    const frame = parsed.value;
    if ("event" in frame) return void this.emit("event", frame);
    const answer = this.#waiting.get(frame.id);
    this.#waiting.delete(frame.id);
    if ("status" in frame) answer?.reject(new HttpError({ status: frame.status }));
    else answer?.resolve(frame.result);
  }
}
