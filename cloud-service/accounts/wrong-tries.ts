import type { CloudDatabase } from "../database.ts";
import { Refused } from "../server/refused.ts";
import type { Account } from "./accounts.ts";

const MOST_TRIES = 5;
const REMEMBERED_MS = 15 * 60 * 1000;

type Table = "wrong_passwords" | "wrong_codes";

/** Counts the wrong guesses at one kind of secret, and refuses for a while after too many. */
export class WrongTries {
  readonly #database: CloudDatabase;
  readonly #table: Table;

  constructor(database: CloudDatabase, table: Table) {
    this.#database = database;
    this.#table = table;
  }

  refuseAfterMany({ id }: Account): void {
    const { tries } = this.#database.get(
      `SELECT count(*) AS tries FROM ${this.#table} WHERE account_id = ? AND at > ?`,
      ...[id, Date.now() - REMEMBERED_MS],
    )!;
    if (tries >= MOST_TRIES) throw new Refused(408, "Too many failed attempts. Please try again later.");
  }

  note({ id }: Account): void {
    this.#database.run(`DELETE FROM ${this.#table} WHERE at <= ?`, Date.now() - REMEMBERED_MS);
    this.#database.run(`INSERT INTO ${this.#table} VALUES (?, ?)`, id, Date.now());
  }

  forget({ id }: Account): void {
    this.#database.run(`DELETE FROM ${this.#table} WHERE account_id = ?`, id);
  }
}
