import { createHmac, randomBytes } from "node:crypto";

/** One-time codes of the usual authenticator apps (RFC 6238: SHA-1, six digits, a new one every 30 seconds). */

const STEP_MS = 30_000;
/** For how long `isCodeRight` takes one code. */
export const CODE_LIFETIME_MS = 3 * STEP_MS;
const DIGITS = 6;
const alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZ234567";

/** 20 random bytes in base32, which can also be typed into an authenticator app. */
export function drawSecret(): string {
  return Array.from(randomBytes(32), (byte) => alphabet[byte % alphabet.length]).join("");
}

export function codeAt(secret: string, time: number): string {
  const bits = Array.from(secret, (letter) => alphabet.indexOf(letter).toString(2).padStart(5, "0")).join("");
  const key = Buffer.from(bits.match(/.{8}/g)!.map((byte) => Number.parseInt(byte, 2)));
  const counter = Buffer.alloc(8);
  counter.writeBigUInt64BE(BigInt(Math.floor(time / STEP_MS)));
  const digest = createHmac("sha1", key).update(counter).digest();
  const number = digest.readUInt32BE(digest.at(-1)! & 0xf) & 0x7fffffff;
  return String(number % 10 ** DIGITS).padStart(DIGITS, "0");
}

/** Apps show a code in two groups. */
export const toDigits = (code: string) => code.replace(/\s/g, "");

/** Clocks differ and typing takes time, so the previous and the next code are accepted too. */
export function isCodeRight(secret: string, code: string, time: number): boolean {
  return [0, -STEP_MS, STEP_MS].some((shift) => codeAt(secret, time + shift) === toDigits(code));
}

export function otpauthAddress(email: string, secret: string): string {
  const label = encodeURIComponent(`Vellmar:${email}`);
  return `otpauth://totp/${label}?secret=${secret}&issuer=Vellmar`;
}
