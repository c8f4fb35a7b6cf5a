import { EventEmitter } from "node:events";
import type { ClientInfo } from "#shared/cloud/realtime.ts";
import { attempt } from "#shared/result.ts";
import { orRaise } from "../encryption/crypto-error.ts";
import type { Cryptor } from "../encryption/cryptor.ts";
import type { Subscription } from "./subscription.ts";

export interface TeamMessage {
  /** As a teammate has written it: the receiver must validate it. */
  message: unknown;
  /** The sender, as the service knows them. */
  info: ClientInfo;
  /** Set when only those who may view this vault have got it. */
  vaultId: number | undefined;
}

/** Messages among the team's devices, sealed with the key of its default vault. The sender gets its own, too. */
export class TeamChannel extends EventEmitter<{
  message: [TeamMessage];
  join: [ClientInfo];
  leave: [ClientInfo];
}> {
  /** Who this device is to the others. */
  readonly ownInfo: ClientInfo;
  readonly #subscription: Subscription;
  readonly #cryptor: Cryptor;

  constructor(subscription: Subscription, cryptor: Cryptor) {
    super();
    this.#subscription = subscription;
    this.#cryptor = cryptor;
    this.ownInfo = subscription.ownInfo;
    subscription.on("join", (info) => this.emit("join", info));
    subscription.on("leave", (info) => this.emit("leave", info));
    subscription.on("publication", ({ data, info, vaultId }) => {
      const opened = attempt(() => JSON.parse(orRaise(cryptor.decrypt(data))));
      if (opened.ok) this.emit("message", { message: opened.value, info, vaultId });
    });
  }

  /** With a vault's id, the service passes it only to those who may view that vault, and refuses a sender who may not. */
  async publish(message: unknown, vaultId?: number): Promise<void> {
    await this.#subscription.publish(orRaise(this.#cryptor.encrypt(JSON.stringify(message))), vaultId);
  }
}
