import type {
  ParticipantKey,
  VaultAccess,
  VaultChange,
  VaultKeyRecord,
  VaultList,
} from "#shared/cloud/team.ts";
import type { VaultPermission } from "#shared/vaults/permissions.ts";
import { FORBIDDEN_VAULT_NAMES, type VaultRole } from "#shared/vaults/vault-record.ts";
import type { Account } from "../accounts/accounts.ts";
import type { CloudDatabase } from "../database.ts";
import type { Logs } from "../logs/logs.ts";
import type { Notices } from "../realtime/notices.ts";
import { drawId } from "../record-ids.ts";
import { forbidden, notFound, type Participation, type Rights, type Team, type Vault } from "../rights.ts";
import { Refused } from "../web/refused.ts";
import type { Participants } from "./participants.ts";

const DEFAULT_VAULT_NAME = "Team";

/** The vaults of all teams. Each change checks the asker's rights, is one transaction and is told to the team. */
export class Vaults {
  readonly #database: CloudDatabase;
  readonly #rights: Rights;
  readonly #participants: Participants;
  readonly #notices: Notices;
  readonly #logs: Logs;

  constructor(
    database: CloudDatabase,
    rights: Rights,
    participants: Participants,
    notices: Notices,
    logs: Logs,
  ) {
    this.#database = database;
    this.#rights = rights;
    this.#participants = participants;
    this.#notices = notices;
    this.#logs = logs;
  }

  list(account: Account): VaultList {
    const personal = this.personalLogSetting(account);
    const membership = this.#rights.membership(account.id);
    if (membership && !membership.hasAccess) {
      const { id, name } = this.#defaultOf(membership.team);
      const vault = { id, name, is_default: true, encryption_key_id: null, role: null, pendingAccess: true };
      return { vaults: [vault], participants: [], session_logs_settings: [personal] };
    }
    const own = this.#rights.participations(account.id);
    const keys = new Map(this.#participants.keysOf(account.id).map((key) => [key.vault, key.original_key]));
    return {
      vaults: own.map(({ vault: { id, name, is_default }, role }) => ({
        id,
        name,
        is_default: Boolean(is_default),
        encryption_key_id: keys.get(id) ?? null,
        role,
      })),
      participants: own.flatMap(({ vault }) => this.#participants.list(vault)),
      session_logs_settings: [
        personal,
        ...own.map(({ vault }) => ({ vault_id: vault.id, enabled: Boolean(vault.keeps_logs) })),
      ],
    };
  }

  personalLogSetting(account: Account): { vault_id: null; enabled: boolean } {
    return { vault_id: null, enabled: this.#rights.keepsPersonalLogs(account) };
  }

  setPersonalLogSetting({ id }: Account, enabled: boolean): void {
    this.#database.transaction(() => {
      this.#database.run("INSERT OR REPLACE INTO personal_vaults VALUES (?, ?)", id, Number(enabled));
      if (!enabled) this.#logs.deleteAllAt({ account_id: id, vault_id: null });
    });
    this.#notices.tell([id], "account");
  }

  /** The vault's key comes later, from the owner's device. */
  createDefault(team: Team): void {
    this.#participants.addWithoutKey(this.#insert(team, DEFAULT_VAULT_NAME, true), team.owner_id, "Owner");
  }

  setDefaultKey(owner: Account, encryptedKey: string): VaultKeyRecord {
    const team = this.#rights.requireOwner(owner);
    return this.#change(team.id, () => {
      if (this.#defaultKeyOf(team)) throw Refused.field("error", "There is a key already.");
      this.#participants.setKey(this.#defaultOf(team), owner.id, encryptedKey, owner);
      return this.#defaultKeyOf(team)!;
    });
  }

