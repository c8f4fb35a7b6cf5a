import { SIGN_ON_MS } from "#shared/cloud/sign-on.ts";
import type { Account, Accounts } from "../accounts/accounts.ts";
import type { CloudDatabase } from "../database.ts";
import { drawToken, hashToken } from "../secrets.ts";

export const SIGN_ON_EXPIRED = "This sign-in has expired. Go back and start it again.";

/** Whom a provider has vouched for. */
export interface Identity {
  issuer: string;
  subject: string;
  email: string;
}

export interface Ticket extends Identity {
  token_hash: string;
}

/** What a device holds between a sign-on and the proof of the password. */
export class Tickets {
  readonly #database: CloudDatabase;
  readonly #accounts: Accounts;

  constructor(database: CloudDatabase, accounts: Accounts) {
    this.#database = database;
    this.#accounts = accounts;
  }

  issue({ issuer, subject, email }: Identity, isEnterprise: boolean): string {
    const token = drawToken();
    this.#database.run("DELETE FROM sign_on_tickets WHERE expires_at < ?", Date.now());
    this.#database.run(
      "INSERT INTO sign_on_tickets VALUES (?, ?, ?, ?, ?, ?)",
      ...[hashToken(token), Number(isEnterprise), issuer, subject, email, Date.now() + SIGN_ON_MS],
    );
    return token;
  }

  find(token: string, isEnterprise: boolean): Ticket | undefined {
    return this.#database.get(
      "SELECT * FROM sign_on_tickets WHERE token_hash = ? AND is_enterprise = ? AND expires_at >= ?",
      ...[hashToken(token), Number(isEnterprise), Date.now()],
    ) as Ticket | undefined;
  }

  /** The account that this identity has signed in to before, or else the one with its address. */
  findAccount(identity: Identity): Account | undefined {
    return this.#findLinked(identity) ?? this.#accounts.find(identity.email);
  }

  detectAction(identity: Identity): { action: "login" | "link" | "sign-up"; email: string } {
    const linked = this.#findLinked(identity);
    if (linked) return { action: "login", email: linked.email };
    return {
      action: this.#accounts.find(identity.email) ? "link" : "sign-up",
      email: identity.email,
    };
  }

  /** Only once the password is proven: from now on the identity leads to this account, and the ticket is spent. */
  redeem({ issuer, subject, token_hash }: Ticket, account: Account): void {
    this.#database.run(
      "INSERT OR IGNORE INTO sign_on_identities VALUES (?, ?, ?)",
      issuer,
      subject,
      account.id,
    );
    this.#database.run("DELETE FROM sign_on_tickets WHERE token_hash = ?", token_hash);
  }

  #findLinked({ issuer, subject }: Identity): Account | undefined {
    const link = this.#database.get(
      "SELECT account_id FROM sign_on_identities WHERE issuer = ? AND subject = ?",
      ...[issuer, subject],
    );
    return link && this.#accounts.get(link.account_id);
  }
}
