import type { TeamSettings } from "#shared/cloud/team.ts";
import type { VaultRole } from "#shared/vaults/vault-record.ts";
import type { Account } from "../accounts/accounts.ts";
import type { CloudDatabase } from "../database.ts";
import type { Notices } from "../realtime/notices.ts";
import type { Rights, Team } from "../rights.ts";
import type { Clocks } from "../sync/clocks.ts";
import { Refused } from "../web/refused.ts";
import type { Participants } from "./participants.ts";
import { vaultContentsOf } from "./vault-contents.ts";
import type { Vaults } from "./vaults.ts";

interface TeamsParts {
  database: CloudDatabase;
  rights: Rights;
  clocks: Clocks;
  participants: Participants;
  vaults: Vaults;
  notices: Notices;
}

/** Makes and ends teams, and lets people in and out. An account is in one team at most. */
export class Teams {
  readonly #parts: TeamsParts;

  constructor(parts: TeamsParts) {
    this.#parts = parts;
  }

  /** An owner who asks again, because the answer was lost, gets their team as it is. */
  create(
    owner: Account,
    settings: TeamSettings & { name: string },
    department: Pick<Team, "enterprise_id" | "location"> = { enterprise_id: null, location: null },
  ): { team: Team; isNew: boolean } {
    const { database, rights, vaults } = this.#parts;
    return database.transaction(() => {
      const membership = rights.membership(owner.id);
      if (membership?.isOwner) return { team: membership.team, isNew: false };
      if (membership) throw alreadyInTeam();
      const team = database.get(
        "INSERT INTO teams (owner_id, name, enterprise_id, location) VALUES (?, ?, ?, ?) RETURNING *",
        ...[owner.id, settings.name, department.enterprise_id, department.location],
      ) as Team;
      this.join(owner, team.id, "Owner");
      vaults.createDefault(team);
      return { team: this.modify(owner, settings), isNew: true };
    });
  }

