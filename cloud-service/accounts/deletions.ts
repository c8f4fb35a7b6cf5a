import { createDateTimeFormatter } from "#shared/date-time-format.ts";
import type { CloudDatabase } from "../database.ts";
import type { Mailbox } from "../mail/mailbox.ts";
import type { Rights } from "../rights.ts";
import type { Teams } from "../teams/teams.ts";
import type { Account, Accounts } from "./accounts.ts";
import type { Sessions } from "./sessions.ts";

const KEPT_MS = 30 * 24 * 60 * 60 * 1000;
const dayFormat = createDateTimeFormatter({ dateStyle: "long", timeZone: "UTC" });

/** The day on which an account ends whose deletion was asked for at this time, by default now. */
export const lastDayOf = (deletedAt?: number | null): string =>
  dayFormat.format((deletedAt ?? Date.now()) + KEPT_MS);

interface DeletionsParts {
  database: CloudDatabase;
  accounts: Accounts;
  sessions: Sessions;
  rights: Rights;
  teams: Teams;
  mailbox: Mailbox;
}

/** Whoever reads an address that was never confirmed may be a stranger, so what they reset can be taken back. */
export const isKeptAfterReset = ({ is_email_confirmed }: Account): boolean => !is_email_confirmed;

/** An address that nobody else has or reads. */
const freeAddressOf = ({ id }: Account): string => `former-account-${id}@removed.invalid`;

/**
 * Accounts that end because their users want it. A deleted one stays for 30 days, in which nobody can log in to it, and
 * the service's operator can take the deletion back. One that is reset goes at once, unless its address was never
 * confirmed. In all cases, the people of an owner's team keep that for the 30 days.
 */
export class Deletions {
  readonly #parts: DeletionsParts;

  constructor(parts: DeletionsParts) {
    this.#parts = parts;
  }

  begin(account: Account): void {
    const { accounts, sessions, teams } = this.#parts;
    // Each of several mails has a link, and the team was told a day.
    if (account.deleted_at !== null) return;
    accounts.change(account.id, { deleted_at: Date.now() });
    sessions.endAll(account);
    if (teams.isOwner(account.id)) this.#announceEndOfTeam(account);
    else teams.dropAccount(account);
  }

  /** The account's address is free at once. */
  reset(account: Account): void {
    const { database, accounts, sessions, teams } = this.#parts;
    if (isKeptAfterReset(account)) {
      const former = account.known_email;
      // Its user can sign up anew with the same provider.
      database.run("DELETE FROM sign_on_identities WHERE account_id = ?", account.id);
      // An account that has never changed its address has that itself, and leaves it, too.
      accounts.chooseAddress(account, accounts.find(former) ? freeAddressOf(account) : former);
      sessions.endAllForReset(account);
      this.begin(account);
      return;
    }
    if (teams.hasColleagues(account)) {
      if (account.deleted_at === null) this.#announceEndOfTeam(account);
      teams.handOver(account, accounts.createStandIn(account, account.deleted_at ?? Date.now()));
    } else {
      teams.dropAccount(account);
    }
    sessions.endAllForReset(account);
    accounts.remove(account.id);
  }

  /**
   * Also finds the account by the address that the mails to colleagues name, which can be the one before a change. Returns
   * the address with which the user can log in.
   */
  takeBack(email: string): string {
    const { database, accounts } = this.#parts;
    return database.transaction(() => {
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
      return account.email;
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

  #announceEndOfTeam(account: Account): void {
    this.#tellTeamOf(account, (name) => ({
      subject: "Your team will be deleted",
      text: `${account.known_email} has deleted the account to which the Vellmar team "${name}" belongs. On ${lastDayOf()} the team ends, and its vaults with all their records are deleted for everybody. Until then you can go on working, and copy what you need.`,
    }));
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
