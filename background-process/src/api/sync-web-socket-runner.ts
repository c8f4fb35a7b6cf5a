/*
 * Pushes changes over a socket of their own and returns the service's answer. Opening the socket
 * sends the login, the login's reply sends the push, and the messages after that either collect
 * chunks, deliver the final answer or report a failure. All endings settle one promise, of which
 * the first result counts, and the socket is terminated after any of them.
 */
import { randomUUID } from "node:crypto";
import type { Agent } from "node:http";
import { WebSocket } from "ws";
import { SYNC_SOCKET_PATH } from "#shared/cloud/api-endpoints.ts";
import type { PushBody, SyncAnswer } from "#shared/cloud/records.ts";
import { SyncTransportError } from "#shared/errors.ts";
import { logger } from "#shared/logger/logger.ts";
import { closeWhenSilent } from "./close-when-silent.ts";

/**
 * All fields are optional because the text is only checked to be a JSON object.
 */
interface SyncMessage {
  action?: string;
  status?: number;
  set_name?: string;
  payload?: unknown;
}

type Sets = Record<string, unknown[]>;

/** Runs one push over its own socket: it authenticates, sends, and collects the response, which can come in parts. */
export class SyncWebSocketRunner {
  readonly endpoint: string;
  readonly loginPayload: object;
  readonly abortSignal: AbortSignal;
  readonly #connection: { agent?: Agent; silenceMs: number };
  /**
   * Sent with both messages and put on each error, so that a failure can be matched to its
   * request.
   */
  readonly #requestId = randomUUID();

  constructor(
    address: string,
    loginPayload: object,
    abortSignal: AbortSignal,
    connection: { agent?: Agent; silenceMs: number },
  ) {
    this.endpoint = address + SYNC_SOCKET_PATH;
    this.loginPayload = loginPayload;
    this.abortSignal = abortSignal;
    this.#connection = connection;
  }

  async run(body: PushBody, onPartialAnswer?: (sets: SyncAnswer) => unknown): Promise<unknown> {
    const answer = Promise.withResolvers<unknown>();
    // Returns a listener instead of rejecting at once, so one helper serves the abort, error and
    // close events. These failures are ignorable; a status sent by the service goes through
    // fromEvent instead.
    const fail = (message: string) => () =>
      answer.reject(new SyncTransportError({ message, requestId: this.#requestId, ignorable: true }));
    const abort = fail("[SyncWS] Request aborted");
    // An already aborted signal fires no further event, so it needs this check of its own.
    if (this.abortSignal.aborted) abort();

    const socket = new WebSocket(this.endpoint, { agent: this.#connection.agent });
    closeWhenSilent(socket, this.#connection.silenceMs);
    this.abortSignal.addEventListener("abort", abort);
    socket.on("error", fail("[SyncWS] WebSocket error"));
    socket.on("close", fail("[SyncWS] WebSocket connection closed"));
    socket.on("open", () => this.#send(socket, "login", this.loginPayload));

    let collected: Sets = {};
    socket.on("message", (data) => {
      const message = parseMessage(String(data));
      // Tested before the status, so a login reply leads to the push whatever status it carries.
      if (message?.action === "login") {
        this.#send(socket, "sync_diff", body);
      } else if (message?.action === "sync.chunks" && message.set_name && Array.isArray(message.payload)) {
        // A set can arrive in several chunks: [1] and then [3] for "a" become [1, 3].
        collected[message.set_name] = [...(collected[message.set_name] ?? []), ...message.payload];
      } else if (message?.action === "sync_diff" && message.payload) {
        answer.resolve(message.payload);
        // The answer is complete, so later messages are not read. A failure status that follows
        // could otherwise still hand over the collected chunks.
        socket.removeAllListeners("message");
      } else if (message?.status !== undefined && message.status >= 400) {
        const { status } = message;
        // Save the partial response before reporting the failure, whose handling may pull and repair the same
        // collections.
        const sets = collected;
        // Starting afresh keeps a second failure message from handing over the same chunks again.
        collected = {};
        // Being async, this turns an error thrown directly by the callback into a rejection, which
        // the catch below logs. The sync's own error is then reported all the same.
        const save = async () => Object.keys(sets).length > 0 && onPartialAnswer?.(sets as SyncAnswer);
        const error = SyncTransportError.fromEvent({ status, requestId: this.#requestId, payload: message });
        void save()
          .catch((failure) => logger.exception("A part of a sync's answer could not be saved", failure))
          .then(() => answer.reject(error));
      }
    });
    try {
      return await answer.promise;
    } finally {
      this.abortSignal.removeEventListener("abort", abort);
      // The error listener stays attached, because ws reports the end of a socket that is still
      // connecting as an error.
      socket.terminate();
    }
  }

  #send(socket: WebSocket, action: string, payload: object): void {
    socket.send(JSON.stringify({ action, request_id: this.#requestId, payload }));
  }
}

/** A message that is not a JSON object is ignored. */
function parseMessage(text: string): SyncMessage | undefined {
  // Broken JSON, null, numbers and strings all give undefined, which matches no branch of the
  // message listener.
  try {
    const message = JSON.parse(text);
    return typeof message === "object" && message !== null ? message : undefined;
  } catch {
    return undefined;
  }
}
