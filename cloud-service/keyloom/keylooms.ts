/*
 * Applies changes to a user's Keyloom identity and its passkeys. A change made by a session runs
 * in a transaction that reads the identity, checks and writes, and then ends in `#settle`, which
 * reads the result afresh, tells the account's devices and corrects a default type that no longer
 * fits. Each new passkey passes through `#add`, which demands a certificate from the identity's
 * own CA. Sign-ins, logouts and recoveries come in as separate calls, because they too alter which
 * types the devices can use.
 */
import { isCertifiedBy } from "#native/libvellmar/certificate.ts";
import type { KeyloomIdentity, NewDeviceKey, NewSecurityKey } from "#shared/cloud/keyloom.ts";
import type { BodyOf } from "#shared/cloud/operations.ts";
import { withoutComments } from "#shared/records/passkey-comment.ts";
import { fallbackDefaultKeyloomPasskeysType } from "#shared/records/passkey-types.ts";
import type { Account } from "../accounts/accounts.ts";
import type { Session } from "../accounts/sessions.ts";
import type { CloudDatabase } from "../database.ts";
import type { Notices } from "../realtime/notices.ts";
import { notFound } from "../rights.ts";
import { Refused } from "../web/refused.ts";
import { KeyloomReader } from "./keyloom-reader.ts";

type NewPasskey = Pick<NewDeviceKey, "public_key" | "certificate" | "created_at" | "biometric_type"> &
  Partial<NewSecurityKey>;

/**
 * The only part of an identity that checking a certificate needs. `create` can therefore pass the
 * request's fields, before there is an identity to read.
 */
type Certifier = Pick<KeyloomIdentity, "ca_public_key">;

/**
 * OpenSSH's names for key types that live on a security key begin with "sk-".
 */
const isOnSecurityKey = ({ public_key }: { public_key: string }) => public_key.startsWith("sk-");

/** Changes Keyloom identities. Every change happens whole or not at all, and the user's other devices hear of it. */
export class Keylooms {
  readonly reader: KeyloomReader;
  readonly #database: CloudDatabase;
  readonly #notices: Notices;

  constructor(database: CloudDatabase, notices: Notices) {
    this.reader = new KeyloomReader(database);
    this.#database = database;
    this.#notices = notices;
  }

