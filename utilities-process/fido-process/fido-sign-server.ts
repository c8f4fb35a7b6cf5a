import { windowsHello } from "#native/windows-hello/windows-hello.ts";
import { CancelledByUser } from "#shared/fido/errors.ts";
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

/** One use of a device: a signature, a new credential or a look at its details. */
interface Turn {
  asker: NonNullable<SignProgress>;
  client: Link;
  run(): Promise<void>;
  cancel(): void;
}

/** Serves one request after another, since a key serves one at a time, and tells all clients whose turn it is. */
export class FidoSignServer {
  #sign: SignWithKey;
  #clients = new Set<Link>();
  #queue: Turn[] = [];
  #currentProgress: SignProgress = null;

  constructor(sign: SignWithKey) {
    this.#sign = sign;
  }

  /** Resolves when the client has disconnected. */
  async serve(client: Link): Promise<void> {
    this.#clients.add(client);
    client.on<unknown>("sign", (message) => this.#queueMessage(message, client));
    client.on<unknown>("sign.remove", (message) => {
      if (isBasicMessage(message)) this.#cancel(({ asker }) => asker.id === message.id);
    });
    await client.closed;
    this.#clients.delete(client);
    // The user should not be asked to touch a key for a client that has gone.
    this.#cancel((turn) => turn.client === client);
  }

  /** Runs the work when the devices are free. Rejects with `CancelledByUser` if it is removed before that. */
  inTurn<Result>(client: Link, asker: Turn["asker"], work: () => Promise<Result>): Promise<Result> {
    const { promise, resolve, reject } = Promise.withResolvers<Result>();
    this.#queue.push({
      asker,
      client,
      run: () => work().then(resolve, reject),
      cancel: () => reject(new CancelledByUser()),
    });
    if (!this.#currentProgress) void this.#consumeQueue();
    return promise;
  }

  #queueMessage(value: unknown, client: Link): void {
    this.#broadcastProgress();
    const { data: message, error } = BasicSignMessageSchema.safeParse(value);
    if (!message) {
      client.emit("reject", new Error(`Invalid sign message: ${error.message}`));
      return;
    }
    // The answer leaves within the turn, so that it arrives before the progress of the next one.
    const answer = async () => client.emit("resolve", await this.#consumeMessage(message));
    this.inTurn(client, { name: message.name, id: message.id }, answer).catch((failure) =>
      client.emit("reject", failure),
    );
  }

  async #consumeQueue(): Promise<void> {
    for (let turn = this.#queue.shift(); turn; turn = this.#queue.shift()) {
      this.#currentProgress = turn.asker;
      this.#broadcastProgress();
      await turn.run();
      this.#currentProgress = null;
    }
  }

  async #consumeMessage(message: SignMessage): Promise<SignResult> {
    if (isFidoSignMessage(message)) return this.#sign(message.info);
    if (isWindowsHelloSignMessage(message)) {
      return { data: await windowsHello.sign(message.data, message.credentialId) };
    }
    throw new Error("Unknown kind of sign message");
  }

  #cancel(isCancelled: (turn: Turn) => boolean): void {
    const cancelled = this.#queue.filter(isCancelled);
    this.#queue = this.#queue.filter((turn) => !isCancelled(turn));
    for (const turn of cancelled) turn.cancel();
  }

  #broadcastProgress(): void {
    for (const client of this.#clients) client.emit("sign.progress", this.#currentProgress);
  }
}
