import type { AnswerOf } from "#shared/cloud/operations.ts";
import type { AuthorizedKeys, TeamMemberRecord } from "#shared/cloud/team.ts";
import { type Account, type Accounts, timeText } from "../accounts/accounts.ts";
import type { CloudDatabase } from "../database.ts";
import { notFound, type Rights } from "../rights.ts";

/** What the people of a team may know of each other. Somebody who waits knows only of the owner. */
export class Teammates {
  readonly #database: CloudDatabase;
  readonly #accounts: Accounts;
  readonly #rights: Rights;

  constructor(database: CloudDatabase, accounts: Accounts, rights: Rights) {
    this.#database = database;
    this.#accounts = accounts;
    this.#rights = rights;
  }

  /** Everybody but the asker. */
  list(asker: Account): TeamMemberRecord[] {
    return this.#knownTo(asker)
      .filter(({ id }) => id !== asker.id)
      .map((account) => this.#describe(account));
  }

  /** Teammates whose accounts still have the older encryption. */
  listStale(owner: Account): AnswerOf<"getTeamMemberStaleEncryption">["objects"] {
    this.#rights.requireOwner(owner);
    return this.#knownTo(owner)
      .filter(({ id, encryption_schema }) => id !== owner.id && encryption_schema === "v3")
      .map(({ id, known_email, full_name }) => ({ user_id: id, email: known_email, full_name }));
  }

  /** Of one teammate, or of all who have a key pair. */
  publicKeys(asker: Account, userId: number | undefined): AnswerOf<"getPublicTeamKeys">["objects"] {
    const team = this.#rights.requireAccess(asker);
    if (userId !== undefined) this.#rights.requireTeammate(team, userId);
    return this.#knownTo(asker)
      .filter(({ id, keyset }) => keyset && id === (userId ?? id))
      .map(({ id, keyset }) => ({
        user_id: id,
        public_key: JSON.parse(keyset!).public_key,
        has_team_key: this.#hasAccess(id),
      }));
  }

  authorizedKeys(asker: Account): AuthorizedKeys {
    this.#rights.requireAccess(asker);
    const users = this.#knownTo(asker).filter(({ id }) => this.#hasAccess(id));
    const devices = users.flatMap(({ id }) =>
      this.#database.all(
        `SELECT id, account_id AS user_id, record ->> 'name' AS name, public_key FROM devices
         JOIN sessions ON sessions.device_id = id LEFT JOIN device_keys ON device_keys.device_id = id
         WHERE account_id = ? ORDER BY id`,
        id,
      ),
    );
    return {
      users: users.map(({ id, known_email }) => ({ id, email: known_email })),
      devices: devices.map(({ id, user_id, name }) => ({ id, user_id, name })),
      public_keys: devices.flatMap(({ id, public_key }) => (public_key ? { device_id: id, public_key } : [])),
    };
  }

  avatar(asker: Account, userId: number): Uint8Array {
    const isKnown = userId === asker.id || this.#knownTo(asker).some(({ id }) => id === userId);
    const found = isKnown && this.#database.get("SELECT picture FROM avatars WHERE account_id = ?", userId);
    if (!found) throw notFound();
    return found.picture;
  }

  setAvatar({ id }: Account, picture: Uint8Array | null): void {
    if (picture) this.#database.run("INSERT OR REPLACE INTO avatars VALUES (?, ?)", id, picture);
    else this.#database.run("DELETE FROM avatars WHERE account_id = ?", id);
  }

  setDeviceKey(deviceId: number, publicKey: string): void {
    this.#database.run("INSERT OR REPLACE INTO device_keys VALUES (?, ?)", deviceId, publicKey);
  }

  #knownTo({ id }: Account): Account[] {
    const own = this.#rights.membership(id);
    if (!own) return [];
    const ids = own.hasAccess ? this.#rights.membersOf(own.team.id) : [own.team.owner_id];
    return ids.map((each) => this.#accounts.get(each));
  }

  #hasAccess(accountId: number): boolean {
    return this.#rights.membership(accountId)?.hasAccess === true;
  }

  #describe({ id, known_email, full_name, totp_secret, keyset, registered_at }: Account): TeamMemberRecord {
    const { role, hasAccess } = this.#rights.membership(id)!;
    const row = this.#database.get(
      `SELECT id, (SELECT max(active_at) FROM devices WHERE account_id = ?1) AS active_at,
       EXISTS (SELECT 1 FROM avatars WHERE account_id = ?1) AS has_avatar FROM team_members WHERE account_id = ?1`,
      id,
    )!;
    return {
      id: row.id,
      user_id: id,
      email: known_email,
      full_name,
      role,
      is_access_granted: hasAccess,
      latest_activity: timeText(row.active_at ?? registered_at),
      two_factor_auth: totp_secret !== null,
      has_key_pair: keyset !== null,
      has_avatar: Boolean(row.has_avatar),
    };
  }
}
