import type { CredentialsMode } from "#shared/records/credentials-mode.ts";
import type { Group } from "#shared/records/group.ts";
import type { Host } from "#shared/records/host.ts";
import { sameVault, type VaultConfig, vaultKeyOf } from "#shared/records/vault.ts";
import type { VaultTargetState } from "#shared/vaults/transfer.ts";
import { insidePersonalVault, type Placed } from "#shared/vaults/vault-record.ts";
import type { Store } from "../../storage/store.ts";
import type { TransferCopiesStore } from "./transfer-copies-store.ts";

/** The vault to which a move or copy goes. */
export class TransferTarget {
  readonly vault: VaultConfig;
  readonly isPersonal: boolean;
  readonly #mode: CredentialsMode;
  readonly #defaultTeamKey: number | null | undefined;

  constructor(targetState: VaultTargetState, defaultTeamKey: number | null | undefined) {
    this.isPersonal = insidePersonalVault(targetState);
    const encrypted_with = this.isPersonal ? null : (targetState.encrypted_with ?? defaultTeamKey ?? null);
    this.vault = { is_shared: !this.isPersonal, encrypted_with };
    this.#mode = targetState.credentials_mode ?? "no_credentials_sharing";
    this.#defaultTeamKey = defaultTeamKey;
  }

  get key(): number | null {
    return vaultKeyOf(this.vault);
  }

  holds(record: Placed): boolean {
    return sameVault(record, this.vault, this.#defaultTeamKey);
  }

  /** The mode of a host or group once it is here. One that comes from another vault of the team keeps its own. */
  modeOf(record: Host | Group): CredentialsMode | null {
    if (this.isPersonal) return null;
    if (insidePersonalVault(record)) return this.#mode;
    return record.credentials_mode ?? (this.holds(record) ? "no_credentials_sharing" : this.#mode);
  }

  /** Whether the identities and keys with which a host or group logs in go along. */
  takesCredentialsOf(record: Host | Group): boolean {
    return this.isPersonal || this.modeOf(record) === "credentials_sharing";
  }
}

export interface TransferContext {
  store: Store;
  target: TransferTarget;
  copiesStorage: TransferCopiesStore;
  isSyncingKeys: boolean;
  /** Whether the user may change the vault in which a record lies. */
  canEdit(record: Placed): boolean;
}
