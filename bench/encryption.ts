// Measures the cryptors' speed and memory as ratios within one run: node bench/encryption.ts
import { createCipheriv, createDecipheriv, createHmac, randomBytes } from "node:crypto";
import sodium from "libsodium-wrappers";
import type { Cryptor } from "../background-process/src/encryption/cryptor.ts";
import { legacyPasswordCryptor } from "../background-process/src/encryption/legacy-cryptor.ts";
import { LocalCryptoSystem } from "../background-process/src/encryption/local-crypto-system.ts";
import { judge } from "./support/judge.ts";

const TEXT_COUNT = 100_000;
const ROUNDS = 10;

/**
 * Each text exists as a string for the cryptors and as bytes for the bare loops, so the bare times
 * contain no text encoding.
 */
const texts = Array.from({ length: TEXT_COUNT }, (_, number) => `password of host ${number}`);
const plain = texts.map((text) => Buffer.from(text));
const key = randomBytes(32);

// libsodium's functions and constants can be used only after `ready` has resolved, so the nonce's
// length cannot be read earlier.
await sodium.ready;
const nonce = randomBytes(sodium.crypto_secretbox_NONCEBYTES);

/**
 * The least work that sealing and opening can take with libsodium. Key and nonce are made
 * beforehand, so no random numbers are drawn within the measured time.
 */
function bareSodium(): void {
  for (const bytes of plain) {
    const sealed = sodium.crypto_secretbox_easy(bytes, nonce, key);
    sodium.crypto_secretbox_open_easy(sealed, nonce, key);
  }
}

const vector = randomBytes(16);

/** The legacy format verifies a text before decrypting it, so each text needs two HMACs. */
function bareNode(): void {
  for (const bytes of plain) {
    const cipher = createCipheriv("aes-256-cbc", key, vector);
    const sealed = Buffer.concat([cipher.update(bytes), cipher.final()]);
    createHmac("sha256", key).update(sealed).digest();
    createHmac("sha256", key).update(sealed).digest();
    const decipher = createDecipheriv("aes-256-cbc", key, vector);
    Buffer.concat([decipher.update(sealed), decipher.final()]);
  }
}

/**
 * Returns a function, so that the cryptor is set up outside the measured time. Comparing the texts
 * makes a broken round trip stop the run instead of counting as a fast one.
 */
const sealAndOpen = (cryptor: Cryptor) => () => {
  for (const text of texts) {
    if (cryptor.decrypt(cryptor.encrypt(text) as string) !== text) throw new Error("The text was lost.");
  }
};

const salt = randomBytes(8).toString("base64");
/**
 * `limit` is the highest allowed ratio of `full` to `bare`: with 3, a round of 100 ms in bare
 * libsodium allows 300 ms for the cryptor.
 */
const pairs = [
  {
    name: "LocalCryptoSystem against libsodium",
    limit: 3,
    bare: bareSodium,
    full: sealAndOpen(new LocalCryptoSystem(LocalCryptoSystem.generateEncryptionKey())),
  },
  {
    name: "the older family against Node's AES and HMAC",
    limit: 2,
    bare: bareNode,
    full: sealAndOpen(legacyPasswordCryptor(salt, salt, "password")),
  },
];

function measure(work: () => void): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}

// The fastest round counts, since other load on the machine can only slow a round down.
const times = pairs.map(() => ({ bare: Number.POSITIVE_INFINITY, full: Number.POSITIVE_INFINITY }));
/**
 * Taken after one full round, when each task has run once and the memory it needs to get going is
 * already included. What is added later comes from repetition.
 */
let memoryAfterFirst = 0;
for (let round = 0; round < ROUNDS; round++) {
  for (const [index, { bare, full }] of pairs.entries()) {
    const fastest = times[index]!;
    // Starting from infinity, the first time is always kept. Times of 120, 100 and 110 ms leave
    // 100.
    fastest.bare = Math.min(fastest.bare, measure(bare));
    fastest.full = Math.min(fastest.full, measure(full));
  }
  if (round === 0) memoryAfterFirst = process.memoryUsage().rss;
}

for (const [index, { name, limit }] of pairs.entries()) {
  const { bare, full } = times[index]!;
  judge(name, [full, bare], limit);
}
const memory = process.memoryUsage().rss;
judge(`memory after ${ROUNDS} rounds, against the first`, [memory / 1e6, memoryAfterFirst / 1e6], 1.1, "MB");
