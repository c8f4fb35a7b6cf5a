/*
 * Wraps a crypto system, built from a key pair or from a password, so that keys can be encrypted
 * and decrypted as text. The subclasses only choose the system and its label; the work is done by
 * the shared base class. Failures come back as CryptoError values, which callers have to test for
 * before they use a result.
 */
import { type CryptoSystem, FromKeyPair, FromPassword } from "#native/libvellmar/crypto.ts";
import { CryptoError } from "./crypto-error.ts";
import { decryptWith, encryptWith } from "./sodium-text.ts";
import type { KeyPairText } from "./vault-cryptors.ts";

/** A password with the account's salts, which are base64. */
export interface PasswordCredentials {
  password: string;
  encryptionSalt: string;
  hmacSalt: string;
}

interface EncryptedKeyPair {
  encryptedPrivateKey: string;
  publicKey: string;
}

/** Encrypts keys. The plain side is bytes, written as base64 unless stated otherwise. */
class KeyCryptor {
  #system: CryptoSystem;
  #label: string;

  constructor(system: CryptoSystem, label: string) {
    this.#system = system;
    this.#label = label;
  }

  /**
   * The encoding applies to this direction only. Decryption returns base64, so "abc" encrypted as
   * utf8 comes back as "YWJj".
   */
  encrypt(plain: string, encoding: "base64" | "utf8" = "base64"): string | CryptoError {
    return encryptWith(this.#system, plain, { label: this.#label, encoding });
  }

  decrypt(sealed: string): string | CryptoError {
    return decryptWith(this.#system, sealed, { label: this.#label, encoding: "base64" });
  }
}

/** Encrypts the personal key with the account's key pair. */
export class KeyPairCryptor extends KeyCryptor {
  constructor({ publicKey, privateKey }: KeyPairText) {
    const system = new FromKeyPair({
      publicKey: Buffer.from(publicKey, "base64"),
      privateKey: Buffer.from(privateKey, "base64"),
    });
    super(system, "Key Pair");
  }
}

/** Encrypts the account's private key with its password. */
export class PasswordCryptor extends KeyCryptor {
  readonly cryptoName = "PasswordCryptor";

  /**
   * Building the password system is asynchronous and a constructor cannot wait, hence the factory.
   */
  static async create({ password, encryptionSalt, hmacSalt }: PasswordCredentials): Promise<PasswordCryptor> {
    // The two salts are joined into one buffer, encryption salt first. Swapping them would give
    // other bytes, and private keys encrypted before would no longer open.
    const salts = [encryptionSalt, hmacSalt].map((salt) => Buffer.from(salt, "base64"));
    return new PasswordCryptor(
      await FromPassword.create(Buffer.from(password), Buffer.concat(salts)),
      "Password",
    );
  }

  encryptKeyPair({ privateKey, publicKey }: KeyPairText): EncryptedKeyPair | CryptoError {
    const encryptedPrivateKey = this.encrypt(privateKey);
    return CryptoError.is(encryptedPrivateKey) ? encryptedPrivateKey : { encryptedPrivateKey, publicKey };
  }

  decryptKeyPair({ encryptedPrivateKey, publicKey }: EncryptedKeyPair): KeyPairText | CryptoError {
    const privateKey = this.decrypt(encryptedPrivateKey);
    return CryptoError.is(privateKey) ? privateKey : { privateKey, publicKey };
  }
}
