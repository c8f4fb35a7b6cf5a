import { EventEmitter } from "node:events";
import type { IncomingMessage } from "node:http";
import { HttpError, SSLVerificationError } from "#shared/errors.ts";
import { failureOf } from "#shared/failure.ts";
import { invariant } from "#shared/invariant.ts";
import { attempt } from "#shared/result.ts";
import type { CloudAddresses } from "./cloud-addresses.ts";
import {
  type CloudRequest,
  type CloudResponse,
  isSuccess,
  openRequest,
  sendRequest,
} from "./send-request.ts";

const TokenKind = { token: "Token", temp: "TempToken", device: "DeviceToken" } as const;
type TokenKind = keyof typeof TokenKind;

interface RequestOptions {
  token?: string;
  tokenType?: TokenKind;
  options?: { method?: string; body?: string; signal?: AbortSignal };
  /** Turn this off where an error does not mean an expired session, as with a wrong password in a dialog. */
  shouldEmitErrorEvents?: boolean;
  /** Nobody waits for the answer: only the end of the session is worth an event. */
  isQuiet?: boolean;
  /** Sent once more if a proxy says that the service is down, which can be over in a moment. */
  isRepeated?: boolean;
  /** For the other statuses, the answer is undefined. */
  expectsBody?: (status: number) => boolean;
}

export const ApiEventNames = {
  UNAUTHORIZED: "UNAUTHORIZED",
  FORBIDDEN: "FORBIDDEN",
  BLOCK_ACCESS: "BLOCK_ACCESS",
} as const;

const eventsByStatus: Record<number, keyof typeof ApiEventNames> = {
  401: "UNAUTHORIZED",
  403: "FORBIDDEN",
  490: "BLOCK_ACCESS",
};

export interface ApiClientFields {
  addresses: CloudAddresses;
  client_version: string;
  platform: string;
  api_token?: string;
  isSSLVerificationFailedCallback?: () => Promise<boolean>;
  silenceMs?: number;
}

/** Events for the HTTP statuses that concern the whole program. Each carries the path of the request. */
type ApiEvents = Record<keyof typeof ApiEventNames, [path: string]>;

const parseJson = ({ body }: CloudResponse): unknown => JSON.parse(body.toString());

/**
 * Sends requests to the cloud service. Every failure is an `SSLVerificationError` or an `HttpError`, whose status
 * is 0 when no readable response came.
 */
export class ApiClient extends EventEmitter<ApiEvents> {
  /** The address used for the last request; empty before the first. */
  base_url = "";
  api_token: string;
  readonly client_version: string;
  readonly platform: string;
  readonly silenceMs: number;
  readonly addresses: CloudAddresses;
  readonly #isSSLVerificationFailed: () => Promise<boolean>;
  #session = new AbortController();

  constructor(fields: ApiClientFields) {
    super();
    this.addresses = fields.addresses;
    this.client_version = fields.client_version;
    this.platform = fields.platform;
    this.api_token = fields.api_token ?? "";
    this.silenceMs = fields.silenceMs ?? 60_000;
    this.#isSSLVerificationFailed = fields.isSSLVerificationFailedCallback ?? (async () => false);
  }

  get(path: string, options: RequestOptions = {}): Promise<unknown> {
    return this.http(path, options);
  }

  delete(path: string, body?: unknown, { options, ...rest }: RequestOptions = {}): Promise<unknown> {
    const text = body === undefined ? undefined : JSON.stringify(body);
    return this.http(path, { ...rest, options: { ...options, method: "DELETE", body: text } });
  }

  download(path: string, options: RequestOptions = {}): Promise<Blob> {
    return this.http(path, options, ({ body }) => new Blob([new Uint8Array(body)]));
  }

  /** A presigned address may belong to somebody else's store, so the session's token is not sent to it. */
  async openPresigned(
    request: Pick<CloudRequest, "url" | "method" | "headers" | "body">,
  ): Promise<IncomingMessage> {
    const { sessionSignal: signal, silenceMs } = this;
    try {
      return await openRequest({
        ...request,
        agent: this.addresses.agentFor(request.url),
        signal,
        silenceMs,
      });
    } catch {
      throw HttpError.connectionAborted();
    }
  }

  updateApiToken(token: string): void {
    this.api_token = token;
  }

  makeAuthorizationHeader(token = this.api_token, kind: TokenKind = "device"): string {
    return `${TokenKind[kind] ?? TokenKind.token} ${token}`;
  }

  getDefaultHeaders({ token, tokenType }: RequestOptions = {}) {
    return {
      "content-type": "application/json; charset=utf-8",
      authorization: this.makeAuthorizationHeader(token, tokenType),
      "X-DEVICE-APP-VERSION": this.client_version,
      "X-DEVICE-PLATFORM": this.platform,
    };
  }

