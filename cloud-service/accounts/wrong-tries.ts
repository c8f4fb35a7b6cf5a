import type { CloudDatabase } from "../database.ts";
import { Refused } from "../web/refused.ts";
import type { Account } from "./accounts.ts";

const MOST_TRIES = 5;
const REMEMBERED_MS = 15 * 60 * 1000;

type Secret = "password" | "code";

/**
 * Counts the wrong guesses at one kind of secret, and refuses for a while after too many. With a `guesser`, each has a
 * count of their own, so that a stranger's guesses do not lock out the user.
 */
export class WrongTries {
  readonly #database: CloudDatabase;
  readonly #secret: Secret;

  constructor(database: CloudDatabase, secret: Secret) {
    this.#database = database;
    this.#secret = secret;
  }

  refuseAfterMany({ id }: Account, guesser = ""): void {
    const { tries } = this.#database.get(
      "SELECT count(*) AS tries FROM wrong_tries WHERE account_id = ? AND secret = ? AND guesser = ? AND at > ?",
      ...[id, this.#secret, guesser, Date.now() - REMEMBERED_MS],
    )!;
    if (tries >= MOST_TRIES) throw new Refused(408, "Too many failed attempts. Please try again later.");
  }

  note({ id }: Account, guesser = ""): void {
    this.#database.run("DELETE FROM wrong_tries WHERE at <= ?", Date.now() - REMEMBERED_MS);
    this.#database.run("INSERT INTO wrong_tries VALUES (?, ?, ?, ?)", id, this.#secret, guesser, Date.now());
  }

  forget({ id }: Account, guesser = ""): void {
    this.#database.run(
      "DELETE FROM wrong_tries WHERE account_id = ? AND secret = ? AND guesser = ?",
      ...[id, this.#secret, guesser],
    );
  }

  forgetAll({ id }: Account): void {
    this.#database.run("DELETE FROM wrong_tries WHERE account_id = ? AND secret = ?", id, this.#secret);
  }
}
