import type { KeyloomDevice } from "#shared/cloud/keyloom.ts";
import { invariant } from "#shared/invariant.ts";
import { logger } from "#shared/logger/logger.ts";
import {
  isSameKey,
  type KeyloomCombinedData,
  type KeyloomData,
  type LocalPasskey,
  type RemotePasskey,
  type SecurityPasskey,
} from "#shared/records/keyloom-data.ts";
import { removeKeyloomPasskeyComment } from "#shared/records/passkey-comment.ts";
import { attempt } from "#shared/result.ts";
import type { Cryptor } from "../encryption/cryptor.ts";
import type { Database, SchemaVersion } from "../storage/database/database.ts";
import type { Table } from "../storage/database/table.ts";
import type { OpenedIdentity } from "./keyloom-service.ts";
import { PasskeyFieldEncryptor } from "./passkey-field-encryptor.ts";

interface KeyloomTables {
  keyloom: Table<KeyloomData>;
  devices: Table<KeyloomDevice>;
  deviceBoundPasskeys: Table<LocalPasskey>;
  remoteDeviceBoundPasskeys: Table<RemotePasskey>;
  securityPasskeys: Table<SecurityPasskey>;
}

/** Removes keys from the hardware that holds them. It does not fail. */
type ReleaseHardwareKeys = (passkeys: LocalPasskey[]) => Promise<void>;

const versions: SchemaVersion[] = [
  {
    version: 1,
    tables: {
      keyloom: ", data",
      devices: "++id",
      deviceBoundPasskeys: "++id, biometric_type",
      remoteDeviceBoundPasskeys: "++id",
    },
  },
  { version: 2, tables: { securityPasskeys: "++id" } },
];

const DATA_KEY = "data";
const biometricTypes = ["TOUCHID", "WINHELLO", "FACEID"];

/** This device's copy of the user's Keyloom identity, and the only place of its own passkeys' private halves. */
export class KeyloomRepository {
  readonly #database: Database;
  readonly #release: ReleaseHardwareKeys;
  #openedTables: KeyloomTables | undefined;
  #givenEncryptor: PasskeyFieldEncryptor | undefined;

  constructor(database: Database, release: ReleaseHardwareKeys) {
    this.#database = database;
    this.#release = release;
  }

  get #tables(): KeyloomTables {
    invariant(this.#openedTables);
    return this.#openedTables;
  }

  get #encryptor(): PasskeyFieldEncryptor {
    invariant(this.#givenEncryptor);
    return this.#givenEncryptor;
  }

  async init(): Promise<void> {
    this.#openedTables = this.#database.openTables("keyloom", versions) as object as KeyloomTables;
  }

