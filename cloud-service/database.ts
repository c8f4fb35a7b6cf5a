/*
 * Keeps the service's data in one SQLite file and gives the rest of the service a small,
 * synchronous way to query it. Opening a CloudDatabase creates the folder and file if needed, sets
 * the journal mode and runs the joined table scripts, so a caller that gets an object can query at
 * once. Queries go through get, all and run, which share one cache of prepared statements keyed by
 * their SQL text. Code whose writes belong together wraps them in transaction, and such calls may
 * be nested.
 */
import { chmodSync, existsSync, mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { DatabaseSync, type SQLInputValue, type StatementSync } from "node:sqlite";
import { formerAddressTables } from "./accounts/former-addresses.ts";
import { keyloomTables } from "./keyloom/keyloom-tables.ts";
import { logTables } from "./logs/log-tables.ts";
import { hostIdsTable } from "./signalling/host-ids.ts";
import { answerMarksTable } from "./sync/answer-marks.ts";
import { historyTables } from "./sync/history-tables.ts";
import { recordTables } from "./sync/record-tables.ts";
import { teamTables } from "./teams/team-tables.ts";

/**
 * Values are bound in order to the placeholders of a query, so their order has to match the SQL
 * text.
 */
type Values = SQLInputValue[];
// biome-ignore lint/suspicious/noExplicitAny: each query names the columns that it reads
type Row = Record<string, any>;

/** All data of the service. Records are stored encrypted, passwords as verifiers, and tokens and codes as hashes. */
const schema = `
  CREATE TABLE IF NOT EXISTS accounts (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    email TEXT NOT NULL UNIQUE COLLATE NOCASE,
    is_email_confirmed INTEGER NOT NULL,
    full_name TEXT NOT NULL DEFAULT '',
    registered_at INTEGER NOT NULL,
    encryption_schema TEXT NOT NULL DEFAULT 'v5',
    features TEXT NOT NULL DEFAULT '{}',
    settings TEXT NOT NULL,
    identifier TEXT NOT NULL,
    srp_salt TEXT NOT NULL,
    verifier TEXT NOT NULL,
    salt TEXT NOT NULL,
    hmac_salt TEXT NOT NULL,
    keyset TEXT,
    totp_secret TEXT,
    new_totp_secret TEXT,
    deleted_at INTEGER,
    clock INTEGER NOT NULL DEFAULT 0
  ) STRICT;
  CREATE TABLE IF NOT EXISTS devices (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
    token TEXT NOT NULL,
    record TEXT NOT NULL,
    active_at INTEGER NOT NULL,
    UNIQUE (account_id, token)
  ) STRICT;
  CREATE TABLE IF NOT EXISTS sessions (
    token_hash TEXT PRIMARY KEY,
    device_id INTEGER NOT NULL UNIQUE REFERENCES devices ON DELETE CASCADE
  ) STRICT;
  CREATE TABLE IF NOT EXISTS reset_sessions (
    token_hash TEXT PRIMARY KEY
  ) STRICT;
  CREATE TABLE IF NOT EXISTS security_tokens (
    token_hash TEXT PRIMARY KEY,
    account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
    expires_at INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE IF NOT EXISTS wrong_tries (
    account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
    secret TEXT NOT NULL,
    guesser TEXT NOT NULL,
    at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS wrong_tries_of ON wrong_tries (account_id, secret, guesser, at);
  CREATE TABLE IF NOT EXISTS spent_codes (
    account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
    code_hash TEXT NOT NULL,
    at INTEGER NOT NULL,
    PRIMARY KEY (account_id, code_hash)
  ) STRICT;
  CREATE TABLE IF NOT EXISTS mail_pauses (
    purpose TEXT NOT NULL,
    email TEXT NOT NULL COLLATE NOCASE,
    ends_at INTEGER NOT NULL,
    PRIMARY KEY (purpose, email)
  ) STRICT;
  CREATE TABLE IF NOT EXISTS email_preferences (
    account_id INTEGER PRIMARY KEY REFERENCES accounts ON DELETE CASCADE,
    preferences TEXT NOT NULL
  ) STRICT;
  CREATE TABLE IF NOT EXISTS survey_answers (
    account_id INTEGER PRIMARY KEY REFERENCES accounts ON DELETE CASCADE
  ) STRICT;
  CREATE TABLE IF NOT EXISTS generated_commands (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
    command_hash TEXT NOT NULL,
    executions INTEGER NOT NULL DEFAULT 0,
    UNIQUE (account_id, command_hash)
  ) STRICT;
  CREATE TABLE IF NOT EXISTS sign_on_identities (
    issuer TEXT NOT NULL,
    subject TEXT NOT NULL,
    account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
    PRIMARY KEY (issuer, subject)
  ) STRICT;
  CREATE INDEX IF NOT EXISTS sign_on_identities_of ON sign_on_identities (account_id);
  CREATE TABLE IF NOT EXISTS sign_on_tickets (
    token_hash TEXT PRIMARY KEY,
    is_enterprise INTEGER NOT NULL,
    issuer TEXT NOT NULL,
    subject TEXT NOT NULL,
    email TEXT NOT NULL,
    expires_at INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE IF NOT EXISTS solved_captchas (
    token_hash TEXT PRIMARY KEY,
    email TEXT NOT NULL COLLATE NOCASE,
    expires_at INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE IF NOT EXISTS mailed_codes (
    purpose TEXT NOT NULL,
    email TEXT NOT NULL COLLATE NOCASE,
    code_hash TEXT NOT NULL,
    sent_at INTEGER NOT NULL,
    tries INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (purpose, email)
  ) STRICT;
  CREATE TABLE IF NOT EXISTS mailed_links (
    token_hash TEXT PRIMARY KEY,
    purpose TEXT NOT NULL,
    account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE,
    email TEXT NOT NULL,
    sent_at INTEGER NOT NULL
  ) STRICT;
`;

/**
 * The scripts are joined without a separator, so each must end its last statement with a
 * semicolon. They run at every opening and therefore have to tolerate tables that exist. IF NOT
 * EXISTS leaves an existing table as it is: a column added to a script does not reach a database
 * file that already has the table.
 */
const allTables = [
  schema,
  hostIdsTable,
  teamTables,
  keyloomTables,
  formerAddressTables,
  recordTables,
  answerMarksTable,
  historyTables,
  logTables,
].join("");

/** The service's database file. A transaction's writes are on disk when it returns. */
export class CloudDatabase {
  readonly #connection: DatabaseSync;
  /**
   * Grows by one entry for each distinct SQL text and is never emptied. Pass changing values as
   * parameters, because building them into the text would add a statement per value.
   */
  readonly #statements = new Map<string, StatementSync>();

  constructor(path: string) {
    // The mode applies to folders that this call creates; a folder that exists keeps its own.
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    // Waits up to 5,000 ms for a lock that another connection holds, such as the operator's
    // command running beside the service. Foreign keys are enforced by default here, and the ON
    // DELETE CASCADE clauses depend on that.
    this.#connection = new DatabaseSync(path, { timeout: 5000 });
    // Opening creates the file, so its mode can be set no earlier. It comes before the switch to
    // WAL because SQLite gives the files beside the database the same permissions.
    chmodSync(path, 0o600);
    // The journal mode cannot change inside a transaction, so this stays outside the one below.
    // With FULL, the log is synced at each commit, which is what makes a returned transaction
    // durable.
    this.#connection.exec("PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL");
    try {
      // Either all tables are made or none. The write lock also keeps two processes that open a
      // new file from creating tables at the same time.
      this.transaction(() => this.#connection.exec(allTables));
    } catch (error) {
      // The caller gets no object when the constructor throws, so nobody else could close the
      // connection.
      this.close();
      throw error;
    }
  }

  get(sql: string, ...values: Values): Row | undefined {
    return this.#prepare(sql).get(...values);
  }

  all(sql: string, ...values: Values): Row[] {
    return this.#prepare(sql).all(...values);
  }

  /** Returns the number of changed rows. */
  run(sql: string, ...values: Values): number {
    // SQLite may report the count as a number or a bigint. Rows removed by a cascade are not
    // counted.
    return Number(this.#prepare(sql).run(...values).changes);
  }

  /**
   * The work has to be synchronous: a promise would be returned at its first await, and the commit
   * would then come before the rest of its writes.
   */
  transaction<Result>(work: () => Result): Result {
    // A nested call joins the outer transaction and commits nothing itself. If the outer work
    // catches an error from it, the writes made before that error remain part of the outer
    // transaction.
    if (this.#connection.isTransaction) return work();
    // IMMEDIATE takes the write lock before anything is read, so waiting for another writer
    // happens here and not halfway through the work.
    this.#connection.exec("BEGIN IMMEDIATE");
    try {
      const result = work();
      this.#connection.exec("COMMIT");
      return result;
    } catch (error) {
      // SQLite ends the transaction itself after some errors. A ROLLBACK would then throw and hide
      // the first error.
      if (this.#connection.isTransaction) this.#connection.exec("ROLLBACK");
      throw error;
    }
  }

  close(): void {
    this.#connection.close();
  }

  #prepare(sql: string): StatementSync {
    const statement = this.#statements.get(sql) ?? this.#connection.prepare(sql);
    this.#statements.set(sql, statement);
    return statement;
  }
}

const fileIn = (folder: string) => join(folder, "cloud.sqlite");

/**
 * Looks without opening, since opening would create the folder and the file.
 */
export const hasDatabaseIn = (folder: string) => existsSync(fileIn(folder));
export const openDatabaseIn = (folder: string) => new CloudDatabase(fileIn(folder));
