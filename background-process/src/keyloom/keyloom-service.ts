import type { CAKey } from "#shared/actions/keyloom.ts";
import type {
  EncryptedCAKey,
  KeyloomIdentity,
  NewSecurityKey,
  PasskeysChange,
} from "#shared/cloud/keyloom.ts";
import type { BodyOf } from "#shared/cloud/operations.ts";
import { logger } from "#shared/logger/logger.ts";
import type { CloudApi } from "../api/cloud-api.ts";
import { CryptorVersion } from "../encryption/cipher-text.ts";
import { CryptoError, orRaise } from "../encryption/crypto-error.ts";
import { SyncOptionsCryptor } from "../encryption/sync-options-cryptor.ts";
import type { SyncOptions } from "../sync/sync-options.ts";

/** The service's record with its secrets in the clear, `encrypted_metadata` included. */
export type OpenedIdentity = Omit<KeyloomIdentity, "ca_encrypted_private_key"> & CAKey;

type Keys = Pick<SyncOptions, "cryptor">;

/** The Keyloom calls of the cloud service. Secrets travel only sealed with the user's personal key. */
export class KeyloomService {
  readonly #api: CloudApi;
  readonly #getKeys: () => Promise<Keys>;

  /** `getKeys` asks the service too, so it is not called for a user without an identity. */
  constructor(api: CloudApi, getKeys: () => Promise<Keys>) {
    this.#api = api;
    this.#getKeys = getKeys;
  }

  async fetchKeyloom(): Promise<OpenedIdentity | undefined> {
    const answer = await this.#api.getKeyloom();
    return answer && decryptData(await this.#getKeys(), answer);
  }

  /** Takes the metadata of security keys in the clear. */
  createKeyloom(fields: BodyOf<"createKeyloom">): Promise<OpenedIdentity> {
    return this.#change((keys) => this.#api.createKeyloom(sealSecurityKeys(keys, fields)));
  }

  updateKeyloomProperties(changes: BodyOf<"updateKeyloom">): Promise<OpenedIdentity> {
    return this.#change(() => this.#api.updateKeyloom(changes));
  }

  uploadKeyloomPasskeys(passkeys: BodyOf<"uploadKeyloomPasskeys">): Promise<OpenedIdentity> {
    return this.#change(() => this.#api.uploadKeyloomPasskeys(passkeys));
  }

  /** Takes the metadata of added security keys in the clear. */
  updateKeyloomPasskeys(change: PasskeysChange): Promise<OpenedIdentity> {
    return this.#change((keys) => {
      const add = change.add && sealSecurityKeys(keys, change.add);
      return this.#api.updateKeyloomPasskeys({ ...change, add });
    });
  }

  async deleteKeyloom(securityToken: string): Promise<undefined> {
    await this.#api.deleteKeyloom(securityToken);
  }

  async encryptKeyloomCAKey({ ca_public_key, ca_private_key }: CAKey): Promise<EncryptedCAKey> {
    return {
      ca_public_key,
      ca_encrypted_private_key: crypt(await this.#getKeys(), "encrypt", ca_private_key),
    };
  }

  /** The keys come first, so that nothing but the call itself can fail once the service has made the change. */
  async #change(send: (keys: Keys) => Promise<KeyloomIdentity>): Promise<OpenedIdentity> {
    const keys = await this.#getKeys();
    return decryptData(keys, await send(keys));
  }
}

function decryptData(
  keys: Keys,
  { ca_encrypted_private_key: sealed, ...identity }: KeyloomIdentity,
): OpenedIdentity {
  if (!sealed) logger.info("Keyloom: CA private key is empty, skipping decryption");
  return {
    ...identity,
    ca_private_key: sealed && crypt(keys, "decrypt", sealed),
    security_key_bound_keys: cryptMetadata(keys, "decrypt", identity.security_key_bound_keys),
  };
}

function sealSecurityKeys<Sent extends { security_key_bound_keys?: NewSecurityKey[] | undefined }>(
  keys: Keys,
  sent: Sent,
): Sent {
  const securityKeys = sent.security_key_bound_keys;
  if (!securityKeys) return sent;
  return { ...sent, security_key_bound_keys: cryptMetadata(keys, "encrypt", securityKeys) };
}

type Operation = "encrypt" | "decrypt";

function cryptMetadata<Key extends { encrypted_metadata: string }>(
  keys: Keys,
  operation: Operation,
  passkeys: Key[],
): Key[] {
  return passkeys.map((key) => ({
    ...key,
    encrypted_metadata: crypt(keys, operation, key.encrypted_metadata),
  }));
}

function crypt(keys: Keys, operation: Operation, text: string): string {
  const result = orRaise(new SyncOptionsCryptor(keys)[operation](text));
  if (!result) throw new CryptoError(`Empty result for ${operation}`, CryptorVersion.sodium);
  return result;
}
