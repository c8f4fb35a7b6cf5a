import { createDateTimeFormatter } from "#shared/date-time-format.ts";
import type { CloudDatabase } from "../database.ts";
import type { Mailbox } from "../mail/mailbox.ts";
import type { Rights } from "../rights.ts";
import type { Teams } from "../teams/teams.ts";
import type { Account, Accounts } from "./accounts.ts";
import type { Sessions } from "./sessions.ts";

const KEPT_MS = 30 * 24 * 60 * 60 * 1000;
const dayFormat = createDateTimeFormatter({ dateStyle: "long", timeZone: "UTC" });

/** The day on which an account ends whose deletion was asked for at this time. */
export const lastDayOf = (deletedAt = Date.now()): string => dayFormat.format(deletedAt + KEPT_MS);

interface DeletionsParts {
  database: CloudDatabase;
  accounts: Accounts;
  sessions: Sessions;
  rights: Rights;
  teams: Teams;
  mailbox: Mailbox;
}

/**
 * Accounts that end because their users want it. Each stays for 30 days, in which nobody can log in to it, and the
 * service's operator can take the deletion back. A team ends with its owner's account, and not before.
 */
export class Deletions {
  readonly #parts: DeletionsParts;

  constructor(parts: DeletionsParts) {
    this.#parts = parts;
  }

  begin(account: Account): void {
    const { accounts, sessions, rights, teams } = this.#parts;
    const deleted_at = Date.now();
    accounts.change(account.id, { deleted_at });
    sessions.endAll(account);
    const team = rights.membership(account.id);
    if (team && !team.isOwner) teams.dropAccount(account);
    this.#tellTeamOf(account, (name) => ({
      subject: "Your team will be deleted",
      text: `${account.known_email} has deleted the account to which the Vellmar team "${name}" belongs. On ${lastDayOf(deleted_at)} the team ends, and its vaults with all their records are deleted for everybody. Until then you can go on working, and copy what you need.`,
    }));
  }

  /** Also by the address that the mails to colleagues name, which can be the one before a change. */
  takeBack(email: string): void {
    const { database, accounts } = this.#parts;
    database.transaction(() => {
      const found = database.get(
        `SELECT accounts.id FROM accounts JOIN people ON people.id = accounts.id WHERE accounts.deleted_at IS NOT NULL
         AND (accounts.email = ?1 OR people.email = ?1 COLLATE NOCASE) ORDER BY accounts.email = ?1 DESC`,
        email,
      );
      if (!found) throw new Error(`No account with the address ${email} is being deleted.`);
      const account = accounts.get(found.id);
      accounts.change(account.id, { deleted_at: null });
      this.#tellTeamOf(account, (name) => ({
        subject: "Your team stays",
        text: `${account.known_email} has kept the account to which the Vellmar team "${name}" belongs. The team goes on with all its vaults.`,
      }));
    });
  }

  removeDue(): void {
    const { database, accounts, teams } = this.#parts;
    database.transaction(() => {
      for (const { id } of database.all(
        "SELECT id FROM accounts WHERE deleted_at < ?",
        Date.now() - KEPT_MS,
      )) {
        teams.dropAccount(accounts.get(id));
        accounts.remove(id);
      }
    });
  }

  #tellTeamOf({ id }: Account, write: (teamName: string) => { subject: string; text: string }): void {
    const { accounts, rights, mailbox } = this.#parts;
    const membership = rights.membership(id);
    if (!membership?.isOwner) return;
    const { team } = membership;
    for (const colleague of rights.membersOf(team.id).filter((memberId) => memberId !== id)) {
      mailbox.send({ to: accounts.get(colleague).email, ...write(team.name) });
    }
  }
}
