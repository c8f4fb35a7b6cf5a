/*
 * Encrypts and decrypts vault data with native sodium objects built from base64 keys. Each
 * concrete class only picks the native system that fits its keys; the shared base class checks
 * that system once, right after it is built, and keeps any error. Text calls then return the error
 * as a value instead of throwing it, so callers have to test what they get. Team cryptors can also
 * encrypt the vault key for another public key, and teamCryptorOf picks the class from the type of
 * the credentials.
 */
import {
  type CryptoSystem,
  ForMemberWithOwnerKey,
  ForOwner,
  FromEncryptionKey,
  type WithVaultKey,
} from "#native/libvellmar/crypto.ts";
import { logger } from "#shared/logger/logger.ts";
import { attempt, type Result } from "#shared/result.ts";
import { CryptorVersion } from "./cipher-text.ts";
import { CryptoError, cryptoErrorFromLastError, describeCryptoErrorCode } from "./crypto-error.ts";
import { TextCryptor } from "./cryptor.ts";
import { decryptWith, encryptWith } from "./sodium-text.ts";

/** Both keys are base64. */
export interface KeyPairText {
  privateKey: string;
  publicKey: string;
}

/** The key of the personal vault. */
export interface PersonalV4Credentials {
  key: string;
}

interface OwnerCredentials {
  type: "owner";
  keyPair: KeyPairText;
  encryptedKey: string;
}

/**
 * A member combines its own private key with the owner's public key, so ownerPublicKey must not be
 * the member's own.
 */
interface MemberCredentials {
  type: "member";
  keyPair: { privateKey: string; ownerPublicKey: string };
  encryptedKey: string;
}

export type VaultCredentials = OwnerCredentials | MemberCredentials;

/**
 * Buffer.from skips characters that are not base64 and does not throw, so a malformed key goes
 * unnoticed at this point.
 */
const bytes = (text: string) => Buffer.from(text, "base64");

/** Encrypts the data that the server stores for one vault. */
abstract class VaultCryptor<System extends CryptoSystem = CryptoSystem> extends TextCryptor {
  /** Set when the keys are unusable; every call then returns this error. */
  readonly initializationError: CryptoError | undefined;
  protected readonly system: System;
  #label: string;

  constructor(system: System, label: string) {
    super();
    this.system = system;
    this.#label = label;
    // Read before any other call is made on the system, so that it tells how building it from the
    // keys went.
    this.initializationError = cryptoErrorFromLastError(system, CryptorVersion.sodium);
    if (this.initializationError) {
      logger.exception(`${label}: the keys of a vault cannot be used`, this.initializationError);
    }
  }

  protected encryptText(plain: string): string | CryptoError {
    // A stored error ends the call here, and a system with unusable keys is not asked to encrypt.
    return this.initializationError ?? encryptWith(this.system, plain, { label: this.#label });
  }

  protected decryptText(sealed: string): string | CryptoError {
    return this.initializationError ?? decryptWith(this.system, sealed, { label: this.#label });
  }
}

export class PersonalV4Cryptor extends VaultCryptor {
  readonly cryptoName = "PersonalV4Cryptor";

  constructor({ key }: PersonalV4Credentials) {
    super(new FromEncryptionKey(bytes(key)), "Sodium Personal");
  }
}

/** Encrypts for a vault of a team, and hands its key on. */
export abstract class TeamCryptor extends VaultCryptor<WithVaultKey> {
  /** Encrypts the vault key for the given public key. Throws if that fails. */
  exchangeSecret(publicKey: string): string {
    // A falsy result means failure; the reason is then read from the same system's last error.
    const encryptedKey = this.system.exchangeSecret(bytes(publicKey));
    if (encryptedKey) return Buffer.from(encryptedKey).toString("base64");
    const reason = describeCryptoErrorCode(this.system.getLastError());
    const error = new CryptoError(`Exchange secret has failed with error: ${reason}`, CryptorVersion.sodium);
    logger.exception(error.message, error);
    throw error;
  }

  /**
   * For callers that prefer a Result to a throw. The error has already been logged by then.
   */
  exchangeSecretSafe(publicKey: string): Result<string> {
    return attempt(() => this.exchangeSecret(publicKey));
  }
}

export class TeamMemberCryptor extends TeamCryptor {
  readonly cryptoName = "TeamMemberCryptor";

  constructor({ keyPair, encryptedKey }: MemberCredentials) {
    // The order counts: all three arguments are plain byte buffers, so swapped keys would still
    // pass the type check.
    super(
      new ForMemberWithOwnerKey(
        bytes(keyPair.ownerPublicKey),
        bytes(keyPair.privateKey),
        bytes(encryptedKey),
      ),
      "Sodium Team Member",
    );
  }
}

export class TeamOwnerCryptor extends TeamCryptor {
  readonly cryptoName = "TeamOwnerCryptor";

  constructor({ keyPair, encryptedKey }: OwnerCredentials) {
    const pair = { privateKey: bytes(keyPair.privateKey), publicKey: bytes(keyPair.publicKey) };
    super(new ForOwner(pair, bytes(encryptedKey)), "Sodium Team Owner");
  }
}

export function teamCryptorOf(credentials: VaultCredentials): TeamCryptor {
  return credentials.type === "owner"
    ? new TeamOwnerCryptor(credentials)
    : new TeamMemberCryptor(credentials);
}
