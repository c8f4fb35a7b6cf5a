import { getVaultPermissions, type VaultPermissions } from "#shared/vaults/permissions.ts";
import { isOtherVault, type VaultRole } from "#shared/vaults/vault-record.ts";
import type { Account } from "./accounts/accounts.ts";
import type { CloudDatabase } from "./database.ts";
import { Refused } from "./web/refused.ts";

export interface Team {
  id: number;
  owner_id: number;
  name: string;
  two_factor_auth: number;
  realtime_collaboration: number;
  /** Both are set for a department; the location is JSON. */
  enterprise_id: number | null;
  location: string | null;
}

/** One account's place in its team. */
export interface Membership {
  team: Team;
  /** In the default vault; for somebody who waits, the one that they were invited with. */
  role: VaultRole;
  isOwner: boolean;
  /** Whether they take part in the default vault. */
  hasAccess: boolean;
}

export interface Vault {
  id: number;
  team_id: number;
  name: string;
  is_default: number;
  key_id: number;
  keeps_logs: number;
}

/** One account's part in one vault. */
export interface Participation {
  vault: Vault;
  role: VaultRole;
  permissions: VaultPermissions;
  /** Whether they get the vault's records, and from which time of the team's clock on. */
  canView: boolean;
  readableSince: number;
}

export const canView = ({ id, is_default }: Vault, role: VaultRole): boolean =>
  !isOtherVault({ id, isDefault: Boolean(is_default), role });

export const notFound = () => new Refused(404, "Not found.");
export const forbidden = () => new Refused(403, "You do not have permission to do this.");

/** Who is in which team and vault, and may do what there. It reads anew for every question. */
export class Rights {
  readonly #database: CloudDatabase;

  constructor(database: CloudDatabase) {
    this.#database = database;
  }

  membership(accountId: number): Membership | undefined {
    const row = this.#database.get(
      `SELECT teams.*, joined_as, participants.role FROM team_members
       JOIN teams ON teams.id = team_members.team_id
       JOIN vaults ON vaults.team_id = teams.id AND is_default
       LEFT JOIN participants ON vault_id = vaults.id AND participants.account_id = team_members.account_id
       WHERE team_members.account_id = ?`,
      accountId,
    );
    if (!row) return undefined;
    const { joined_as, role, ...team } = row;
    const isOwner = team.owner_id === accountId;
    return { team: team as Team, role: role ?? joined_as, isOwner, hasAccess: role !== null };
  }

  /** Returns the team of somebody who has access to it. */
  requireAccess({ id }: Account): Team {
    const membership = this.membership(id);
    if (!membership?.hasAccess) throw forbidden();
    return membership.team;
  }

  requireOwner({ id }: Account): Team {
    const membership = this.membership(id);
    if (!membership?.isOwner) throw forbidden();
    return membership.team;
  }

  /** Somebody in another team is not told from nobody. */
  requireTeammate(team: Team, accountId: number): Membership {
    const membership = this.membership(accountId);
    if (membership?.team.id !== team.id) throw notFound();
    return membership;
  }

  lacksSecondFactor({ id, totp_secret }: Account): boolean {
    return totp_secret === null && Boolean(this.membership(id)?.team.two_factor_auth);
  }

  requireSecondFactor(account: Account): void {
    if (this.lacksSecondFactor(account)) throw new Refused(403, "Your team requires two-factor sign-in.");
  }

  keepsPersonalLogs({ id }: Account): boolean {
    const found = this.#database.get("SELECT keeps_logs FROM personal_vaults WHERE account_id = ?", id);
    return Boolean(found?.keeps_logs ?? true);
  }

  /** The accounts of everybody in the team, waiting or not. */
  membersOf(teamId: number): number[] {
    return this.#database
      .all("SELECT account_id FROM team_members WHERE team_id = ?", teamId)
      .map(({ account_id }) => account_id);
  }

  /** The default vault first. */
  participations(accountId: number): Participation[] {
    const rows = this.#database.all(
      `SELECT vaults.*, role, readable_since, owner_id FROM participants
       JOIN vaults ON vaults.id = vault_id JOIN teams ON teams.id = team_id
       WHERE account_id = ? ORDER BY vaults.id`,
      accountId,
    );
    return rows.map(({ role, readable_since, owner_id, ...fields }) => {
      const vault = fields as Vault;
      const members = [{ user_id: accountId, role }];
      const permissions = getVaultPermissions(
        { id: vault.id, isDefault: Boolean(vault.is_default), members },
        accountId,
        owner_id === accountId,
      );
      return { vault, role, permissions, canView: canView(vault, role), readableSince: readable_since };
    });
  }

  participation(accountId: number, vaultId: number): Participation | undefined {
    return this.participations(accountId).find(({ vault }) => vault.id === vaultId);
  }

  /** The accounts that get the vault's records. */
  readersOf(vaultId: number): number[] {
    return this.#database
      .all(
        "SELECT vaults.*, account_id, role FROM participants JOIN vaults ON vaults.id = vault_id WHERE vault_id = ?",
        vaultId,
      )
      .filter((row) => canView(row as Vault, row.role))
      .map(({ account_id }) => account_id);
  }
}
