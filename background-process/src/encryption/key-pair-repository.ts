import { HttpError, SafeToLogError } from "#shared/errors.ts";
import { logger } from "#shared/logger/logger.ts";
import { err, ok, type Result } from "#shared/result.ts";
import { CryptorVersion } from "./cipher-text.ts";
import type { CredentialsStorage } from "./credentials-storage.ts";
import { CryptoError } from "./crypto-error.ts";
import { KeyPairCryptor, type PasswordCredentials, PasswordCryptor } from "./key-cryptors.ts";
import type { KeyServer, Keyset } from "./key-server.ts";
import { makeKeyset } from "./new-keys.ts";
import type { KeyPairText, PersonalV4Credentials } from "./vault-cryptors.ts";

/** The private key as a password change sends it. */
export type ReencryptedPrivateKey = Pick<Keyset, "encrypted_private_key" | "public_key">;

/**
 * The account's key pair and personal key on this device. They are used only while the server holds the same
 * ones, so that a change made on another device is noticed.
 */
export class KeyPairRepository {
  #server: KeyServer;
  #credentials: CredentialsStorage;

  constructor(server: KeyServer, credentials: CredentialsStorage) {
    this.#server = server;
    this.#credentials = credentials;
  }

  async retrievePersonalKey(): Promise<PersonalV4Credentials | null> {
    const personalKey = this.#credentials.getPersonalV4Credentials();
    const keyPair = this.#credentials.getKeyPair();
    if (!personalKey || !keyPair) return null;
    const remote = await this.#getRemoteKeyset();
    if (!remote) return null;
    if (remote.public_key !== keyPair.publicKey) {
      reportMismatch();
      return null;
    }
    if (new KeyPairCryptor(keyPair).decrypt(remote.encrypted_personal_key) !== personalKey.key) {
      logger.exception("Stored personal key does not match with the remote one");
      return null;
    }
    return personalKey;
  }

  /** An `HttpError` as the value means that the server could not be asked whether the stored pair is still valid. */
  async retrieveKeyPair(): Promise<Result<KeyPairText | HttpError>> {
    const keyPair = this.#credentials.getKeyPair();
    if (!keyPair) return err(new SafeToLogError("Key pair is not stored"));
    try {
      const remote = await this.#getRemoteKeyset();
      if (!remote) return err(new SafeToLogError("Key pair is not stored on the server"));
      return remote.public_key === keyPair.publicKey ? ok(keyPair) : err(reportMismatch());
    } catch (error) {
      if (error instanceof HttpError) return ok(error);
      logger.exception("Unexpected error in retrieveKeyPair", error);
      return err(error);
    }
  }

  async getOrCreateKeyPair(
    password: PasswordCredentials,
    keyset?: Partial<Keyset> | null,
  ): Promise<KeyPairText> {
    const keyPair = await this.retrieveKeyPair();
    if (keyPair.ok) {
      if (keyPair.value instanceof HttpError) {
        throw new SafeToLogError("Network error while retrieving keypair", { cause: keyPair.value });
      }
      // If the personal key is missing, both are restored from the keyset.
      if (this.#credentials.getPersonalV4Credentials()) return keyPair.value;
    }
    return this.persist(password, isKeyset(keyset) ? keyset : await this.generate(password));
  }

  /** Stores the keyset's keys, provided that the password decrypts all of them. */
  async persist(password: PasswordCredentials, keyset: Keyset): Promise<KeyPairText> {
    const passwordCryptor = await PasswordCryptor.create(password);
    const keyPair = passwordCryptor.decryptKeyPair({
      encryptedPrivateKey: keyset.encrypted_private_key,
      publicKey: keyset.public_key,
    });
    if (CryptoError.is(keyPair)) {
      logger.exception("Try to store incorrect decryption KeyPair", keyPair);
      throw keyPair;
    }
    const key = new KeyPairCryptor(keyPair).decrypt(keyset.encrypted_personal_key);
    if (CryptoError.is(key)) {
      logger.exception("Try to store incorrect decryption personal encryption key", key);
      throw key;
    }
    this.#credentials.setKeyPair(keyPair);
    this.#credentials.setPersonalV4Credentials({ key });
    return keyPair;
  }

  /**
   * Encrypts the private key with a new password. This needs a usable key pair, because a newly made one would be
   * encrypted with a password that the server has not accepted. Only a recovery can go on without one.
   */
  async reencrypt(
    newPassword: PasswordCredentials,
    mayBeMissing = false,
  ): Promise<ReencryptedPrivateKey | CryptoError> {
    const keyPair = await this.retrieveKeyPair();
    if (!keyPair.ok) {
      if (mayBeMissing) return { encrypted_private_key: "", public_key: "" };
      const message = "There is no key pair to encrypt with the new password";
      return new CryptoError(message, CryptorVersion.unknown, keyPair.error);
    }
    if (keyPair.value instanceof HttpError) {
      const message = "Network error while retrieving keypair";
      return new CryptoError(message, CryptorVersion.unknown, keyPair.value);
    }
    const passwordCryptor = await PasswordCryptor.create(newPassword);
    const encrypted = passwordCryptor.encryptKeyPair(keyPair.value);
    if (CryptoError.is(encrypted)) return encrypted;
    return { encrypted_private_key: encrypted.encryptedPrivateKey, public_key: encrypted.publicKey };
  }

  /** Creates new keys. If the server has received a keyset in the meantime, that one is returned instead. */
  async generate(password: PasswordCredentials): Promise<Keyset> {
    const keyset = await makeKeyset(password);
    try {
      return await this.#server.setKeyPair(keyset);
    } catch (error) {
      if (!(error instanceof HttpError) || error.status !== 400) throw error;
      return (await this.#server.getKeyPair()) as Keyset;
    }
  }

  async #getRemoteKeyset(): Promise<Keyset | null> {
    const keyset = await this.#server.getKeyPair();
    return typeof keyset.id === "number" && isKeyset(keyset) ? keyset : null;
  }
}

/** A recovery without keys leaves a keyset of empty strings, which counts as no keyset. */
export function isKeyset(keyset: Partial<Keyset> | null | undefined): keyset is Keyset {
  return Boolean(keyset?.encrypted_private_key);
}

function reportMismatch(): SafeToLogError {
  const error = new SafeToLogError("Stored key pair does not match with the remote one");
  logger.exception(error.message, error);
  return error;
}
