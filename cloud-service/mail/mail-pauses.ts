import type { CloudDatabase } from "../database.ts";
import { Refused } from "../web/refused.ts";

const PAUSE_MS = 60 * 1000;

/** An address gets one mail of a kind in a minute, so that nobody can flood it through the service. */
export class MailPauses {
  readonly #database: CloudDatabase;

  constructor(database: CloudDatabase) {
    this.#database = database;
  }

  /** Refuses during a pause, else begins one and gives its end. `what` names the mail's content in the refusal. */
  begin(purpose: string, email: string, what: "code" | "link" | "invitation"): number {
    const now = Date.now();
    this.#database.run("DELETE FROM mail_pauses WHERE ends_at <= ?", now);
    const pause = this.#database.get(
      "SELECT ends_at FROM mail_pauses WHERE purpose = ? AND email = ?",
      ...[purpose, email],
    );
    if (pause) {
      const seconds = Math.ceil((pause.ends_at - now) / 1000);
      throw new Refused(429, `A new ${what} can be sent in ${seconds} seconds.`);
    }
    this.#database.run("INSERT INTO mail_pauses VALUES (?, ?, ?)", purpose, email, now + PAUSE_MS);
    return now + PAUSE_MS;
  }

  /** The reader has acted on the mail, so it was wanted. */
  end(purpose: string, email: string): void {
    this.#database.run("DELETE FROM mail_pauses WHERE purpose = ? AND email = ?", purpose, email);
  }
}
