import { CancelledByUser, WindowsHelloUnavailable } from "#shared/fido/errors.ts";
import {
  BasicSignMessageSchema,
  type FidoSignMessage,
  isBasicMessage,
  isFidoSignMessage,
  isWindowsHelloSignMessage,
  type SignMessage,
  type SignProgress,
  type SignResult,
} from "#shared/fido/messages.ts";
import type { Link } from "#shared/link/link.ts";

export type SignWithKey = (info: FidoSignMessage["info"]) => Promise<SignResult>;

interface SignRequest {
  message: SignMessage;
  client: Link;
}

/** Signs one request after another, since a key serves one at a time, and tells all clients whose turn it is. */
export class FidoSignServer {
  #sign: SignWithKey;
  #clients = new Set<Link>();
  #signRequestsQueue: SignRequest[] = [];
  #currentProgress: SignProgress = null;

  constructor(sign: SignWithKey) {
    this.#sign = sign;
  }

  /** Resolves when the client has disconnected. */
  async serve(client: Link): Promise<void> {
    this.#clients.add(client);
    client.on<unknown>("sign", (message) => this.#queueMessage(message, client));
    client.on<unknown>("sign.remove", (message) => this.#removeFromQueueMessage(message));
    await client.closed;
    this.#clients.delete(client);
    // The user should not be asked to touch a key for a client that has gone.
    this.#signRequestsQueue = this.#signRequestsQueue.filter((request) => request.client !== client);
  }

  #queueMessage(value: unknown, client: Link): void {
    this.#broadcastProgress();
    const message = BasicSignMessageSchema.safeParse(value);
    if (!message.success) {
      client.emit("reject", new Error(`Invalid sign message: ${message.error.message}`));
      return;
    }
    this.#signRequestsQueue.push({ message: message.data, client });
    if (!this.#currentProgress) void this.#consumeMessages();
  }

  async #consumeMessages(): Promise<void> {
    for (let request = this.#signRequestsQueue.shift(); request; request = this.#signRequestsQueue.shift()) {
      const { message, client } = request;
      this.#currentProgress = { name: message.name, id: message.id };
      this.#broadcastProgress();
      try {
        client.emit("resolve", await this.#consumeMessage(message));
      } catch (error) {
        client.emit("reject", error);
      }
      this.#currentProgress = null;
    }
  }

  async #consumeMessage(message: SignMessage): Promise<SignResult> {
    if (isFidoSignMessage(message)) return this.#sign(message.info);
    if (isWindowsHelloSignMessage(message)) {
      throw new WindowsHelloUnavailable("Webauthn Platform Authenticator not available");
    }
    throw new Error("Unknown kind of sign message");
  }

  #removeFromQueueMessage(message: unknown): void {
    if (!isBasicMessage(message)) return;
    const isRemoved = (request: SignRequest) => request.message.id === message.id;
    const removed = this.#signRequestsQueue.filter(isRemoved);
    this.#signRequestsQueue = this.#signRequestsQueue.filter((request) => !isRemoved(request));
    for (const { client } of removed) client.emit("reject", new CancelledByUser());
  }

  #broadcastProgress(): void {
    for (const client of this.#clients) client.emit("sign.progress", this.#currentProgress);
  }
}
