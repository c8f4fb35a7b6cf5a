import { Allowance } from "#shared/sharing/allowance.ts";
import { networkOf } from "../web/client-network.ts";
import type { ClientSocket } from "../web/client-socket.ts";

/** A class that joins at once stays below this, and a host hardly notices so many wrong passwords. */
const MOST_IN_A_MINUTE = 60;
/** A list of more senders is tidied. */
const MANY_SENDERS = 1000;

interface Sender {
  client: Pick<ClientSocket, "address">;
  /** Unknown for a guest without an account. */
  accountId: number | undefined;
}

/**
 * Limits how often anybody asks one host to be let in. Each account has a count of its own, and so has each network for
 * guests without one: a stranger who keeps asking locks out nobody else.
 */
export class Knocks {
  readonly #allowances = new Map<string, Allowance>();

  allows({ client, accountId }: Sender): boolean {
    const sender = accountId === undefined ? `network ${networkOf(client.address)}` : `account ${accountId}`;
    const allowance = this.#allowances.get(sender) ?? this.#add(sender);
    return allowance.spend(1);
  }

  #add(sender: string): Allowance {
    if (this.#allowances.size >= MANY_SENDERS) {
      for (const [id, { isWhole }] of this.#allowances) if (isWhole) this.#allowances.delete(id);
    }
    const allowance = new Allowance(MOST_IN_A_MINUTE);
    this.#allowances.set(sender, allowance);
    return allowance;
  }
}
