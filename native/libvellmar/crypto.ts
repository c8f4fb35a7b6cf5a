import { argon2, randomFillSync } from "node:crypto";
import { promisify } from "node:util";
import sodium from "libsodium-wrappers";

// Everything below is synchronous, so importers wait here once for the library.
await sodium.ready;

/** The reasons why a crypto system's call can fail. */
export const errorCodes = {
  "crypto::Error::None": 0,
  "crypto::Error::UnknownVersion": 1,
  "crypto::Error::UnsupportedVersion": 2,
  "crypto::Error::RNCryptorVersion": 3,
  "crypto::Error::IncorrectSecretKeySize": 4,
  "crypto::Error::IncorrectPublicKeySize": 5,
  "crypto::Error::IncorrectPrivateKeySize": 6,
  "crypto::Error::IncorrectSaltSize": 7,
  "crypto::Error::Unknown": 8,
  "crypto::Error::NoEngine": 9,
  "crypto::Error::IncompleteCiphertext": 10,
} as const;

export type CryptoErrorCode = (typeof errorCodes)[keyof typeof errorCodes];

const OK = errorCodes["crypto::Error::None"];
const FAILED = errorCodes["crypto::Error::Unknown"];

interface KeyPair {
  publicKey: Uint8Array;
  privateKey: Uint8Array;
}

/** A cipher text consists of this version, this kind, a nonce, and libsodium's output: MAC and data. */
const VERSION = 4;
const KIND = 1;
const NONCE_START = 2;
const NONCE_BYTES = 24;
const BOX_START = NONCE_START + NONCE_BYTES;
export const MINIMAL_CIPHERTEXT_BYTES = BOX_START + 16;

const KEY_BYTES = 32;
const SALT_BYTES = 16;
const passwordCost = { memory: 64 * 1024, passes: 3, parallelism: 4, tagLength: KEY_BYTES };

/**
 * Encrypts and decrypts bytes with one key. A failed call returns undefined and leaves its reason in
 * `getLastError`, as does every call of a system that was built from unusable keys.
 */
export interface CryptoSystem {
  encrypt(plain: Uint8Array): Uint8Array | undefined;
  decrypt(sealed: Uint8Array): Uint8Array | undefined;
  getLastError(): CryptoErrorCode;
}

/** A key, or why there is none. */
type KeyOrError = Uint8Array | CryptoErrorCode;

class SecretBox implements CryptoSystem {
  #key: KeyOrError;
  #lastError: CryptoErrorCode;

  constructor(key: KeyOrError) {
    this.#key = key;
    this.#lastError = typeof key === "number" ? key : OK;
  }

