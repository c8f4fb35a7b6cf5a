import { DEFAULT_TEAM_VAULT_KEY, vaultKeyOf } from "#shared/records/vault.ts";
import type { Placed } from "#shared/vaults/vault-record.ts";
import type { Participation } from "../rights.ts";

/** Where a record lies. One of a deleted vault lies nowhere. */
export interface Place {
  account_id: number | null;
  vault_id: number | null;
}

export const samePlace = (a: Place, b: Place) => a.account_id === b.account_id && a.vault_id === b.vault_id;

/** Which records one account may read and change, for the length of one request. */
export class Reach {
  readonly accountId: number;
  /** The vaults whose records it gets. */
  readonly vaults: readonly Participation[];

  constructor(accountId: number, participations: readonly Participation[]) {
    this.accountId = accountId;
    this.vaults = participations.filter(({ canView }) => canView);
  }

  get personal(): Place {
    return { account_id: this.accountId, vault_id: null };
  }

  canRead(place: Place): boolean {
    return place.account_id === this.accountId || this.#vaultAt(place) !== undefined;
  }

  canEdit(place: Place): boolean {
    return (
      place.account_id === this.accountId || Boolean(this.#vaultAt(place)?.permissions.has("editVaultData"))
    );
  }

  /** Where a pushed record wants to lie; nothing when the account may not put it there. */
  editablePlaceOf(record: Placed): Place | undefined {
    const key = vaultKeyOf(record);
    if (key === null) return this.personal;
    const found = this.vaults.find(({ vault }) =>
      key === DEFAULT_TEAM_VAULT_KEY ? vault.is_default : vault.key_id === key,
    );
    const place = found && { account_id: null, vault_id: found.vault.id };
    return place && this.canEdit(place) ? place : undefined;
  }

  keyIdAt(place: Place): number | undefined {
    return this.#vaultAt(place)?.vault.key_id;
  }

  #vaultAt({ vault_id }: Place): Participation | undefined {
    return this.vaults.find(({ vault }) => vault.id === vault_id);
  }
}