  /** With `reEncrypt`, the stored secrets are sealed anew, in the caller's transaction. */
  setCryptor(cryptor: Cryptor, reEncrypt = false): void {
    const [former, next] = [this.#givenEncryptor, new PasskeyFieldEncryptor(cryptor)];
    if (reEncrypt && former) {
      const { deviceBoundPasskeys: own, securityPasskeys: security } = this.#tables;
      own.putAll(openAll(own, former.decryptDeviceBoundPasskey).map(next.encryptDeviceBoundPasskey));
      security.putAll(
        openAll(security, former.decryptSecurityKeyBoundPasskey).map(next.encryptSecurityKeyBoundPasskey),
      );
    }
    this.#database.onRollback(() => {
      this.#givenEncryptor = former;
    });
    this.#givenEncryptor = next;
  }

  getData(): KeyloomData | undefined {
    return this.#tables.keyloom.get(DATA_KEY);
  }

  getCombinedData(): KeyloomCombinedData {
    const { devices, deviceBoundPasskeys, remoteDeviceBoundPasskeys, securityPasskeys } = this.#tables;
    const own = openAll(deviceBoundPasskeys, this.#encryptor.decryptDeviceBoundPasskey);
    auditPasskeys("Restored", own);
    return {
      data: this.getData(),
      devices: devices.getAll(),
      localDeviceBoundPasskeys: own,
      remoteDeviceBoundPasskeys: remoteDeviceBoundPasskeys.getAll(),
      securityPasskeys: openAll(securityPasskeys, this.#encryptor.decryptSecurityKeyBoundPasskey),
    };
  }

  countDeviceBoundPasskeys(): number {
    return this.#tables.deviceBoundPasskeys.count();
  }

  /** Also works after this device's key was lost; a credential id that cannot be read is then left out. */
  getDeviceBoundBiometryPasskeys(): LocalPasskey[] {
    return this.#tables.deviceBoundPasskeys.where("biometric_type", biometricTypes).map((row) => {
      const opened = attempt(() => this.#encryptor.decryptDeviceBoundPasskey(row));
      return opened.ok ? opened.value : { ...row, credential_id: undefined };
    });
  }

  /** The public keys of the passkeys in this device's hardware, as the hardware lists them. */
  getDeviceBoundPublicKeys(): string[] {
    return this.getDeviceBoundBiometryPasskeys().map(({ public_key }) =>
      removeKeyloomPasskeyComment(public_key),
    );
  }

  /** Replaces this device's passkeys in one transaction, and only then lets go of the old keys in the hardware. */
  async setDeviceBoundPasskeys(passkeys: LocalPasskey[]): Promise<void> {
    const { deviceBoundPasskeys } = this.#tables;
    const former = this.getDeviceBoundBiometryPasskeys();
    this.#database.transaction(() =>
      replaceRows(deviceBoundPasskeys, passkeys.map(this.#encryptor.encryptDeviceBoundPasskey)),
    );
    auditPasskeys("Stored", passkeys);
    await this.#release(former.filter((old) => !passkeys.some((kept) => isSameKey(old, kept))));
  }

  /** Replaces the copy of what the service holds. No answer means that there is no identity. */
  async syncDataFromRemote(remote: OpenedIdentity | undefined): Promise<void> {
    if (!remote) return this.cleanUpAllData();
    const { keyloom, devices, remoteDeviceBoundPasskeys, securityPasskeys } = this.#tables;
    const data = {
      username: remote.username,
      defaultPasskeyType: remote.default_passkey_type,
      isSetupCompleted: remote.is_setup_completed,
      skPasskeysEnabled: remote.sk_passkeys_enabled,
    };
    const deviceKeys = remote.device_bound_keys.map(({ id, ...key }) => ({ ...key, remote_id: id }));
    const securityKeys = remote.security_key_bound_keys.map(({ id, encrypted_metadata: metadata, ...key }) =>
      this.#encryptor.encryptSecurityKeyBoundPasskey({ ...key, remote_id: id, type: "security", metadata }),
    );
    this.#database.transaction(() => {
      keyloom.put(data, DATA_KEY);
      replaceRows(devices, remote.devices);
      replaceRows(remoteDeviceBoundPasskeys, deviceKeys);
      replaceRows(securityPasskeys, securityKeys);
    });
  }

  cleanUpLocalPasskeys(): Promise<void> {
    return this.setDeviceBoundPasskeys([]);
  }

  async cleanUpAllData(): Promise<void> {
    const inHardware = this.getDeviceBoundBiometryPasskeys();
    this.#database.transaction(() => {
      for (const table of Object.values(this.#tables)) table.clear();
    });
    await this.#release(inHardware);
  }
}

function replaceRows<Row extends object>(table: Table<Row>, rows: Row[]): void {
  table.clear();
  table.putAll(rows);
}

/** A damaged row is left out, so that it cannot keep the program from starting. The device then makes new passkeys. */
function openAll<Row extends object>(table: Table<Row>, open: (row: Row) => Row): Row[] {
  return table.getAll().flatMap((row) => {
    const opened = attempt(() => open(row));
    if (!opened.ok) logger.exception("A Keyloom passkey cannot be read", opened.error);
    return opened.ok ? [opened.value] : [];
  });
}

function auditPasskeys(when: "Stored" | "Restored", passkeys: LocalPasskey[]): void {
  const count = passkeys.filter(
    (key) => key.biometric_type === "WINHELLO" && !key.credential_id?.trim(),
  ).length;
  if (count > 0) logger.info(`${when} Windows Hello passkeys with missing credential_id`, { count });
}