  encrypt(plain: Uint8Array): Uint8Array | undefined {
    return this.settle(typeof this.#key === "number" ? this.#key : seal(plain, this.#key));
  }

  decrypt(sealed: Uint8Array): Uint8Array | undefined {
    return this.settle(typeof this.#key === "number" ? this.#key : open(sealed, this.#key));
  }

  getLastError(): CryptoErrorCode {
    return this.#lastError;
  }

  protected settle(outcome: KeyOrError): Uint8Array | undefined {
    this.#lastError = typeof outcome === "number" ? outcome : OK;
    return typeof outcome === "number" ? undefined : outcome;
  }
}

export class FromEncryptionKey extends SecretBox {
  constructor(key: Uint8Array) {
    super(checkSecretKey(key));
  }
}

export class FromPassword extends SecretBox {
  /** Deriving the key takes about 100 ms of CPU time, so it runs off the event loop. */
  static async create(password: Uint8Array, salt: Uint8Array): Promise<FromPassword> {
    if (salt.length !== SALT_BYTES) return new FromPassword(errorCodes["crypto::Error::IncorrectSaltSize"]);
    return new FromPassword(await deriveFromPassword(password, salt));
  }
}

/**
 * Boxes from a key pair to itself. Both halves must belong together: with a public key of its own choice, a server
 * could make a box that opens here, and so give the user a key that it knows.
 */
export class FromKeyPair extends SecretBox {
  constructor({ publicKey, privateKey }: KeyPair) {
    const key = agreeOnKey(publicKey, privateKey);
    const isPair =
      typeof key === "number" || sodium.memcmp(sodium.crypto_scalarmult_base(privateKey), publicKey);
    super(isPair ? key : FAILED);
  }
}

/** Encrypts with a vault key, which any holder can box for others. */
export abstract class WithVaultKey extends SecretBox {
  #vaultKey: KeyOrError;
  #privateKey: Uint8Array;

  constructor(senderPublicKey: Uint8Array, privateKey: Uint8Array, encryptedKey: Uint8Array) {
    const vaultKey = openVaultKey(senderPublicKey, privateKey, encryptedKey);
    super(vaultKey);
    this.#vaultKey = vaultKey;
    this.#privateKey = privateKey;
  }

  /** The vault key in a box that only the holder of the given public key can open. */
  exchangeSecret(publicKey: Uint8Array): Uint8Array | undefined {
    if (typeof this.#vaultKey === "number") return this.settle(this.#vaultKey);
    const sharedKey = agreeOnKey(publicKey, this.#privateKey);
    return this.settle(typeof sharedKey === "number" ? sharedKey : seal(this.#vaultKey, sharedKey));
  }
}

/** Encrypts with a vault key that its owner stores boxed to themselves. */
export class ForOwner extends WithVaultKey {
  constructor({ privateKey, publicKey }: KeyPair, encryptedKey: Uint8Array) {
    super(publicKey, privateKey, encryptedKey);
  }
}

/** Encrypts with a vault key that somebody else has boxed for this member. */
export class ForMemberWithOwnerKey extends WithVaultKey {}

/** Derives 32 bytes. Each password guess costs an attacker about 100 ms and 64 MB. */
export function deriveFromPassword(password: Uint8Array, salt: Uint8Array): Promise<Uint8Array> {
  return promisify(argon2)("argon2id", { message: password, nonce: salt, ...passwordCost });
}

export const utils = {
  generateEncryptionKey(): Uint8Array {
    return randomFillSync(new Uint8Array(KEY_BYTES));
  },

  generateKeyPair(): KeyPair {
    const { publicKey, privateKey } = sodium.crypto_box_keypair();
    return { publicKey, privateKey };
  },
};

function checkSecretKey(key: Uint8Array): KeyOrError {
  return key.length === KEY_BYTES ? key : errorCodes["crypto::Error::IncorrectSecretKeySize"];
}

/** The key that both sides of a box can compute: with it, a box is an ordinary secret box. */
function agreeOnKey(publicKey: Uint8Array, privateKey: Uint8Array): KeyOrError {
  if (publicKey.length !== KEY_BYTES) return errorCodes["crypto::Error::IncorrectPublicKeySize"];
  if (privateKey.length !== KEY_BYTES) return errorCodes["crypto::Error::IncorrectPrivateKeySize"];
  try {
    return sodium.crypto_box_beforenm(publicKey, privateKey);
  } catch {
    // libsodium refuses weak public keys, which yield the same shared key with any private key.
    return FAILED;
  }
}

function openVaultKey(publicKey: Uint8Array, privateKey: Uint8Array, encryptedKey: Uint8Array): KeyOrError {
  const sharedKey = agreeOnKey(publicKey, privateKey);
  const vaultKey = typeof sharedKey === "number" ? sharedKey : open(encryptedKey, sharedKey);
  return typeof vaultKey === "number" ? vaultKey : checkSecretKey(vaultKey);
}

/** Random bytes are drawn for many nonces at once, because drawing a few takes as long as encrypting a short text. */
const drawnNonces = new Uint8Array(NONCE_BYTES * 512);
let nextNonce = drawnNonces.length;

function drawNonce(): Uint8Array {
  if (nextNonce === drawnNonces.length) {
    randomFillSync(drawnNonces);
    nextNonce = 0;
  }
  nextNonce += NONCE_BYTES;
  return drawnNonces.subarray(nextNonce - NONCE_BYTES, nextNonce);
}

function seal(plain: Uint8Array, key: Uint8Array): Uint8Array {
  const nonce = drawNonce();
  const box = sodium.crypto_secretbox_easy(plain, nonce, key);
  const sealed = new Uint8Array(BOX_START + box.length);
  sealed[0] = VERSION;
  sealed[1] = KIND;
  sealed.set(nonce, NONCE_START);
  sealed.set(box, BOX_START);
  return sealed;
}

function open(sealed: Uint8Array, key: Uint8Array): KeyOrError {
  if (sealed.length < MINIMAL_CIPHERTEXT_BYTES) return errorCodes["crypto::Error::IncompleteCiphertext"];
  const [version, kind] = sealed;
  if (version !== VERSION) {
    const isOlderFamily = version === 1 || version === 2 || version === 3;
    return errorCodes[isOlderFamily ? "crypto::Error::RNCryptorVersion" : "crypto::Error::UnknownVersion"];
  }
  if (kind !== KIND) return errorCodes["crypto::Error::UnsupportedVersion"];
  try {
    return sodium.crypto_secretbox_open_easy(
      sealed.subarray(BOX_START),
      sealed.subarray(NONCE_START, BOX_START),
      key,
    );
  } catch {
    return FAILED;
  }
}
