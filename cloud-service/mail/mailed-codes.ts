import type { CloudDatabase } from "../database.ts";
import { drawCode, hashToken } from "../secrets.ts";
import { Refused } from "../server/refused.ts";
import type { Mailbox } from "./mailbox.ts";

type Purpose = "sign-up" | "recovery";

const LIFETIME_MS = 15 * 60 * 1000;
const PAUSE_MS = 60 * 1000;
const WRONG_TRIES = 5;

const subjects: Record<Purpose, string> = {
  "sign-up": "Confirm your email address",
  recovery: "Reset your password",
};

/** Codes that prove who reads the mail of an address. */
export class MailedCodes {
  readonly #database: CloudDatabase;
  readonly #mailbox: Mailbox;

  constructor(database: CloudDatabase, mailbox: Mailbox) {
    this.#database = database;
    this.#mailbox = mailbox;
  }

  /** Gives when the next one can be had. */
  send(purpose: Purpose, email: string): number {
    const now = Date.now();
    const former = this.#database.get(
      "SELECT sent_at FROM mailed_codes WHERE purpose = ? AND email = ?",
      purpose,
      email,
    );
    const next = (former?.sent_at ?? 0) + PAUSE_MS;
    if (now < next) {
      const seconds = Math.ceil((next - now) / 1000);
      throw new Refused(429, `A new code can be sent in ${seconds} seconds.`);
    }
    const code = drawCode();
    this.#database.transaction(() => {
      this.#database.run("DELETE FROM mailed_codes WHERE sent_at < ?", now - LIFETIME_MS);
      this.#database.run(
        "INSERT OR REPLACE INTO mailed_codes (purpose, email, code_hash, sent_at) VALUES (?, ?, ?, ?)",
        ...[purpose, email, hashToken(code), now],
      );
      this.#mailbox.send({ to: email, subject: subjects[purpose], text: `Your code is ${code}` });
    });
    return now + PAUSE_MS;
  }

  /** A code can be checked before it is used, and dies of too many wrong ones. */
  isRight(purpose: Purpose, email: string, code: string): boolean {
    const found = this.#database.get(
      "SELECT code_hash FROM mailed_codes WHERE purpose = ? AND email = ? AND sent_at >= ? AND tries < ?",
      ...[purpose, email, Date.now() - LIFETIME_MS, WRONG_TRIES],
    );
    if (found?.code_hash === hashToken(code)) return true;
    this.#database.run(
      "UPDATE mailed_codes SET tries = tries + 1 WHERE purpose = ? AND email = ?",
      purpose,
      email,
    );
    return false;
  }

  use(purpose: Purpose, email: string): void {
    this.#database.run("DELETE FROM mailed_codes WHERE purpose = ? AND email = ?", purpose, email);
  }
}
