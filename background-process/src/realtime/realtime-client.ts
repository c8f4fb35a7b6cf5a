import { EventEmitter } from "node:events";
import { setTimeout as sleep } from "node:timers/promises";
import { ApiEndpoints } from "#shared/cloud/api-endpoints.ts";
import { type ClientInfo, type NoticeKind, noticeKinds } from "#shared/cloud/realtime.ts";
import { HttpError } from "#shared/errors.ts";
import { failureOf, hasStatus } from "#shared/failure.ts";
import { attemptAsync } from "#shared/result.ts";
import type { CloudApi } from "../api/cloud-api.ts";
import { RealtimeSocket } from "./realtime-socket.ts";
import { RefreshThrottle } from "./refresh-throttle.ts";
import { Subscription } from "./subscription.ts";

const MIN_RETRY_MS = 5000;
const MAX_RETRY_MS = 300_000;
/** After which part of its life a token is replaced. */
const REFRESH_AFTER = 0.9;

/** Keeps one session connected to the realtime server, until it is told to stop or the session has ended. */
export class RealtimeClient extends EventEmitter<{ notice: [NoticeKind] }> {
  readonly #api: CloudApi;
  readonly #throttle = new RefreshThrottle();
  readonly #stop = new AbortController();
  #token = "";
  #connection: { socket: RealtimeSocket; info: ClientInfo } | undefined;

  constructor(api: CloudApi) {
    super();
    this.#api = api;
  }

  /** Resolves when the client has stopped for good. */
  async run(): Promise<void> {
    const { signal } = this.#stop;
    let delay = MIN_RETRY_MS;
    while (!signal.aborted) {
      const served = await attemptAsync(() => this.#serveOneConnection());
      if (served.ok) delay = MIN_RETRY_MS;
      await sleep(delay, undefined, { signal, ref: false }).catch(() => {});
      delay = Math.min(delay * 2, MAX_RETRY_MS);
    }
  }

  disconnect(): void {
    this.#stop.abort();
  }

  get isConnected(): boolean {
    return this.#connection !== undefined;
  }

  /** Fails with an `HttpError` while there is no connection, or no right to the channel. */
  async subscribe(channel: string): Promise<Subscription> {
    const { token } = await this.#api.getSubscriptionToken(channel);
    if (!this.#connection) throw HttpError.connectionAborted();
    const { socket, info } = this.#connection;
    await socket.call("subscribe", { channel, token });
    return new Subscription(socket, channel, info);
  }

  /** Fails when no connection comes about; else it ends with that. */
  async #serveOneConnection(): Promise<void> {
    const { addresses } = this.#api;
    const { signal } = this.#stop;
    this.#token ||= await this.#fetchToken();
    const address = await addresses.getRealtime();
    signal.throwIfAborted();
    const socket = new RealtimeSocket(
      address.replace(/^http/, "ws") + ApiEndpoints.centrifugoWebsocket,
      addresses.agentFor(address),
    );
    const close = () => socket.close();
    signal.addEventListener("abort", close);
    try {
      await socket.opened;
      const { info, expiresInMs } = await this.#connect(socket);
      this.#connection = { socket, info };
      socket.on("event", (event) => event.event === "notice" && this.emit("notice", event.kind));
      // Nothing is kept for a client that was away.
      for (const kind of noticeKinds) this.emit("notice", kind);
      await attemptAsync(() => this.#keepTokenFresh(socket, expiresInMs));
    } finally {
      this.#connection = undefined;
      signal.removeEventListener("abort", close);
      close();
    }
  }

  async #connect(socket: RealtimeSocket) {
    try {
      return await socket.call("connect", { token: this.#token });
    } catch (error) {
      if (!hasStatus(error, 401)) throw error;
      return socket.call("connect", { token: await this.#refreshToken() });
    }
  }

  /** Goes on until the connection is lost or a refresh fails. */
  async #keepTokenFresh(socket: RealtimeSocket, firstLifetimeMs: number): Promise<void> {
    const lost = new AbortController();
    void socket.closed.then(() => lost.abort());
    let lifetimeMs = firstLifetimeMs;
    while (true) {
      await sleep(lifetimeMs * REFRESH_AFTER, undefined, { signal: lost.signal, ref: false });
      lifetimeMs = (await socket.call("refresh", { token: await this.#refreshToken() })).expiresInMs;
    }
  }

  async #refreshToken(): Promise<string> {
    if (this.#throttle.isRefreshRequestThrottled()) throw HttpError.connectionAborted();
    const fetched = await attemptAsync(() => this.#fetchToken());
    this.#throttle.record(fetched.ok ? 200 : (failureOf(fetched.error).status ?? 0));
    if (!fetched.ok) throw fetched.error;
    this.#token = fetched.value;
    return fetched.value;
  }

  async #fetchToken(): Promise<string> {
    try {
      return (await this.#api.getRealtimeToken()).token;
    } catch (error) {
      if (hasStatus(error, 401)) this.disconnect();
      throw error;
    }
  }
}
