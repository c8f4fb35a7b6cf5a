import type { CryptoSystem } from "#native/libvellmar/crypto.ts";
import { CryptorVersion } from "./cipher-text.ts";
import { CryptoError, describeCryptoErrorCode } from "./crypto-error.ts";

interface SodiumTextOptions {
  /** Names the caller in error messages. */
  label: string;
  /** How the plain side is written: text, or bytes as base64. */
  encoding?: "utf8" | "base64";
}

export function encryptWith(
  system: CryptoSystem,
  plain: string,
  { label, encoding = "utf8" }: SodiumTextOptions,
): string | CryptoError {
  const sealed = system.encrypt(Buffer.from(plain, encoding));
  return sealed ? toText(sealed, "base64") : lastFailure(system, `${label}.encrypt`);
}

export function decryptWith(
  system: CryptoSystem,
  sealed: string,
  { label, encoding = "utf8" }: SodiumTextOptions,
): string | CryptoError {
  const plain = system.decrypt(Buffer.from(sealed, "base64"));
  return plain ? toText(plain, encoding) : lastFailure(system, `${label}.decrypt`);
}

/** Copies the bytes, because accessing the `buffer` of a small typed array is slower than copying it. */
function toText(bytes: Uint8Array, encoding: BufferEncoding): string {
  return Buffer.from(bytes).toString(encoding);
}

function lastFailure(system: CryptoSystem, operation: string): CryptoError {
  const reason = describeCryptoErrorCode(system.getLastError());
  return new CryptoError(`${operation} has failed with error: ${reason}`, CryptorVersion.sodium);
}
