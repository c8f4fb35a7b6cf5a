import { createCipheriv, generateKeyPair, type KeyObject, randomBytes } from "node:crypto";
import { promisify } from "node:util";
import type { SkKeyInfo } from "#shared/fido/devices.ts";
import type { KeygenOptions, KeyPairTexts, KeyProtection } from "#shared/records/key-types.ts";
import { deriveKey } from "./key-derivation.ts";
import { OPENSSH_MAGIC } from "./key-reader.ts";
import { sshPublicKey } from "./private-key.ts";
import { publicKeyLine } from "./public-key.ts";
import { integerBytes, pack } from "./wire-format.ts";

const DEFAULT_ROUNDS = 16;
const SALT_BYTES = 16;

/** Each with its name in the file and its name in Node. The initial vector is one block long. */
const ciphers = {
  aes256: { name: "aes256-ctr", algorithm: "aes-256-ctr", keyLength: 32, blockSize: 16 },
  aes128: { name: "aes128-ctr", algorithm: "aes-128-ctr", keyLength: 16, blockSize: 16 },
  des3: { name: "3des-cbc", algorithm: "des-ede3-cbc", keyLength: 24, blockSize: 8 },
};
const UNENCRYPTED_BLOCK_SIZE = 8;

/** Makes a key pair in OpenSSH's format. Other work goes on meanwhile. */
export async function generateSshKey(options: KeygenOptions): Promise<KeyPairTexts> {
  const key = await makePrivateKey(options);
  const publicKey = sshPublicKey(key);
  return writeKeyPair(publicKey, privateFields(key, publicKey), options);
}

/** The key pair by which SSH knows a credential on a security key. */
export function convertSkKeyInfoToSshKey(
  { publicKey, flags, keyHandle }: SkKeyInfo,
  protection: KeyProtection,
): Promise<KeyPairTexts> {
  const fields = Buffer.concat([publicKey, Buffer.of(flags), pack(keyHandle, "")]);
  return writeKeyPair(publicKey, fields, { ...protection, comment: "" });
}

async function makePrivateKey({ type, bits, curve }: KeygenOptions): Promise<KeyObject> {
  const generate = promisify(generateKeyPair);
  switch (type) {
    case "ed":
      return (await generate("ed25519")).privateKey;
    case "ec":
      return (await generate("ec", { namedCurve: curve })).privateKey;
    case "rsa":
      return (await generate("rsa", { modulusLength: Number(bits) })).privateKey;
    case "ml-dsa":
      return (await generate(`ml-dsa-${bits}` as "ed25519")).privateKey;
  }
}

/** The key as the secret part of the file holds it, from the name of its type on. */
function privateFields(key: KeyObject, publicKey: Buffer): Buffer {
  const jwk = key.export({ format: "jwk" }) as Record<string, string>;
  const part = (name: string) => Buffer.from(jwk[name]!, "base64url");
  const integer = (name: string) => integerBytes(part(name));
  switch (jwk.kty) {
    case "RSA":
      return pack("ssh-rsa", ...["n", "e", "d", "qi", "p", "q"].map(integer));
    case "EC":
      return Buffer.concat([publicKey, pack(integer("d"))]);
    case "AKP":
      return Buffer.concat([publicKey, pack(part("priv"))]);
    default:
      return Buffer.concat([publicKey, pack(Buffer.concat([part("d"), part("x")]))]);
  }
}

async function writeKeyPair(
  publicKey: Uint8Array,
  fields: Buffer,
  { comment, password, encoding = "aes256", rounds = DEFAULT_ROUNDS }: KeyProtection & { comment: string },
): Promise<KeyPairTexts> {
  // The same random number is stored twice, to detect a wrong passphrase.
  const check = randomBytes(4);
  const secret = Buffer.concat([check, check, fields, pack(comment)]);
  let body: Buffer;
  if (password === "") {
    body = pack("none", "none", "", 1, publicKey, padded(secret, UNENCRYPTED_BLOCK_SIZE));
  } else {
    const { name, algorithm, keyLength, blockSize } = ciphers[encoding];
    const salt = randomBytes(SALT_BYTES);
    const key = await deriveKey(password, salt, rounds, keyLength + blockSize);
    const cipher = createCipheriv(algorithm, key.subarray(0, keyLength), key.subarray(keyLength));
    const encrypted = cipher.setAutoPadding(false).update(padded(secret, blockSize));
    body = pack(name, "bcrypt", pack(salt, rounds), 1, publicKey, encrypted);
  }
  const text = Buffer.concat([Buffer.from(OPENSSH_MAGIC), body]).toString("base64");
  const lines = text.match(/.{1,70}/g)!.join("\n");
  return {
    private_key: `-----BEGIN OPENSSH PRIVATE KEY-----\n${lines}\n-----END OPENSSH PRIVATE KEY-----\n`,
    public_key: `${publicKeyLine(publicKey)} ${comment}`.trim(),
  };
}

/** OpenSSH checks that the padding counts up from 1. */
function padded(bytes: Buffer, blockSize: number): Buffer {
  const length = (blockSize - (bytes.length % blockSize)) % blockSize;
  return Buffer.concat([bytes, Uint8Array.from({ length }, (_, index) => index + 1)]);
}
