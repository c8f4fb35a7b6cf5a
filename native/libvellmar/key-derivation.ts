import { createHash } from "node:crypto";
import { setImmediate } from "node:timers/promises";
import { hash as bcryptHash } from "bcrypt-pbkdf";
import { MAX_KDF_ROUNDS } from "./key-reader.ts";

const BCRYPT_SIZE = 32;

/**
 * The key derivation of OpenSSH's key files. It takes half a second, so it yields to other sessions between rounds.
 */
export async function deriveKey(
  passphrase: string,
  salt: Uint8Array,
  rounds: number,
  length: number,
): Promise<Buffer> {
  if (passphrase === "" || salt.length === 0 || rounds < 1 || rounds > MAX_KDF_ROUNDS) {
    throw new Error("The passphrase does not fit the key");
  }
  const secret = sha512(Buffer.from(passphrase));
  const key = Buffer.alloc(length);
  const blockCount = Math.ceil(length / BCRYPT_SIZE);
  for (let block = 0; block < blockCount; block++) {
    const number = Buffer.alloc(4);
    number.writeUInt32BE(block + 1);
    const out = new Uint8Array(BCRYPT_SIZE);
    const sum = new Uint8Array(BCRYPT_SIZE);
    for (let round = 0; round < rounds; round++) {
      bcryptHash(secret, round === 0 ? sha512(salt, number) : sha512(out), out);
      for (let index = 0; index < BCRYPT_SIZE; index++) sum[index]! ^= out[index]!;
      await setImmediate();
    }
    // The blocks are interleaved, so that an attacker has to compute all of them.
    for (let index = 0; index * blockCount + block < length; index++) {
      key[index * blockCount + block] = sum[index]!;
    }
  }
  return key;
}

function sha512(...parts: Uint8Array[]): Buffer {
  const hash = createHash("sha512");
  for (const part of parts) hash.update(part);
  return hash.digest();
}
