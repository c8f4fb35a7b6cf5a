import { randomUUID } from "node:crypto";
import { SRP_SALT_BYTES } from "#native/libvellmar/srp.ts";
import type { AccountRecord, Salts } from "#shared/cloud/records.ts";
import { toBackendTimeFormat } from "#shared/records/server-time.ts";
import type { CloudDatabase } from "../database.ts";
import type { Notices } from "../realtime/notices.ts";
import { drawId } from "../record-ids.ts";
import { drawSalt } from "../secrets.ts";

export interface Account {
  id: number;
  /** The address that the user has chosen last, confirmed or not. */
  email: string;
  is_email_confirmed: number;
  /** The address by which others know the user: a new one only once it is confirmed. */
  known_email: string;
  full_name: string;
  registered_at: number;
  encryption_schema: "v3" | "v5";
  /** These three are JSON. */
  features: string;
  settings: string;
  keyset: string | null;
  identifier: string;
  srp_salt: string;
  verifier: string;
  salt: string;
  hmac_salt: string;
  totp_secret: string | null;
  new_totp_secret: string | null;
  /** When the owner asked for the account's deletion; the data is removed later. */
  deleted_at: number | null;
  clock: number;
}

type Changes = Partial<Omit<Account, "id" | "known_email">>;

/** The data with which a new account's password will be verified. */
export interface SrpSpecs {
  identifier: string;
  salt: string;
}

const shownToTeammates: readonly (keyof Changes)[] = [
  "email",
  "is_email_confirmed",
  "full_name",
  "totp_secret",
  "keyset",
];

const SELECT_ACCOUNT =
  "SELECT accounts.*, people.email AS known_email FROM accounts JOIN people ON people.id = accounts.id";

const SALT_BYTES = 8;

export const drawSrpSpecs = (): SrpSpecs => ({ identifier: randomUUID(), salt: drawSalt(SRP_SALT_BYTES) });

export const drawSalts = (): Salts => ({ salt: drawSalt(SALT_BYTES), hmac_salt: drawSalt(SALT_BYTES) });

export const timeText = (time = Date.now()) => toBackendTimeFormat(new Date(time));

export class Accounts {
  readonly #database: CloudDatabase;
  readonly #notices: Notices;

  constructor(database: CloudDatabase, notices: Notices) {
    this.#database = database;
    this.#notices = notices;
  }

  get(id: number): Account {
    return this.#database.get(`${SELECT_ACCOUNT} WHERE accounts.id = ?`, id) as Account;
  }

  find(email: string): Account | undefined {
    return this.#database.get(`${SELECT_ACCOUNT} WHERE accounts.email = ?`, email) as Account | undefined;
  }

  /**
   * For a log-in with the password, and nothing else: also by the former address, while nobody else has it. The new one
   * may be mistyped.
   */
  findForLogIn(email: string): Account | undefined {
    const former = this.#database.get(
      `SELECT account_id FROM former_addresses JOIN accounts ON accounts.id = account_id
       WHERE former_addresses.email = ? AND deleted_at IS NULL ORDER BY is_confirmed DESC, former_addresses.id DESC`,
      email,
    );
    return this.find(email) ?? (former && this.get(former.account_id));
  }

  chooseAddress({ id, email: current, is_email_confirmed }: Account, email: string): void {
    // Only its spelling is new.
    if (email.toLowerCase() === current.toLowerCase()) {
      this.change(id, { email });
      return;
    }
    this.#database.transaction(() => {
      // The user may also take a change back.
      const former = this.#database.get(
        "DELETE FROM former_addresses WHERE account_id = ? AND email = ? RETURNING is_confirmed",
        ...[id, email],
      );
      if (!former) {
        this.#database.run(
          "INSERT OR IGNORE INTO former_addresses (account_id, email, is_confirmed) VALUES (?, ?, ?)",
          ...[id, current, is_email_confirmed],
        );
      }
      this.change(id, { email, is_email_confirmed: former?.is_confirmed ?? 0 });
    });
  }

  confirmAddress({ id }: Account): void {
    this.#database.run("DELETE FROM former_addresses WHERE account_id = ?", id);
    this.change(id, { is_email_confirmed: 1 });
  }

  create(email: string, isConfirmed: boolean, { identifier, salt }: SrpSpecs, verifier: string): void {
    const settings = JSON.stringify({ updated_at: timeText(), synchronize_key: true });
    const own = drawSalts();
    this.#database.run(
      `INSERT INTO accounts (id, email, is_email_confirmed, registered_at, settings, identifier, srp_salt, verifier, salt, hmac_salt)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      ...[
        // A device that comes from another service must not take this for the account that it had there.
        drawId(this.#database),
        email,
        Number(isConfirmed),
        Date.now(),
        settings,
        identifier,
        salt,
        verifier,
        own.salt,
        own.hmac_salt,
      ],
    );
  }

  /**
   * Takes the place of an account that is removed, in a team that goes on for a while. It leaves the address free: no
   * other account can have one like its own.
   */
  createStandIn({ id, known_email, full_name, keyset, ...former }: Account, deleted_at: number): Account {
    const email = `${known_email} (former account ${id})`;
    this.create(email, false, { identifier: randomUUID(), salt: former.srp_salt }, former.verifier);
    const standIn = this.find(email)!;
    this.change(standIn.id, { full_name, keyset, deleted_at });
    return standIn;
  }

  change(id: number, changes: Changes): void {
    const names = Object.keys(changes) as (keyof Changes)[];
    const assignments = names.map((name) => `${name} = ?`).join(", ");
    this.#database.run(
      `UPDATE accounts SET ${assignments} WHERE id = ?`,
      ...names.map((name) => changes[name]!),
      id,
    );
    this.#notices.tell([id], "account");
    if (names.some((name) => shownToTeammates.includes(name))) this.#notices.tellTeamOf(id);
  }

  /** Also removes everything that belongs to the account. */
  remove(id: number): void {
    this.#database.run("DELETE FROM accounts WHERE id = ?", id);
    this.#notices.tell([id], "account");
  }

  /** For the user's own devices. */
  describe(account: Account): AccountRecord["account"] {
    return {
      id: account.id,
      user_id: account.id,
      email: account.email,
      is_email_confirmed: Boolean(account.is_email_confirmed),
      two_factor_auth: account.totp_secret !== null,
      feature_toggles: { encryption_schema: account.encryption_schema },
      authorized_features: JSON.parse(account.features),
      registered_at: timeText(account.registered_at),
      now: timeText(),
      full_name: account.full_name,
      has_sso: Boolean(
        this.#database.get("SELECT 1 FROM sign_on_identities WHERE account_id = ?", account.id),
      ),
    };
  }
}