  generateUrl(path: string): string {
    return this.base_url + path;
  }

  get baseWSUrl(): string {
    invariant(this.base_url.startsWith("http"));
    return this.base_url.replace(/^http/, "ws");
  }

  /** Aborted on logout, so that responses in flight never reach the next user. */
  get sessionSignal(): AbortSignal {
    return this.#session.signal;
  }

  endSession(): void {
    this.#session.abort();
    this.#session = new AbortController();
  }

  /** Resolves the service's address, for callers that open their own connection. */
  async locate(): Promise<void> {
    this.base_url = await this.addresses.getService();
  }

  async http<Answer = unknown>(
    path: string,
    {
      token,
      tokenType,
      options = {},
      shouldEmitErrorEvents = true,
      isQuiet = false,
      isRepeated = false,
      expectsBody = expectsResponseBody,
    }: RequestOptions,
    parse: (response: CloudResponse) => Answer = parseJson as () => Answer,
  ): Promise<Answer> {
    const { signal, ...request } = options;
    const session = this.sessionSignal;
    const ended = signal ? AbortSignal.any([signal, session]) : session;
    const usedToken = token ?? this.api_token;
    try {
      const { method = "GET" } = request;
      const send = () =>
        sendRequest({
          ...request,
          method,
          url: this.generateUrl(path),
          headers: {
            ...this.getDefaultHeaders({ token: usedToken, tokenType }),
            ...this.addresses.headersFor(this.base_url),
          },
          agent: this.addresses.agentFor(this.base_url),
          signal: ended,
          silenceMs: this.silenceMs,
        });
      const first = await this.#reach(send, method === "GET");
      const isDown = first.status === 502 || first.status === 503;
      const response = isRepeated && isDown ? await send() : first;
      const { status, statusText } = response;
      if (isRefusal(status) && !isServicesOwn(response))
        throw new Error("Somebody else has refused the request.");
      this.addresses.contact.note(!isUnavailable(status));
      const parsed = attempt(() => (expectsBody(status) ? parse(response) : (undefined as Answer)));
      if (!isSuccess(status)) {
        if (shouldEmitErrorEvents && (status === 401 || !isQuiet)) this.reportStatus(status, path, usedToken);
        const responseJSON = parsed.ok ? parsed.value : undefined;
        throw new HttpError({ status, statusText, responseJSON, ignorable: isUnavailable(status) });
      }
      if (!parsed.ok) throw parsed.error;
      return parsed.value;
    } catch (error) {
      if (await this.#isSSLVerificationFailed()) throw new SSLVerificationError();
      if (error instanceof HttpError) throw error;
      if (!ended.aborted) this.addresses.contact.note(false);
      this.addresses.forget();
      throw HttpError.connectionAborted();
    }
  }

  /** Emits the event for a status with which the service has refused a request. */
  protected reportStatus(status: number, path: string, usedToken: string): void {
    const event = eventsByStatus[status];
    // An error for an earlier session's token says nothing about the current session.
    if (event && usedToken === this.api_token) this.emit(event, path);
  }

  /**
   * A refused connection means that the request was never received, so it is safe to resend to the service's new
   * address.
   */
  async #reach(send: () => Promise<CloudResponse>, isReading: boolean): Promise<CloudResponse> {
    await this.locate();
    try {
      return await send();
    } catch (error) {
      const { code } = failureOf(error);
      // A kept-alive connection only reveals on use that the other end has gone.
      const isStale = code === "ECONNRESET" && isReading;
      if (!isStale && code !== "ECONNREFUSED") throw error;
      this.addresses.forget();
      await this.locate();
      return send();
    }
  }
}

const PAYLOAD_TOO_LARGE = 413;

/** Whoever finds a request too large is right: it has to be sent in smaller pieces. */
const isRefusal = (status: number) => status >= 400 && status <= 499 && status !== PAYLOAD_TOO_LARGE;

/**
 * The service explains its refusals: in `detail`, or in a list for each wrong field. A proxy, gateway or firewall on the
 * way refuses in its own words, which tell nothing of the session, the user's rights or what is stored.
 */
function isServicesOwn(response: CloudResponse): boolean {
  const body = attempt(() => Object.entries(Object(parseJson(response))));
  return body.ok && body.value.every(([name, text]) => name === "detail" || typeof text === "object");
}

/** What a proxy answers for a service that is down. */
const isUnavailable = (status: number) => status >= 502 && status <= 504;

const expectsResponseBody = (status: number) => status !== 204 && status !== 205;

/** Parameters without a value are left out. */
export function withQueryString(path: string, params: Record<string, unknown>): string {
  const given = Object.entries(params).filter(([, value]) => value !== null && value !== undefined);
  const query = new URLSearchParams(given.map(([name, value]) => [name, String(value)]));
  return given.length > 0 ? `${path}?${query}` : path;
}