  create({ account, deviceId }: Session, fields: BodyOf<"createKeyloom">): KeyloomIdentity {
    const { username, default_passkey_type, ca_public_key, ca_encrypted_private_key } = fields;
    const { security_key_bound_keys: securityKeys = [] } = fields;
    return this.#database.transaction(() => {
      // Looked up by account, not by name, since an account has at most one identity.
      const existing = this.reader.describe(account.id, deviceId);
      // The answer to an earlier try was lost.
      if (existing?.username === username) return existing;
      if (existing) throw Refused.field("username", `You have the Keyloom "${existing.username}" already.`);
      // Claims the name if it is free and otherwise leaves the row as it is; the query after it
      // tells whose it is. If account 7 holds "ada", the insert of account 9 is ignored, the
      // holder reads 7 and account 9 is refused. Account 7 itself may come back to the name after
      // deleting its identity.
      this.#database.run("INSERT OR IGNORE INTO keyloom_names VALUES (?, ?)", username, account.id);
      const holder = this.#database.get("SELECT account_id FROM keyloom_names WHERE username = ?", username);
      if (holder?.account_id !== account.id) throw Refused.field("username", "This username is taken.");
      // The 0 is is_setup_completed: a new identity starts with its setup unfinished.
      this.#database.run(
        "INSERT INTO keyloom_identities VALUES (?, ?, ?, 0, ?, ?)",
        ...[account.id, username, default_passkey_type, ca_public_key, ca_encrypted_private_key],
      );
      // No password is asked for: whoever may choose the CA could let in any key.
      this.#addSecurityKeys(account, fields, securityKeys);
      return this.#settle(account, deviceId)!;
    });
  }

  update(session: Session, changes: BodyOf<"updateKeyloom">): KeyloomIdentity {
    const { is_setup_completed, default_passkey_type, ca_public_key, ca_encrypted_private_key } = changes;
    return this.#change(session, (identity) => {
      if (ca_public_key || ca_encrypted_private_key) {
        // Otherwise a stolen session could bring a CA of its own, and certify any key with it.
        if (identity.ca_encrypted_private_key) throw new Refused(400, "The CA key cannot be replaced.");
        if (!ca_public_key || !ca_encrypted_private_key) throw new Refused(400, "A CA key has two halves.");
      }
      // Checked against the passkeys as they are now, so the biometric keys have to be uploaded
      // before this type can be chosen.
      if (default_passkey_type === "ECDSA-SK" && !identity.sk_passkeys_enabled) {
        throw Refused.field("default_passkey_type", "Not all of your devices support biometrics.");
      }
      // A field left out of the request keeps its value. `??` lets an explicit false through,
      // which `Number` turns into the 0 that the column stores.
      this.#database.run(
        `UPDATE keyloom_identities SET is_setup_completed = ?, default_passkey_type = ?, ca_public_key = ?,
         ca_encrypted_private_key = ? WHERE account_id = ?`,
        Number(is_setup_completed ?? identity.is_setup_completed),
        default_passkey_type ?? identity.default_passkey_type,
        ca_public_key ?? identity.ca_public_key,
        ca_encrypted_private_key ?? identity.ca_encrypted_private_key,
        session.account.id,
      );
    });
  }

  replaceDeviceKeys(session: Session, keys: NewDeviceKey[]): KeyloomIdentity {
    return this.#change(session, (identity) => {
      // Deleting first lets a device send a key it already has without colliding with its own row.
      // An empty list leaves the device with no passkeys, and a refused key undoes the deletion as
      // well.
      this.#database.run("DELETE FROM keyloom_passkeys WHERE device_id = ?", session.deviceId);
      for (const key of keys) {
        // A key of an "sk-" type is taken for a device only if it names the biometrics that guard
        // it.
        if (isOnSecurityKey(key) && !key.biometric_type) {
          throw Refused.field("public_key", "A security key is not bound to a device.");
        }
        this.#add(session.account, identity, key, session.deviceId);
      }
    });
  }

  changeSecurityKeys(session: Session, added: NewSecurityKey[], removedIds: number[]): KeyloomIdentity {
    return this.#change(session, (identity) => {
      for (const id of removedIds) {
        // The DELETE filters by id alone, so this check is what keeps a request away from other
        // accounts' passkeys and from those bound to devices.
        if (!identity.security_key_bound_keys.some((key) => key.id === id)) throw notFound();
        this.#database.run("DELETE FROM keyloom_passkeys WHERE id = ?", id);
      }
      // Runs after the removals, so one request can remove a key and add it again.
      this.#addSecurityKeys(session.account, identity, added);
    });
  }

  /**
   * The passkeys go with the identity's row, while the name stays reserved for the account. There
   * is nothing left to settle, so the notice is sent from here.
   */
  delete({ account, deviceId }: Session): void {
    this.#database.run("DELETE FROM keyloom_identities WHERE account_id = ?", account.id);
    this.#notices.tell([account.id], "keyloom", deviceId);
  }

  /**
   * A device that has just signed in may have no passkey for ECDSA-SK, which can end that default
   * for the whole account.
   */
  noteSignIn(account: Account): void {
    this.#settle(account);
  }

  noteLogOut(account: Account, deviceId: number): void {
    // Deleted explicitly, so that a later sign-in on the same device does not find them again.
    this.#database.run("DELETE FROM keyloom_passkeys WHERE device_id = ?", deviceId);
    this.#settle(account);
  }

  /** Without the account's key pair, nobody can open what was sealed with its personal key. */
  dropSealedKeys(account: Account): void {
    // The emptied private half is also what allows `update` to accept a new CA.
    this.#database.run(
      "UPDATE keyloom_identities SET ca_encrypted_private_key = '' WHERE account_id = ?",
      account.id,
    );
    // Rows without a device are the security keys; passkeys on devices stay.
    this.#database.run("DELETE FROM keyloom_passkeys WHERE account_id = ? AND device_id IS NULL", account.id);
    this.#settle(account);
  }

  #change({ account, deviceId }: Session, work: (identity: KeyloomIdentity) => void): KeyloomIdentity {
    return this.#database.transaction(() => {
      // Read without a device, for the checks only. The caller gets what `#settle` reads after the
      // work is done.
      const identity = this.reader.describe(account.id);
      if (!identity) throw notFound();
      work(identity);
      return this.#settle(account, deviceId)!;
    });
  }

  #addSecurityKeys(account: Account, identity: Certifier, keys: NewSecurityKey[]): void {
    for (const key of keys) {
      if (!isOnSecurityKey(key)) throw Refused.field("public_key", "This key is not on a security key.");
      // created_at comes after the spread, so the service's time wins over one that was sent
      // along. The null marks the key as bound to no device.
      this.#add(account, identity, { ...key, created_at: new Date().toISOString() }, null);
    }
  }

  #add({ id }: Account, { ca_public_key }: Certifier, key: NewPasskey, deviceId: number | null): void {
    const { certificate, created_at, biometric_type = null, label = null, encrypted_metadata = null } = key;
    // Comments go before both the check and the insert, so the same key under two comments counts
    // as one.
    const publicKey = withoutComments(key.public_key);
    if (!isCertifiedBy(certificate, publicKey, ca_public_key)) {
      throw Refused.field("certificate", "The certificate is not one of your CA for this key.");
    }
    // A key that the account has already is ignored and changes 0 rows, which becomes the refusal
    // below. The leading NULL lets SQLite assign the id.
    const added = this.#database.run(
      "INSERT OR IGNORE INTO keyloom_passkeys VALUES (NULL, ?, ?, ?, ?, ?, ?, ?, ?)",
      ...[id, deviceId, publicKey, certificate, created_at, biometric_type, label, encrypted_metadata],
    );
    if (added === 0) throw Refused.field("public_key", "This passkey is there already.");
  }

  /** Ends every change: a default type that not all devices can use any more is given up. */
  #settle({ id }: Account, deviceId?: number): KeyloomIdentity | undefined {
    const identity = this.reader.describe(id, deviceId);
    if (!identity) return undefined;
    this.#notices.tell([id], "keyloom", deviceId);
    // Nothing to correct unless the default is ECDSA-SK and no longer usable, as after a sign-in
    // on a device without biometrics.
    if (identity.default_passkey_type !== "ECDSA-SK" || identity.sk_passkeys_enabled) return identity;
    const type = fallbackDefaultKeyloomPasskeysType;
    this.#database.run(
      "UPDATE keyloom_identities SET default_passkey_type = ? WHERE account_id = ?",
      type,
      id,
    );
    return { ...identity, default_passkey_type: type };
  }
}
