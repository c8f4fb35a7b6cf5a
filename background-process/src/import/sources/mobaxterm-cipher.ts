import { createCipheriv, createDecipheriv, createHash } from "node:crypto";

/** Gives the plain text of a base64 text, or undefined if the master password does not open it. */
export type Decryptor = (stored: string) => string | undefined;

export function createDecryptor(masterPassword: string | undefined): Decryptor {
  if (!masterPassword) return () => undefined;
  const key = createHash("sha512").update(masterPassword).digest().subarray(0, 32);
  const vector = createCipheriv("aes-256-ecb", key, null).update(Buffer.alloc(16));
  return (stored) => {
    const plain = createDecipheriv("aes-256-cfb8", key, vector).update(Buffer.from(stored, "base64"));
    // The format has no checksum: only unreadable bytes give a wrong key away.
    return plain.every(isReadable) ? plain.toString() : undefined;
  };
}

const isReadable = (byte: number) => (byte >= 32 && byte <= 126) || byte === 9 || byte === 10 || byte === 13;

export function isEncryptedAsWhole(text: string): boolean {
  return text !== "" && Buffer.from(text, "base64").toString("base64") === text;
}
