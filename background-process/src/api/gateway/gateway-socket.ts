/*
 * Carries one gateway exchange over a WebSocket on which both sides send JSON pairs of event name
 * and payload. Incoming events settle promises kept by name, while a lost connection or an error
 * event rejects one shared failure promise, so a waiting caller gets whichever settles first. A
 * caller opens the socket, awaits "connect", then alternates between emitting and awaiting, and
 * closes the socket at the end.
 */
import { WebSocket } from "ws";
import type { z } from "zod";
import { GATEWAY_PATH } from "#shared/cloud/api-endpoints.ts";
import { type GatewayMethod, gatewayFailure, gatewayFrame } from "#shared/cloud/gateway.ts";
import { HttpError, SafeToLogError } from "#shared/errors.ts";
import { closeWhenSilent } from "../close-when-silent.ts";
import type { CloudAddresses } from "../cloud-addresses.ts";
import { mapErrorResponseToAppError, mapStreamErrorToAppError } from "./gateway-errors.ts";

export interface GatewayConnection {
  addresses: CloudAddresses;
  silenceMs: number;
  signal: AbortSignal;
}

/** The socket for one exchange. It sends events and awaits them in turn; the first failure ends the exchange. */
export class GatewaySocket {
  readonly #socket: WebSocket;
  /**
   * Only the first rejection counts. The close that follows an error therefore cannot replace the
   * error's more exact message.
   */
  readonly #failure = Promise.withResolvers<never>();
  readonly #events = new Map<string, PromiseWithResolvers<unknown>>();

  static async open(method: GatewayMethod, { addresses, silenceMs, signal }: GatewayConnection) {
    const address = await addresses.getGateway();
    // An abort during the await above would be missed by a listener that is added afterwards, so
    // it is checked here.
    signal.throwIfAborted();
    const socketAddress = address.replace(/^http/, "ws");
    const socket = new WebSocket(socketAddress + GATEWAY_PATH + method, {
      agent: addresses.agentFor(socketAddress),
      headers: addresses.headersFor(address),
    });
    return new GatewaySocket(socket, silenceMs, signal);
  }

  private constructor(socket: WebSocket, silenceMs: number, signal: AbortSignal) {
    this.#socket = socket;
    // The failure may happen while nothing is awaiting it.
    this.#failure.promise.catch(() => {});
    closeWhenSilent(socket, silenceMs);
    const close = () => socket.terminate();
    signal.addEventListener("abort", close);
    socket.on("open", () => this.#event("connect").resolve(undefined));
    socket.on("message", (data) => this.#take(String(data)));
    socket.on("error", ({ message }) => this.#fail(unreachable(`The gateway cannot be reached: ${message}`)));
    socket.on("close", () => {
      // The signal can outlive this socket and would otherwise keep a reference to it.
      signal.removeEventListener("abort", close);
      this.#fail(unreachable("Connection was closed too soon."));
    });
  }

  /** Waits for an event and validates its payload against the schema. */
  async on<Schema extends z.ZodType>(event: string, schema: Schema): Promise<z.infer<Schema>> {
    // The event stands first in the race, so one that has already arrived is still delivered when
    // the connection closed right after it.
    return schema.parse(await Promise.race([this.#event(event).promise, this.#failure.promise]));
  }

  emit(event: string, payload: object): void {
    this.#socket.send(JSON.stringify([event, payload]));
  }

  close(): void {
    this.#socket.terminate();
  }

  #take(text: string): void {
    // The catch also covers an error event whose own payload does not fit the schema.
    try {
      const [event, payload] = gatewayFrame.parse(JSON.parse(text));
      if (event === "grpc-error-response")
        this.#fail(mapErrorResponseToAppError(gatewayFailure.parse(payload)));
      else if (event === "grpc-stream-error")
        this.#fail(mapStreamErrorToAppError(gatewayFailure.parse(payload)));
      else if (event === "proxy-error") this.#fail(unreachable("The gateway's proxy has failed"));
      else this.#event(event).resolve(payload);
    } catch {
      this.#fail(new SafeToLogError("The gateway has sent something unreadable"));
    }
  }

  #fail(error: Error): void {
    this.#failure.reject(error);
  }

  /**
   * Whichever comes first, the waiting caller or the message, creates the entry, so an early event
   * is not lost. A repeated event of the same name changes nothing, as its promise is already
   * resolved.
   */
  #event(name: string): PromiseWithResolvers<unknown> {
    const event = this.#events.get(name) ?? Promise.withResolvers();
    this.#events.set(name, event);
    return event;
  }
}

const unreachable = (message: string) =>
  new SafeToLogError(message, { cause: HttpError.connectionAborted() });
