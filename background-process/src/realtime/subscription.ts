import { EventEmitter } from "node:events";
import type { ClientInfo, RealtimeEvent } from "#shared/cloud/realtime.ts";
import type { RealtimeSocket } from "./realtime-socket.ts";

interface Publication {
  data: string;
  info: ClientInfo;
  vaultId?: number;
}

/** One channel on one connection. It ends with that; nothing is kept for a client that comes back. */
export class Subscription extends EventEmitter<{
  publication: [Publication];
  join: [ClientInfo];
  leave: [ClientInfo];
}> {
  /** The client has left, the service has ended it, or the connection is lost. */
  readonly ended: Promise<void>;
  /** Who this client is to the other subscribers. */
  readonly ownInfo: ClientInfo;
  readonly #socket: RealtimeSocket;
  readonly #channel: string;
  readonly #end = Promise.withResolvers<void>();

  constructor(socket: RealtimeSocket, channel: string, ownInfo: ClientInfo) {
    super();
    this.#socket = socket;
    this.#channel = channel;
    this.ownInfo = ownInfo;
    const take = (event: RealtimeEvent) => this.#take(event);
    socket.on("event", take);
    this.ended = Promise.race([this.#end.promise, socket.closed]).then(() => void socket.off("event", take));
  }

  async publish(data: string, vaultId?: number): Promise<void> {
    await this.#socket.call("publish", { channel: this.#channel, data, vaultId });
  }

  /** The subscribers, this one among them, by client id. */
  async presence(): Promise<Record<string, ClientInfo>> {
    return (await this.#socket.call("presence", { channel: this.#channel })).clients;
  }

  unsubscribe(): void {
    this.removeAllListeners();
    this.#end.resolve();
    // Where the connection is lost, there is nothing to leave.
    this.#socket.call("unsubscribe", { channel: this.#channel }).catch(() => {});
  }

  #take(event: RealtimeEvent): void {
    if (event.event === "notice" || event.channel !== this.#channel) return;
    if (event.event === "unsubscribed") this.#end.resolve();
    else if (event.event === "publication") this.emit("publication", event);
    else this.emit(event.event, event.info);
  }
}
