import type { Account, Accounts } from "../accounts/accounts.ts";
import { type Deletions, lastDayOf } from "../accounts/deletions.ts";
import type { CloudDatabase } from "../database.ts";
import { drawToken, hashToken } from "../secrets.ts";
import type { Teams } from "../teams/teams.ts";
import { MailPauses } from "./mail-pauses.ts";
import type { Mailbox } from "./mailbox.ts";

type LinkPurpose = "confirm-email" | "delete-account" | "reset-account";

/** What a link does at this moment. */
type LinkAction = LinkPurpose | "free-address";

interface MailedLink {
  purpose: LinkPurpose;
  action: LinkAction;
  account: Account;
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
export const linkTexts: Record<LinkAction, { title: string; text: string; button: string; done: string }> = {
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
  "free-address": {
    title: "Take your address back",
    text: "An account was changed to this address, which was never confirmed: it may have been mistyped. When you take it back, the account keeps its data and goes by its former address again, and you can sign up with yours. If the account is yours and you want to reset it, first confirm the address on a device on which you are still logged in.",
    button: "Take my address back",
    done: "No account has this address any more. You can sign up with it.",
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

  send(purpose: LinkPurpose, account: Account): void {
    const { id, email } = account;
    const token = drawToken();
    const { title, text } = linkTexts[this.#actionNow(purpose, account)];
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

  find(token: string): LinkAction | undefined {
    return this.#find(token)?.action;
  }

  /** The last day of the account's own team, if following the link ends that. */
  lastDayOfTeam(token: string): string | undefined {
    const link = this.#find(token);
    const endsAccount = link?.action === "delete-account" || link?.action === "reset-account";
    if (!endsAccount || !this.#parts.teams.isOwner(link.account.id)) return undefined;
    return lastDayOf(link.account.deleted_at);
  }

  /** Performs the link's action. Returns undefined if the link was already used or has expired. */
  follow(token: string): LinkAction | undefined {
    return this.#database.transaction(() => {
      const link = this.#find(token);
      if (!link) return undefined;
      this.#database.run("DELETE FROM mailed_links WHERE token_hash = ?", hashToken(token));
      this.#pauses.end(link.purpose, link.account.email);
      this.#act(link);
      return link.action;
    });
  }

  canFree(token: string): boolean {
    const link = this.#find(token);
    return link !== undefined && this.#isFreeable(link.account);
  }

  /** For a reader who doesn't know the account: the address is theirs again, and the account's user loses nothing. */
  free(token: string): boolean {
    return this.#database.transaction(() => {
      if (!this.canFree(token)) return false;
      this.#free(this.#find(token)!.account);
      return true;
    });
  }

  #act({ action, account }: MailedLink): void {
    const { accounts, deletions } = this.#parts;
    if (action === "reset-account") deletions.reset(account);
    else if (action === "delete-account") deletions.begin(account);
    else if (action === "free-address") this.#free(account);
    else accounts.confirmAddress(account);
  }

  #free(account: Account): void {
    this.#parts.accounts.chooseAddress(account, account.known_email);
  }

  /** Whether the address was never confirmed, and the account can go by its former one again. */
  #isFreeable({ email, known_email }: Account): boolean {
    return email !== known_email && !this.#parts.accounts.find(known_email);
  }

  /** Anybody can ask for a reset, and whoever reads a mistyped address must not be able to erase the account. */
  #actionNow(purpose: LinkPurpose, account: Account): LinkAction {
    return purpose === "reset-account" && this.#isFreeable(account) ? "free-address" : purpose;
  }

  /** Whoever reads the account's former address has no say in it any more. */
  #find(token: string): MailedLink | undefined {
    const link = this.#database.get(
      `SELECT purpose, account_id FROM mailed_links
       JOIN accounts ON accounts.id = account_id AND accounts.email = mailed_links.email
       WHERE token_hash = ? AND sent_at >= ?`,
      hashToken(token),
      Date.now() - LIFETIME_MS,
    );
    if (!link) return undefined;
    const account = this.#parts.accounts.get(link.account_id);
    return { purpose: link.purpose, action: this.#actionNow(link.purpose, account), account };
  }
}
