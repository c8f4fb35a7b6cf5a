import type { MemberRole, TeamInviteRecord } from "#shared/cloud/team.ts";
import type { Account, Accounts } from "../accounts/accounts.ts";
import type { CloudDatabase } from "../database.ts";
import { MailPauses } from "../mail/mail-pauses.ts";
import type { Mailbox } from "../mail/mailbox.ts";
import type { Notices } from "../realtime/notices.ts";
import { notFound, type Rights, type Team } from "../rights.ts";
import { drawToken, hashToken } from "../secrets.ts";
import { Refused } from "../web/refused.ts";
import type { Teams } from "./teams.ts";

export const INVITATION_PATH = "/invitation/";
export const TEAM_LINK_PATH = "/join/";

const PAUSE = "invitation";
const LIFETIME_MS = 14 * 24 * 60 * 60 * 1000;
/** Only hashes are kept, so each copy of the team's link is a new one. So many of one person's stay good. */
const KEPT_TEAM_LINKS = 100;

interface Invitation extends TeamInviteRecord {
  team_id: number;
  team_name: string;
}

/** Why pressing the button has or has not made somebody a member. */
export type Acceptance = "joined" | "no-account" | "unconfirmed" | "has-team";

interface InvitationsParts {
  database: CloudDatabase;
  accounts: Accounts;
  rights: Rights;
  teams: Teams;
  notices: Notices;
  mailbox: Mailbox;
  /** Where the service's pages are. */
  links: { address: string };
}

/** Asks people into teams by mail. */
export class Invitations {
  readonly #parts: InvitationsParts;

  constructor(parts: InvitationsParts) {
    this.#parts = parts;
  }

  list({ id }: Account): TeamInviteRecord[] {
    const { database, rights } = this.#parts;
    const membership = rights.membership(id);
    if (!membership?.hasAccess) return [];
    const sql = "SELECT id, email, role FROM invitations WHERE team_id = ? ORDER BY id";
    return database.all(sql, membership.team.id) as TeamInviteRecord[];
  }

  /** An address that has a good link gets no second mail. */
  invite(asker: Account, email: string, role: MemberRole): TeamInviteRecord {
    const { database, rights } = this.#parts;
    const team = rights.requireAccess(asker);
    return database.transaction(() => {
      const invitation = this.#enter(team, email, role);
      const hasLink = database.get(
        "SELECT 1 FROM invitation_links WHERE invitation_id = ? AND sent_at >= ?",
        ...[invitation.id, Date.now() - LIFETIME_MS],
      );
      if (!hasLink) this.#mail(team, invitation);
      return invitation;
    });
  }

  resend(asker: Account, id: number): void {
    const team = this.#parts.rights.requireAccess(asker);
    this.#parts.database.transaction(() => this.#mail(team, this.#require(team, id)));
  }

  withdraw(owner: Account, id: number): void {
    const { database, rights, notices } = this.#parts;
    const team = rights.requireOwner(owner);
    database.run("DELETE FROM invitations WHERE id = ?", this.#require(team, id).id);
    notices.tellTeam(team.id);
  }

  find(token: string): Invitation | undefined {
    return this.#parts.database.get(
      `SELECT invitations.*, teams.name AS team_name FROM invitation_links
       JOIN invitations ON invitations.id = invitation_id JOIN teams ON teams.id = team_id
       WHERE token_hash = ? AND sent_at >= ?`,
      ...[hashToken(token), Date.now() - LIFETIME_MS],
    ) as Invitation | undefined;
  }

  /** The invitation stays good unless somebody has joined by it. */
  accept({ email, team_id, role }: Invitation): Acceptance {
    const { accounts, rights, teams } = this.#parts;
    const account = accounts.find(email);
    if (!account || account.deleted_at !== null) return "no-account";
    // Anybody can sign up under another's address.
    if (!account.is_email_confirmed) return "unconfirmed";
    if (rights.membership(account.id)) return "has-team";
    teams.join(account, team_id, role);
    new MailPauses(this.#parts.database).end(PAUSE, email);
    return "joined";
  }

  /** The link works for as long as its maker is in the team. */
  makeTeamLink(asker: Account): string {
    const { database, rights, links } = this.#parts;
    rights.requireAccess(asker);
    const token = drawToken();
    database.transaction(() => {
      database.run("INSERT INTO team_links VALUES (?, ?)", hashToken(token), asker.id);
      database.run(
        `DELETE FROM team_links WHERE rowid IN
         (SELECT rowid FROM team_links WHERE account_id = ? ORDER BY rowid DESC LIMIT -1 OFFSET ?)`,
        ...[asker.id, KEPT_TEAM_LINKS],
      );
    });
    return links.address + TEAM_LINK_PATH + token;
  }

  findTeamLink(token: string): { makerId?: number; team?: Team } {
    const { database, rights } = this.#parts;
    const link = database.get("SELECT account_id FROM team_links WHERE token_hash = ?", hashToken(token));
    return link ? { makerId: link.account_id, team: rights.membership(link.account_id)?.team } : {};
  }

  inviteByLink(team: Team, email: string): void {
    this.#parts.database.transaction(() => this.#mail(team, this.#enter(team, email, "Editor")));
  }

  /** Returns the address's invitation, which is made if there is none. */
  #enter(team: Team, email: string, role: MemberRole): TeamInviteRecord {
    const { database, notices } = this.#parts;
    const isMember = database.get(
      "SELECT 1 FROM team_members JOIN people ON people.id = account_id WHERE team_id = ? AND email = ? COLLATE NOCASE",
      ...[team.id, email],
    );
    if (isMember) throw Refused.field("email", "This person is in the team already.");
    const sql = "INSERT OR IGNORE INTO invitations (team_id, email, role) VALUES (?, ?, ?)";
    if (database.run(sql, team.id, email, role)) notices.tellTeam(team.id);
    return database.get(
      "SELECT id, email, role FROM invitations WHERE team_id = ? AND email = ?",
      ...[team.id, email],
    ) as TeamInviteRecord;
  }

  /** Refuses within a minute of the last one to this address, whoever has sent that. */
  #mail(team: Team, { id, email }: TeamInviteRecord): void {
    const { database, accounts, mailbox, links } = this.#parts;
    new MailPauses(database).begin(PAUSE, email, "invitation");
    const token = drawToken();
    database.run("DELETE FROM invitation_links WHERE sent_at < ?", Date.now() - LIFETIME_MS);
    database.run("INSERT INTO invitation_links VALUES (?, ?, ?)", hashToken(token), id, Date.now());
    mailbox.send({
      to: email,
      subject: "You are invited to a team",
      text: `You are invited to "${team.name}", the Vellmar team of ${accounts.get(team.owner_id).known_email}.`,
      link: links.address + INVITATION_PATH + token,
    });
  }

  #require(team: Team, id: number): TeamInviteRecord {
    const sql = "SELECT id, email, role FROM invitations WHERE id = ? AND team_id = ?";
    const found = this.#parts.database.get(sql, id, team.id);
    if (!found) throw notFound();
    return found as TeamInviteRecord;
  }
}
