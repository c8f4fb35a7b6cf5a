import { createDecipheriv, createHash } from "node:crypto";
import type { RawPassword } from "#shared/import/raw-entities.ts";
import { attempt } from "#shared/result.ts";

const sha256 = (data: string | Buffer) => createHash("sha256").update(data).digest();

/** Opens a "Password V2" value. One that was saved before a passphrase was set opens with the empty one. */
export function openPassword(stored: string, passphrase: string): RawPassword {
  const digits = stored.trim().replace(/^02:/, "");
  for (const candidate of new Set([passphrase, ""])) {
    const opened = attempt(() => decrypt(Buffer.from(digits, "hex"), candidate));
    if (opened.ok) return { value: opened.value, encoding: "utf-8" };
  }
  return { value: digits, encoding: "hex", decryptionAlgorithm: "SecureCRT" };
}

/** The plain bytes are a length, the password, its digest, and padding that is not checked. */
function decrypt(encrypted: Buffer, passphrase: string): string {
  const decipher = createDecipheriv("aes-256-cbc", sha256(passphrase), Buffer.alloc(16)).setAutoPadding(
    false,
  );
  const plain = Buffer.concat([decipher.update(encrypted), decipher.final()]);
  const length = plain.readInt32LE();
  const password = plain.subarray(4, 4 + length);
  const digest = plain.subarray(4 + length, 4 + length + 32);
  if (password.length !== length || !digest.equals(sha256(password).subarray(0, digest.length)))
    throw new Error("Invalid input or passphrase");
  return password.toString();
}