  create(asker: Account, vaults: { name: string; create_participant_keys: ParticipantKey[] }[]): void {
    const team = this.#rights.requireAccess(asker);
    this.#change(team.id, () => {
      for (const vault of vaults) this.#create(asker, team, vault.name, vault.create_participant_keys);
    });
  }

  update(asker: Account, { id, vault: changes = {}, session_logs_settings: logs }: VaultChange): void {
    const own = this.#requirePart(asker, id);
    const { vault } = own;
    this.#change(vault.team_id, () => {
      const team = this.#rights.requireAccess(asker);
      if (changes.name !== undefined && changes.name !== vault.name) {
        need(own, "editName");
        this.#refuseTakenName(team, changes.name);
        this.#database.run("UPDATE vaults SET name = ? WHERE id = ?", changes.name, id);
      }
      if (logs && logs.enabled !== Boolean(vault.keeps_logs)) {
        need(own, "editVaultSettings");
        this.#database.run("UPDATE vaults SET keeps_logs = ? WHERE id = ?", Number(logs.enabled), id);
        if (!logs.enabled) this.#logs.deleteAllAt({ account_id: null, vault_id: id });
      }
      this.#updateParticipants(asker, team, own, changes);
    });
  }

  delete(asker: Account, vaultId: number): void {
    const own = this.#requirePart(asker, vaultId);
    need(own, "editMembersList");
    this.#change(own.vault.team_id, () => this.destroy(own.vault));
  }

  /** The ids of its records stay taken, or a device that still has one could bring it back. */
  destroy(vault: Vault): void {
    for (const { user_id } of this.#participants.list(vault)) this.#participants.remove(vault, user_id);
    this.#database.run("UPDATE records SET vault_id = NULL, body = NULL WHERE vault_id = ?", vault.id);
    this.#database.run("DELETE FROM vaults WHERE id = ?", vault.id);
  }

  /** Lets a waiting member into the default vault, and into those that the owner has chosen or made for them. */
  grant(owner: Account, { user_id, default_vault, vaults, new_vaults = [] }: VaultAccess): void {
    const team = this.#rights.requireOwner(owner);
    const member = this.#rights.requireTeammate(team, user_id);
    if (member.hasAccess) throw Refused.field("user_id", "This member has access already.");
    this.#change(team.id, () => {
      if (!this.#defaultKeyOf(team)) throw Refused.field("error", "The team's vault has no key yet.");
      const { role = member.role, encrypted_key } = default_vault;
      this.#participants.add(this.#defaultOf(team), { encrypted_for: user_id, encrypted_key, role }, owner);
      for (const { id, ...key } of vaults) {
        this.#participants.add(this.#requirePart(owner, id).vault, { ...key, encrypted_for: user_id }, owner);
      }
      for (const vault of new_vaults) {
        this.#create(owner, team, vault.name, [
          { ...vault.owner, encrypted_for: owner.id, role: "Editor" },
          ...(vault.member ? [{ ...vault.member, encrypted_for: user_id }] : []),
        ]);
      }
    });
  }

  #updateParticipants(
    asker: Account,
    team: Team,
    own: Participation,
    changes: NonNullable<VaultChange["vault"]>,
  ): void {
    const { vault } = own;
    const stored = this.#participants.list(vault);
    for (const { id, role } of changes.change_participants ?? []) {
      const participant = stored.find((each) => each.id === id);
      // A teammate may have removed them meanwhile.
      if (!participant || participant.role === role) continue;
      need(own, "updateMembersRoles");
      refuseUnfitRole(team, vault, participant.user_id, role);
      this.#participants.setRole(vault, participant.user_id, role);
    }
    for (const key of changes.create_participant_keys ?? []) {
      if (stored.some(({ user_id }) => user_id === key.encrypted_for)) continue;
      need(own, "editMembersList");
      this.#add(asker, team, vault, key);
    }
    for (const { id } of changes.delete_participants ?? []) {
      const participant = stored.find((each) => each.id === id);
      if (!participant) continue;
      need(own, "editMembersList");
      // The owner goes on managing every vault.
      if (participant.user_id === team.owner_id) this.#participants.setRole(vault, team.owner_id, "Owner");
      else this.#participants.remove(vault, participant.user_id);
    }
  }

  #create(asker: Account, team: Team, name: string, keys: readonly ParticipantKey[]): void {
    this.#refuseTakenName(team, name);
    if (!keys.some(({ encrypted_for }) => encrypted_for === team.owner_id)) {
      throw Refused.field("create_participant_keys", "The team's owner takes part in every vault.");
    }
    const vault = this.#insert(team, name, false);
    for (const key of keys) this.#add(asker, team, vault, key);
  }

  #add(asker: Account, team: Team, vault: Vault, key: ParticipantKey): void {
    if (!this.#rights.requireTeammate(team, key.encrypted_for).hasAccess) {
      throw Refused.field("create_participant_keys", "This member is still waiting for access.");
    }
    refuseUnfitRole(team, vault, key.encrypted_for, key.role);
    this.#participants.add(vault, key, asker);
  }

  #insert(team: Team, name: string, isDefault: boolean): Vault {
    return this.#database.get(
      "INSERT INTO vaults (team_id, name, is_default, key_id) VALUES (?, ?, ?, ?) RETURNING *",
      ...[team.id, name, Number(isDefault), drawId(this.#database)],
    ) as Vault;
  }

  #refuseTakenName(team: Team, name: string): void {
    const isTaken = this.#database.get("SELECT 1 FROM vaults WHERE team_id = ? AND name = ?", team.id, name);
    if (isTaken || FORBIDDEN_VAULT_NAMES.includes(name)) {
      throw Refused.field("name", "This name is already in use");
    }
  }

  #requirePart({ id }: Account, vaultId: number): Participation {
    const own = this.#rights.participation(id, vaultId);
    if (!own) throw notFound();
    return own;
  }

  #defaultOf(team: Team): Vault {
    return this.#database.get("SELECT * FROM vaults WHERE team_id = ? AND is_default", team.id) as Vault;
  }

  #defaultKeyOf(team: Team): VaultKeyRecord | undefined {
    return this.#participants.keysOf(team.owner_id).find(({ is_default }) => is_default);
  }

  #change<Result>(teamId: number, work: () => Result): Result {
    const result = this.#database.transaction(work);
    this.#notices.tellTeam(teamId);
    return result;
  }
}

function need({ permissions }: Participation, permission: VaultPermission): void {
  if (!permissions.has(permission)) throw forbidden();
}

/** Nobody else can be "Owner", and in the default vault the owner is nothing else. */
function refuseUnfitRole(team: Team, vault: Vault, accountId: number, role: VaultRole): void {
  const isUnfit = accountId === team.owner_id ? vault.is_default && role !== "Owner" : role === "Owner";
  if (isUnfit) throw Refused.field("role", "This role cannot be given to this member.");
}