  modify(owner: Account, { name, two_factor_auth, realtime_collaboration }: TeamSettings): Team {
    const { id } = this.#parts.rights.requireOwner(owner);
    const toFlag = (value: boolean | undefined) => (value === undefined ? null : Number(value));
    this.#parts.notices.tellTeam(id);
    return this.#parts.database.get(
      `UPDATE teams SET name = coalesce(?, name), two_factor_auth = coalesce(?, two_factor_auth),
       realtime_collaboration = coalesce(?, realtime_collaboration) WHERE id = ? RETURNING *`,
      ...[name ?? null, toFlag(two_factor_auth), toFlag(realtime_collaboration), id],
    ) as Team;
  }

  /** A new member waits until the owner has handed them the keys. */
  join({ id, email }: Account, teamId: number, role: VaultRole): void {
    const { database, rights, clocks } = this.#parts;
    database.transaction(() => {
      if (rights.membership(id)) throw alreadyInTeam();
      const isEnding = database.get(
        "SELECT 1 FROM teams JOIN accounts ON accounts.id = owner_id WHERE teams.id = ? AND deleted_at IS NOT NULL",
        teamId,
      );
      // Only its owner could grant access.
      if (isEnding) throw Refused.field("error", "This team is about to end, and takes nobody in any more.");
      database.run(
        "INSERT INTO team_members (account_id, team_id, joined_as) VALUES (?, ?, ?)",
        ...[id, teamId, role],
      );
      database.run("DELETE FROM invitations WHERE team_id = ? AND email = ?", teamId, email);
      database.run("DELETE FROM declined_accounts WHERE account_id = ?", id);
      clocks.align(id, teamId);
    });
    this.#parts.notices.tellTeam(teamId);
  }

  /** The last one to leave is the owner, and the team ends: `knownRecords` are so many as they know to be lost. */
  leave(account: Account, knownRecords = 0): void {
    const { database, rights } = this.#parts;
    database.transaction(() => {
      const membership = rights.membership(account.id);
      if (membership?.isOwner) {
        const { id } = membership.team;
        if (rights.membersOf(id).length > 1) throw ownerStays();
        const { count, text } = vaultContentsOf(database, id);
        if (count > knownRecords) throw Refused.field("error", `The team's vaults still hold ${text}.`);
      }
      this.dropAccount(account);
    });
  }

  remove(owner: Account, accountId: number): void {
    const { rights } = this.#parts;
    const team = rights.requireOwner(owner);
    const { isOwner, hasAccess } = rights.requireTeammate(team, accountId);
    if (isOwner) throw ownerStays();
    if (hasAccess) this.#release(team, accountId);
    else this.#refuse(team, accountId);
  }

  /** Somebody who is in no team any more counts as declined. */
  decline(owner: Account, accountId: number): void {
    const { rights } = this.#parts;
    const team = rights.requireOwner(owner);
    if (!rights.membership(accountId)) return;
    if (rights.requireTeammate(team, accountId).hasAccess)
      throw Refused.field("user_id", "This member has access already.");
    this.#refuse(team, accountId);
  }

  /** Whether the owner has refused the account's last request for access, and not the user withdrawn it. */
  isDeclined({ id }: Account): boolean {
    return this.#parts.database.get("SELECT 1 FROM declined_accounts WHERE account_id = ?", id) !== undefined;
  }

  isOwner(accountId: number): boolean {
    return this.#parts.rights.membership(accountId)?.isOwner === true;
  }

  /** Whether the account's own team would end for somebody else, too. Who waits counts. */
  hasColleagues({ id }: Account): boolean {
    const { rights } = this.#parts;
    const membership = rights.membership(id);
    return membership?.isOwner === true && rights.membersOf(membership.team.id).length > 1;
  }

  /** Puts another account in the owner's place, in all vaults. */
  handOver(owner: Account, { id }: Account): void {
    const { database, rights, notices } = this.#parts;
    const team = rights.requireOwner(owner);
    database.transaction(() => {
      database.run("DELETE FROM team_links WHERE account_id = ?", owner.id);
      database.run("UPDATE team_members SET account_id = ? WHERE account_id = ?", id, owner.id);
      database.run("UPDATE participants SET account_id = ? WHERE account_id = ?", id, owner.id);
      database.run("UPDATE teams SET owner_id = ? WHERE id = ?", id, team.id);
      // The team knows them by the other account now, and its history names who has connected.
      database.run(
        `UPDATE history SET account_id = ?
         WHERE account_id = ? AND vault_id IN (SELECT id FROM vaults WHERE team_id = ?)`,
        ...[id, owner.id, team.id],
      );
    });
    notices.tellTeam(team.id);
  }

  /** Takes an account out of its team. That ends with its owner. */
  dropAccount({ id }: Account): void {
    const { database, rights, vaults } = this.#parts;
    const membership = rights.membership(id);
    if (!membership) return;
    const { team, isOwner } = membership;
    database.transaction(() => {
      if (!isOwner) return this.#release(team, id);
      for (const { vault } of rights.participations(id)) vaults.destroy(vault);
      for (const member of rights.membersOf(team.id)) this.#release(team, member);
      database.run("DELETE FROM teams WHERE id = ?", team.id);
    });
  }

  #refuse(team: Team, accountId: number): void {
    this.#parts.database.transaction(() => {
      this.#release(team, accountId);
      this.#parts.database.run("INSERT OR IGNORE INTO declined_accounts VALUES (?)", accountId);
    });
  }

  #release(team: Team, accountId: number): void {
    const { database, rights, participants, clocks } = this.#parts;
    this.#parts.notices.tellTeam(team.id);
    database.transaction(() => {
      for (const { vault } of rights.participations(accountId)) participants.remove(vault, accountId);
      clocks.align(accountId, team.id);
      database.run("DELETE FROM team_members WHERE account_id = ?", accountId);
    });
  }
}

const ownerStays = () => Refused.field("error", "The owner cannot leave while others are in the team.");
const alreadyInTeam = () => Refused.field("error", "You are in a team already.");
