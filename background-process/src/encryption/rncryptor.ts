import {
  createCipheriv,
  createDecipheriv,
  createHmac,
  pbkdf2Sync,
  randomBytes,
  timingSafeEqual,
} from "node:crypto";

/** Keys and the salts they came from, all as base64. */
export interface PersonalV3Credentials {
  encryptionKey: string;
  hmacKey: string;
  salts: { encryption: string; hmac: string };
}

/** A cipher text of this format could not be processed. */
export class RNCryptorError extends Error {
  override name = "RNCryptor error!";
}

const VERSION = 3;
/** The options byte for keys that are derived from a password; the header then carries their salts. */
const PASSWORD_FORM = 1;
const SALT_BYTES = 8;
const VECTOR_START = 2 + 2 * SALT_BYTES;
const DATA_START = VECTOR_START + 16;
const CHECK_BYTES = 32;
const KEY_BYTES = 32;
/** The number that the format prescribes. It is low by today's standards, so new keys use Argon2. */
const DERIVATION_ROUNDS = 10_000;

export function derivePersonalV3Credentials(
  password: string,
  salts: PersonalV3Credentials["salts"],
): PersonalV3Credentials {
  const derive = (salt: string) =>
    pbkdf2Sync(password, Buffer.from(salt, "base64"), DERIVATION_ROUNDS, KEY_BYTES, "sha1").toString(
      "base64",
    );
  return { encryptionKey: derive(salts.encryption), hmacKey: derive(salts.hmac), salts };
}

/**
 * The published RNCryptor data format, version 3, with AES-256 in CBC mode and an HMAC over everything before it.
 * The keys are derived before, once for each account: doing it for every text would take days.
 */
export class RNCryptor {
  readonly settings: PersonalV3Credentials & { version: number };
  #encryptionKey: Buffer;
  #hmacKey: Buffer;
  #header: Buffer;

  constructor(credentials: PersonalV3Credentials) {
    const { encryptionKey, hmacKey, salts } = credentials;
    this.settings = { version: VERSION, ...credentials };
    this.#encryptionKey = Buffer.from(encryptionKey, "base64");
    this.#hmacKey = Buffer.from(hmacKey, "base64");
    const saltBytes = [salts.encryption, salts.hmac].map((salt) => Buffer.from(salt, "base64"));
    this.#header = Buffer.concat([Buffer.from([VERSION, PASSWORD_FORM]), ...saltBytes]);
  }

  encrypt(plain: Uint8Array): Buffer {
    if (this.#header.length !== VECTOR_START) throw new RNCryptorError("Each salt must have 8 bytes.");
    const vector = randomBytes(DATA_START - VECTOR_START);
    const cipher = createCipheriv("aes-256-cbc", this.#encryptionKey, vector);
    const sealed = Buffer.concat([this.#header, vector, cipher.update(plain), cipher.final()]);
    return Buffer.concat([sealed, this.#checkSum(sealed)]);
  }

  decrypt(bytes: Uint8Array): Buffer {
    if (bytes[0] !== VERSION || bytes[1] !== PASSWORD_FORM)
      throw new RNCryptorError("The version is unknown.");
    if (bytes.length <= DATA_START + CHECK_BYTES) throw new RNCryptorError("The text is too short.");
    const sealed = bytes.subarray(0, -CHECK_BYTES);
    if (!timingSafeEqual(this.#checkSum(sealed), bytes.subarray(-CHECK_BYTES))) {
      throw new RNCryptorError("The text is damaged or has another key.");
    }
    const vector = sealed.subarray(VECTOR_START, DATA_START);
    const decipher = createDecipheriv("aes-256-cbc", this.#encryptionKey, vector);
    return Buffer.concat([decipher.update(sealed.subarray(DATA_START)), decipher.final()]);
  }

  #checkSum(sealed: Uint8Array): Buffer {
    return createHmac("sha256", this.#hmacKey).update(sealed).digest();
  }
}
