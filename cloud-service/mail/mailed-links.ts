import type { Account, Accounts } from "../accounts/accounts.ts";
import type { Sessions } from "../accounts/sessions.ts";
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
    text: "All data of the account will be removed in 30 days.",
    button: "Delete account",
    done: "Your account will be deleted in 30 days.",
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
  readonly #mailbox: Mailbox;
  readonly #pauses: MailPauses;
  readonly #accounts: Accounts;
  readonly #sessions: Sessions;
  readonly #teams: Teams;
  /** The pages' base address; set once the service listens. */
  address = "";

  constructor(
    database: CloudDatabase,
    mailbox: Mailbox,
    accounts: Accounts,
    sessions: Sessions,
    teams: Teams,
  ) {
    this.#database = database;
    this.#mailbox = mailbox;
    this.#pauses = new MailPauses(database);
    this.#accounts = accounts;
    this.#sessions = sessions;
    this.#teams = teams;
  }

  send(purpose: LinkPurpose, account: Account): void {
    const { id } = account;
    const email = purpose === "confirm-email" ? this.#accounts.chosenAddressOf(account) : account.email;
    const token = drawToken();
    const { title, text } = linkTexts[purpose];
    this.#database.transaction(() => {
      this.#pauses.begin(purpose, email, "link");
      this.#database.run("DELETE FROM mailed_links WHERE sent_at < ?", Date.now() - LIFETIME_MS);
      this.#database.run(
        "INSERT INTO mailed_links VALUES (?, ?, ?, ?, ?)",
        ...[hashToken(token), purpose, id, email, Date.now()],
      );
      this.#mailbox.send({ to: email, subject: title, text, link: `${this.address}/mail/${token}` });
    });
  }

  /** For a change of the address: whoever reads the former one has no say in the account any more. */
  revokeAll({ id }: Account): void {
    this.#database.run("DELETE FROM mailed_links WHERE account_id = ?", id);
  }

  find(token: string): LinkPurpose | undefined {
    return this.#find(token)?.purpose;
  }

  /** Whether following the link removes the account of a team's owner. */
  endsTeam(token: string): boolean {
    const link = this.#find(token);
    return link !== undefined && link.purpose !== "confirm-email" && this.#teams.isOwner(link.account_id);
  }

  /** Performs the link's action. Returns undefined if the link was already used or has expired. */
  follow(token: string): LinkPurpose | undefined {
    return this.#database.transaction(() => {
      const link = this.#find(token);
      if (!link) return undefined;
      this.#database.run("DELETE FROM mailed_links WHERE token_hash = ?", hashToken(token));
      this.#pauses.end(link.purpose, link.email);
      this.#act(link, this.#accounts.get(link.account_id));
      return link.purpose;
    });
  }

  #act({ purpose, email }: MailedLink, account: Account): void {
    if (purpose !== "confirm-email") this.#teams.dropAccount(account);
    if (purpose === "reset-account") {
      this.#sessions.endAllForReset(account);
      this.#accounts.remove(account.id);
    } else if (purpose === "delete-account") {
      this.#accounts.change(account.id, { deleted_at: Date.now() });
      this.#sessions.endAll(account);
    } else {
      // Links that have gone to the former address since the change end here.
      if (email !== account.email) this.revokeAll(account);
      this.#accounts.confirmAddress(account.id, email);
    }
  }

  #find(token: string): MailedLink | undefined {
    return this.#database.get(
      "SELECT purpose, account_id, email FROM mailed_links WHERE token_hash = ? AND sent_at >= ?",
      hashToken(token),
      Date.now() - LIFETIME_MS,
    ) as MailedLink | undefined;
  }
}
