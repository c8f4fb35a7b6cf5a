/*
 * Mails a code to an address and later checks what the reader enters, with the database holding
 * the code's hash and its time of sending. A caller may check with isRight repeatedly, and calls
 * use once the code has served, which removes it and ends its pause.
 */
import type { CloudDatabase } from "../database.ts";
import { drawCode, hashToken } from "../secrets.ts";
import { MailPauses } from "./mail-pauses.ts";
import type { Mailbox } from "./mailbox.ts";

type Purpose = "sign-up" | "recovery";

const LIFETIME_MS = 15 * 60 * 1000;
const WRONG_TRIES = 5;

const subjects: Record<Purpose, string> = {
  "sign-up": "Confirm your email address",
  recovery: "Reset your password",
};

/** Mailed codes that prove ownership of an e-mail address. */
export class MailedCodes {
  readonly #database: CloudDatabase;
  readonly #mailbox: Mailbox;
  readonly #pauses: MailPauses;

  constructor(database: CloudDatabase, mailbox: Mailbox) {
    this.#database = database;
    this.#mailbox = mailbox;
    this.#pauses = new MailPauses(database);
  }

  /** Returns when the next code can be requested. */
  send(purpose: Purpose, email: string): number {
    const now = Date.now();
    const code = drawCode();
    return this.#database.transaction(() => {
      // Comes first because it throws during a pause: the code sent before then stays valid, and
      // no second mail is written.
      const next = this.#pauses.begin(purpose, email, "code");
      this.#database.run("DELETE FROM mailed_codes WHERE sent_at < ?", now - LIFETIME_MS);
      this.#database.run(
        "INSERT OR REPLACE INTO mailed_codes (purpose, email, code_hash, sent_at) VALUES (?, ?, ?, ?)",
        ...[purpose, email, hashToken(code), now],
      );
      this.#mailbox.send({ to: email, subject: subjects[purpose], text: `Your code is ${code}`, code });
      return next;
    });
  }

  /** Checking a code does not use it up. Too many wrong guesses invalidate it. */
  isRight(purpose: Purpose, email: string, code: string): boolean {
    // With tries counted from 0, the fifth wrong guess makes it 5. As 5 < 5 is false, even the
    // right code then finds no row.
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

  /**
   * Checks nothing itself, so isRight has to come before it. With the pause ended, a new code can
   * be requested at once.
   */
  use(purpose: Purpose, email: string): void {
    this.#pauses.end(purpose, email);
    this.#database.run("DELETE FROM mailed_codes WHERE purpose = ? AND email = ?", purpose, email);
  }
}
