import type { ParticipantKey, VaultKeyRecord } from "#shared/cloud/team.ts";
import type { VaultRole } from "#shared/vaults/vault-record.ts";
import type { Account } from "../accounts/accounts.ts";
import type { CloudDatabase } from "../database.ts";
import { canView, type Vault } from "../rights.ts";
import type { Clocks } from "../sync/clocks.ts";
import { noteLostVault } from "../sync/lost-records.ts";
import { Refused } from "../web/refused.ts";

interface Participant {
  id: number;
  vault_id: number;
  user_id: number;
  role: VaultRole;
  email: string;
  full_name: string;
}

/** Who takes part in which vault, with which key. Gained and lost records are noted for the next sync. */
export class Participants {
  readonly #database: CloudDatabase;
  readonly #clocks: Clocks;

  constructor(database: CloudDatabase, clocks: Clocks) {
    this.#database = database;
    this.#clocks = clocks;
  }

  list(vault: Vault): Participant[] {
    return this.#database.all(
      `SELECT participants.id, vault_id, account_id AS user_id, role, email, full_name
       FROM participants JOIN people ON people.id = account_id WHERE vault_id = ? ORDER BY participants.id`,
      vault.id,
    ) as Participant[];
  }

  keysOf(accountId: number): VaultKeyRecord[] {
    const rows = this.#database.all(
      `SELECT key_id, vault_id, role, is_default, encrypted_key, sealed_by
       FROM participants JOIN vaults ON vaults.id = vault_id WHERE account_id = ? AND encrypted_key IS NOT NULL`,
      accountId,
    );
    return rows.map(({ key_id, vault_id, role, is_default, encrypted_key, sealed_by }) => ({
      original_key: key_id,
      vault: vault_id,
      role,
      is_default: Boolean(is_default),
      encrypted_key,
      encrypted_with: { public_key: sealed_by },
    }));
  }

  /** Does nothing for somebody who is there. */
  add(vault: Vault, { encrypted_for, encrypted_key, role }: ParticipantKey, sealer: Account): void {
    if (this.addWithoutKey(vault, encrypted_for, role))
      this.setKey(vault, encrypted_for, encrypted_key, sealer);
  }

  /** Returns whether the participant is new. */
  addWithoutKey(vault: Vault, accountId: number, role: VaultRole): boolean {
    const added = this.#database.run(
      "INSERT OR IGNORE INTO participants (vault_id, account_id, role, readable_since) VALUES (?, ?, ?, ?)",
      ...[vault.id, accountId, role, this.#clocks.tick(accountId)],
    );
    return added > 0;
  }

  setKey(vault: Vault, accountId: number, encryptedKey: string, { keyset }: Account): void {
    if (!keyset) throw Refused.field("error", "Your account has no key pair.");
    this.#database.run(
      "UPDATE participants SET encrypted_key = ?, sealed_by = ? WHERE vault_id = ? AND account_id = ?",
      ...[encryptedKey, JSON.parse(keyset).public_key, vault.id, accountId],
    );
  }

  setRole(vault: Vault, accountId: number, role: VaultRole): void {
    const couldView = this.#canView(vault, accountId);
    const time = this.#clocks.tick(accountId);
    if (couldView && !canView(vault, role)) noteLostVault(this.#database, accountId, vault.id, time);
    this.#database.run(
      `UPDATE participants SET role = ?, readable_since = coalesce(?, readable_since)
       WHERE vault_id = ? AND account_id = ?`,
      ...[role, couldView ? null : time, vault.id, accountId],
    );
  }

  remove(vault: Vault, accountId: number): void {
    if (this.#canView(vault, accountId)) {
      noteLostVault(this.#database, accountId, vault.id, this.#clocks.tick(accountId));
    }
    this.#database.run("DELETE FROM participants WHERE vault_id = ? AND account_id = ?", vault.id, accountId);
  }

  #canView(vault: Vault, accountId: number): boolean {
    const found = this.#database.get(
      "SELECT role FROM participants WHERE vault_id = ? AND account_id = ?",
      ...[vault.id, accountId],
    );
    return found !== undefined && canView(vault, found.role);
  }
}
