import type { Account, Accounts } from "../accounts/accounts.ts";
import { type Deletions, isKeptAfterReset, lastDayOf } from "../accounts/deletions.ts";
import type { CloudDatabase } from "../database.ts";
import { drawToken, hashToken } from "../secrets.ts";
import type { Teams } from "../teams/teams.ts";
import { MailPauses } from "./mail-pauses.ts";
import type { Mailbox } from "./mailbox.ts";

type LinkPurpose = "confirm-email" | "delete-account" | "reset-account";

interface MailedLink {
  purpose: LinkPurpose;
  account_id: number;
  email: string;
}

interface MailedLinksParts {
  database: CloudDatabase;
  mailbox: Mailbox;
  accounts: Accounts;
  teams: Teams;
  deletions: Deletions;
}

const LIFETIME_MS = 24 * 60 * 60 * 1000;

/** What the page behind a link says, before and after its one button is pressed. */
export const linkTexts: Record<LinkPurpose, { title: string; text: string; button: string; done: string }> = {
  "confirm-email": {
    title: "Confirm your email address",
    text: "This address belongs to your Vellmar account.",
    button: "Confirm",
    done: "Your email address is confirmed.",
  },
  "delete-account": {
    title: "Delete your account",
    text: "This logs out all your devices. The account's data stays for 30 days more, in which the service's operator can take the deletion back.",
    button: "Delete account",
    done: "Your account will be deleted, and all your devices are logged out.",
  },
  "reset-account": {
    title: "Reset your account",
    text: "Nobody can open your data without your password. A reset removes your account with all that is stored in it: hosts, keys, snippets, history and session logs. It also logs out all your devices. Then you can sign up anew with the same address. What a device still holds goes to the new account when you log in there, unless you have logged out on it before.",
    button: "Remove all data",
    done: "Your account is removed. You can sign up again.",
  },
};

/** Links in mails, each good for one action. */
export class MailedLinks {
  readonly #database: CloudDatabase;
  readonly #pauses: MailPauses;
  readonly #parts: MailedLinksParts;
  /** The pages' base address; set once the service listens. */
  address = "";

  constructor(parts: MailedLinksParts) {
    this.#database = parts.database;
    this.#pauses = new MailPauses(parts.database);
    this.#parts = parts;
  }

  send(purpose: LinkPurpose, { id, email }: Account): void {
    const token = drawToken();
    const { title, text } = linkTexts[purpose];
    this.#database.transaction(() => {
      this.#pauses.begin(purpose, email, "link");
      this.#database.run("DELETE FROM mailed_links WHERE sent_at < ?", Date.now() - LIFETIME_MS);
      this.#database.run(
        "INSERT INTO mailed_links VALUES (?, ?, ?, ?, ?)",
        ...[hashToken(token), purpose, id, email, Date.now()],
      );
      this.#parts.mailbox.send({ to: email, subject: title, text, link: `${this.address}/mail/${token}` });
    });
  }

  find(token: string): LinkPurpose | undefined {
    return this.#find(token)?.purpose;
  }

  /** The last day of the account's own team, if following the link ends that. */
  lastDayOfTeam(token: string): string | undefined {
    const { accounts, teams } = this.#parts;
    const link = this.#find(token);
    if (!link || link.purpose === "confirm-email" || !teams.isOwner(link.account_id)) return undefined;
    return lastDayOf(accounts.get(link.account_id).deleted_at);
  }

  /** Performs the link's action. Returns undefined if the link was already used or has expired. */
  follow(token: string): LinkPurpose | undefined {
    return this.#database.transaction(() => {
      const link = this.#find(token);
      if (!link) return undefined;
      this.#database.run("DELETE FROM mailed_links WHERE token_hash = ?", hashToken(token));
      this.#pauses.end(link.purpose, link.email);
      this.#act(link, this.#parts.accounts.get(link.account_id));
      return link.purpose;
    });
  }

  /** Whether what the link ends stays for 30 days. */
  isKeptForNow(token: string): boolean {
    const link = this.#find(token);
    if (link?.purpose !== "reset-account") return link?.purpose === "delete-account";
    return isKeptAfterReset(this.#parts.accounts.get(link.account_id));
  }

  /** Whether the address was never confirmed, and the account can go by its former one again. */
  canFree(token: string): boolean {
    const link = this.#find(token);
    if (!link) return false;
    const { email, known_email } = this.#parts.accounts.get(link.account_id);
    return email !== known_email && !this.#parts.accounts.find(known_email);
  }

  /** For a reader who doesn't know the account: the address is theirs again, and the account's user loses nothing. */
  free(token: string): boolean {
    return this.#database.transaction(() => {
      if (!this.canFree(token)) return false;
      const { accounts } = this.#parts;
      const account = accounts.get(this.#find(token)!.account_id);
      accounts.chooseAddress(account, account.known_email);
      return true;
    });
  }

  #act({ purpose }: MailedLink, account: Account): void {
    const { accounts, deletions } = this.#parts;
    if (purpose === "reset-account") deletions.reset(account);
    else if (purpose === "delete-account") deletions.begin(account);
    else accounts.confirmAddress(account);
  }

  /** Whoever reads the account's former address has no say in it any more. */
  #find(token: string): MailedLink | undefined {
    return this.#database.get(
      `SELECT purpose, account_id, accounts.email FROM mailed_links
       JOIN accounts ON accounts.id = account_id AND accounts.email = mailed_links.email
       WHERE token_hash = ? AND sent_at >= ?`,
      hashToken(token),
      Date.now() - LIFETIME_MS,
    ) as MailedLink | undefined;
  }
}
