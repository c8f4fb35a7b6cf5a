import { MINIMAL_CIPHERTEXT_BYTES } from "#native/libvellmar/crypto.ts";

/** The format of a cipher text, stored in its first byte. The legacy format is only written as version 3. */
export const CryptorVersion = {
  unknown: 0,
  rnCryptorOldVersion1: 1,
  rnCryptorOldVersion2: 2,
  rnCryptorCurrentVersion: 3,
  sodium: 4,
} as const;

export type CryptorVersion = (typeof CryptorVersion)[keyof typeof CryptorVersion];

/** Base64 of the shortest cipher text has this many characters. */
const MINIMAL_SODIUM_CHARACTERS = Math.ceil(MINIMAL_CIPHERTEXT_BYTES / 3) * 4;
const SODIUM_KIND = 1;

/** Version, options, IV, one block and the HMAC; the form with salts is longer. */
const MINIMAL_OLDER_BYTES = 66;

/** Reads the first base64 character, which holds only six bits, so versions 1 to 3 look alike. */
export function detectCryptorVersion(text: string): CryptorVersion {
  if (text.startsWith("B")) return CryptorVersion.sodium;
  if (text.startsWith("A")) return CryptorVersion.rnCryptorCurrentVersion;
  return CryptorVersion.unknown;
}

export function isSodiumCiphertext(value: string | null | undefined): boolean {
  if (!value || value.length < MINIMAL_SODIUM_CHARACTERS) return false;
  if (detectCryptorVersion(value) !== CryptorVersion.sodium) return false;
  const bytes = Buffer.from(value, "base64");
  return bytes.length >= MINIMAL_CIPHERTEXT_BYTES && bytes[1] === SODIUM_KIND;
}

/** Whether a value looks like a cipher text of either format. This is a heuristic, for diagnostics. */
export function isAlreadyEncrypted(value: unknown): boolean {
  if (typeof value !== "string") return false;
  return isSodiumCiphertext(value) || isOlderCiphertext(value);
}

function isOlderCiphertext(value: string): boolean {
  if (detectCryptorVersion(value) !== CryptorVersion.rnCryptorCurrentVersion) return false;
  if (!/^[A-Za-z0-9+/]+={0,2}$/.test(value)) return false;
  const bytes = Buffer.from(value, "base64");
  return bytes.length >= MINIMAL_OLDER_BYTES && bytes[0] === 3 && (bytes[1] === 0 || bytes[1] === 1);
}
