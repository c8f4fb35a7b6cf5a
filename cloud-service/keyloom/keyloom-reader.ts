/*
 * Puts together the Keyloom identity of an account from its identity row, signed-in devices and
 * passkeys, in three degrees of detail. The full form is built by describe, and the form for vault
 * members and the public key list are cut down from it, so the rule about sessions holds for them
 * too. Nothing is written or cached here: each call reads the database again.
 */
import type { KeyloomIdentity, MemberKeyloomProfile } from "#shared/cloud/keyloom.ts";
import { appendKeyloomPasskeyComment } from "#shared/records/passkey-comment.ts";
import { type PasskeyTypeName, parsePasskeyToPasskeyMeta } from "#shared/records/passkey-types.ts";
import type { CloudDatabase } from "../database.ts";

/** Reads Keyloom identities. A device and its passkeys count only while it has a session. */
export class KeyloomReader {
  readonly #database: CloudDatabase;

  constructor(database: CloudDatabase) {
    this.#database = database;
  }

  /** The whole identity, for one of its own devices. */
  describe(accountId: number, currentDeviceId?: number): KeyloomIdentity | undefined {
    const row = this.#database.get("SELECT * FROM keyloom_identities WHERE account_id = ?", accountId);
    if (!row) return undefined;
    // The join drops devices without a session. Without a current device id, no device is marked
    // as the current one.
    const devices = this.#database
      .all(
        "SELECT id, record FROM devices JOIN sessions ON device_id = id WHERE account_id = ? ORDER BY id",
        accountId,
      )
      .map(({ id, record }) => {
        const { name, mobile_type } = JSON.parse(record);
        return { id, name, mobile_type, is_current_device: id === currentDeviceId };
      });
    const passkeys = this.#database.all(
      "SELECT * FROM keyloom_passkeys WHERE account_id = ? ORDER BY id",
      accountId,
    );
    // The fields that both kinds of passkey share. The username is added to the key as it is read.
    const common = ({ id, public_key, certificate, created_at }: (typeof passkeys)[number]) => ({
      id,
      public_key: appendKeyloomPasskeyComment(public_key, row.username),
      certificate,
      created_at,
    });
    // Keys of a device that has lost its session stay in the table but are left out here.
    const deviceKeys = passkeys
      .filter(({ device_id }) => devices.some(({ id }) => id === device_id))
      .map((key) => ({ ...common(key), biometric_type: key.biometric_type, device: { id: key.device_id } }));
    // A passkey without a device is one bound to a security key.
    const securityKeys = passkeys
      .filter(({ device_id }) => device_id === null)
      .map((key) => ({ ...common(key), label: key.label, encrypted_metadata: key.encrypted_metadata }));
    // Used for sk_passkeys_enabled, which is true with any security key, or when every device has
    // a biometric key. Two devices with one such key between them give false. The check for at
    // least one device is needed because every is true for an empty list.
    const hasBiometry = ({ id }: { id: number }) =>
      deviceKeys.some((key) => key.device.id === id && key.biometric_type);
    return {
      username: row.username,
      default_passkey_type: row.default_passkey_type,
      is_setup_completed: Boolean(row.is_setup_completed),
      sk_passkeys_enabled: securityKeys.length > 0 || (devices.length > 0 && devices.every(hasBiometry)),
      ca_public_key: row.ca_public_key,
      ca_encrypted_private_key: row.ca_encrypted_private_key,
      devices,
      device_bound_keys: deviceKeys,
      security_key_bound_keys: securityKeys,
    };
  }

  /**
   * Looks in the table of names and not of identities, so it can be true while describe finds
   * nothing.
   */
  hasHadIdentity(accountId: number): boolean {
    return Boolean(this.#database.get("SELECT 1 FROM keyloom_names WHERE account_id = ?", accountId));
  }

  /** What the members of a vault see of each other. */
  describePublicly(accountId: number): MemberKeyloomProfile["keyloom_id"] {
    // Here a missing identity becomes null, where describe gives undefined.
    const identity = this.describe(accountId);
    if (!identity) return null;
    // Copies the public key alone, so certificates, labels, device ids and encrypted metadata
    // don't reach other members.
    const publicHalves = (keys: { public_key: string }[]) => keys.map(({ public_key }) => ({ public_key }));
    return {
      username: identity.username,
      device_bound_keys: publicHalves(identity.device_bound_keys),
      security_key_bound_keys: publicHalves(identity.security_key_bound_keys),
    };
  }

  /** The lines of a public profile; without a type, those of the default type. Undefined for an unknown name. */
  listPublicKeys(username: string, type?: PasskeyTypeName): string[] | undefined {
    // The name of a deleted account counts as unknown.
    const found = this.#database.get(
      `SELECT account_id FROM keyloom_identities JOIN accounts ON accounts.id = account_id
       WHERE username = ? AND deleted_at IS NULL`,
      username,
    );
    const identity = found && this.describe(found.account_id);
    if (!identity) return undefined;
    const wanted = type ?? identity.default_passkey_type;
    // Device keys are chosen by their parsed type, and one that can't be parsed is left out.
    // Security keys are listed together under ECDSA-SK. A known name without keys of the wanted
    // type gives an empty list, not undefined.
    return [
      ...identity.device_bound_keys.filter((key) => parsePasskeyToPasskeyMeta(key)?.type === wanted),
      ...(wanted === "ECDSA-SK" ? identity.security_key_bound_keys : []),
    ].map(({ public_key }) => public_key);
  }
}
