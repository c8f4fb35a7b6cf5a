import { createDecipheriv, createPrivateKey, createPublicKey, type KeyObject, sign } from "node:crypto";
import { deriveKey } from "./key-derivation.ts";
import { OPENSSH_MAGIC, WireReader } from "./key-reader.ts";
import { integerBytes, pack } from "./wire-format.ts";

/** A private key ready for use. */
export interface PrivateKey {
  /** SSH's name of the key's type. */
  type: string;
  /** The public key in SSH's wire format. */
  publicKey: Buffer;
  /**
   * Signs with the given algorithm and returns the part of the signature that follows the algorithm's name. Missing
   * when the secret is on a security key.
   */
  sign?: (data: Uint8Array, algorithm: string) => Buffer;
  securityKey?: SecurityKeyInfo;
}

/** What a security key needs in order to sign with one of its credentials. */
export interface SecurityKeyInfo {
  application: string;
  /** 1: a touch is required; 4: a PIN is required. */
  flags: number;
  keyHandle: Buffer;
}

let lastOpened: { text: string; passphrase: string; key: Promise<PrivateKey> } | undefined;

/** Opens a private key in any format that the key reader knows; rejects for a wrong passphrase. */
export function openPrivateKey(text: string, passphrase = ""): Promise<PrivateKey> {
  // A login first tests the passphrase and then uses the key. Caching spends the half second of derivation only
  // once.
  if (lastOpened?.text !== text || lastOpened.passphrase !== passphrase) {
    lastOpened = { text, passphrase, key: readPrivateKey(text, passphrase) };
  }
  return lastOpened.key;
}

export async function checkPrivateKeyEncryptedWithPassword(
  text: string,
  passphrase: string,
): Promise<boolean> {
  return openPrivateKey(text, passphrase).then(
    () => true,
    () => false,
  );
}

async function readPrivateKey(text: string, passphrase: string): Promise<PrivateKey> {
  const frame = /-----BEGIN ((?:[A-Z]+ )?PRIVATE KEY)-----([\s\S]*?)-----END \1-----/.exec(text);
  if (!frame) throw new Error("This is no private key");
  const [, label = "", content = ""] = frame;
  if (label === "OPENSSH PRIVATE KEY") return readOpenSshKey(Buffer.from(content, "base64"), passphrase);
  // OpenSSL wants lines of 64 characters, but a key that was pasted from a field of one line, for example, has blanks
  // instead of its line breaks.
  const lines = content.split(/[\r\n]+/).map((line) => line.trim());
  const isHeader = (line: string) => line.includes(":");
  const data = lines.filter((line) => !isHeader(line)).join("");
  const key = [
    `-----BEGIN ${label}-----`,
    ...lines.filter(isHeader),
    "",
    ...(data.replace(/\s+/g, "").match(/.{1,64}/g) ?? []),
    `-----END ${label}-----`,
  ].join("\n");
  return fromKeyObject(createPrivateKey({ key, passphrase }));
}

async function readOpenSshKey(bytes: Buffer, passphrase: string): Promise<PrivateKey> {
  const reader = new WireReader(bytes.subarray(OPENSSH_MAGIC.length));
  const cipher = text(reader.string());
  reader.string(); // the key derivation: there is only one
  const derivation = new WireReader(reader.string());
  reader.uint32(); // number of keys, always one
  reader.string(); // public key
  const secret = reader.string();
  const tag = reader.skip(cipher.includes("gcm") || cipher.includes("poly1305") ? 16 : 0);
  const fields = new WireReader(
    cipher === "none"
      ? secret
      : await decrypt(cipher, secret, tag, passphrase, derivation.string(), derivation.uint32()),
  );
  // The same random number is stored twice, to detect a wrong passphrase.
  const [check, repeated] = [fields.uint32(), fields.uint32()];
  if (check !== repeated || fields.isBroken) throw new Error("The passphrase does not fit the key");
  const key = readFields(text(fields.string()), fields);
  if (fields.isBroken) throw new Error("The private key is incomplete");
  return key();
}

/** Reads all fields first; the returned function builds the key once the caller knows that none is missing. */
function readFields(type: string, fields: WireReader): () => PrivateKey {
  const next = () => Buffer.from(fields.string());
  const count = (length: number) =>
    Array.from({ length }, next) as [Buffer, Buffer, Buffer, Buffer, Buffer, Buffer];
  if (type === "ssh-ed25519") {
    const [x, seed] = count(2);
    return () => fromJwk({ kty: "OKP", crv: "Ed25519", x: url(x), d: url(seed.subarray(0, 32)) });
  }
  if (type === "ssh-rsa") {
    const [n, e, d, qi, p, q] = count(6);
    const remainder = (prime: Buffer) => {
      const value = (toBigInt(d) % (toBigInt(prime) - 1n)).toString(16);
      return Buffer.from(value.padStart(value.length + (value.length % 2), "0"), "hex");
    };
    return () => {
      const numbers = { n, e, d, qi, p, q, dp: remainder(p), dq: remainder(q) };
      const digits = Object.entries(numbers).map(([name, value]) => [name, url(unsigned(value))]);
      return fromJwk({ kty: "RSA", ...Object.fromEntries(digits) });
    };
  }
  if (type.startsWith("ecdsa-sha2-")) {
    const [curve, point, secret] = count(3);
    return () => {
      const size = (point.length - 1) / 2;
      const d = Buffer.concat([Buffer.alloc(size), secret]).subarray(-size);
      const [x, y] = [point.subarray(1, 1 + size), point.subarray(1 + size)];
      return fromJwk({ kty: "EC", crv: `P-${text(curve).slice(-3)}`, x: url(x), y: url(y), d: url(d) });
    };
  }
  if (type === "ssh-dss") {
    const numbers = count(5);
    return () => {
      const der = derSequence([Buffer.from([0]), ...numbers]).toString("base64");
      return fromKeyObject(
        createPrivateKey(`-----BEGIN DSA PRIVATE KEY-----\n${der}\n-----END DSA PRIVATE KEY-----`),
      );
    };
  }
  if (type.startsWith("ssh-mldsa")) {
    const [publicKey, seed] = count(2);
    const alg = `ML-DSA-${type.slice(-2)}`;
    return () => fromJwk({ kty: "AKP", alg, pub: url(publicKey), priv: url(seed.subarray(0, 32)) });
  }
  if (type.startsWith("sk-")) {
    const publicFields = type.startsWith("sk-ecdsa-") ? [next(), next()] : [next()];
    const application = next();
    const flags = fields.skip(1)[0] ?? 0;
    const keyHandle = next();
    return () => ({
      type,
      publicKey: pack(type, ...publicFields, application),
      securityKey: { application: text(application), flags, keyHandle },
    });
  }
  throw new Error(`Keys of the type ${type} are not supported`);
}

function fromJwk(key: Record<string, string>): PrivateKey {
  return fromKeyObject(createPrivateKey({ format: "jwk", key }));
}

function fromKeyObject(key: KeyObject): PrivateKey {
  const publicKey = sshPublicKey(key);
  const type = text(new WireReader(publicKey).string());
  return { type, publicKey, sign: (data, algorithm) => pack(signature(key, data, algorithm)) };
}

/** The public half of a key in SSH's wire format. */
export function sshPublicKey(key: KeyObject): Buffer {
  if (key.asymmetricKeyType === "dsa") {
    return pack("ssh-dss", ...derIntegers(createPublicKey(key).export({ type: "spki", format: "der" })));
  }
  const jwk = key.export({ format: "jwk" }) as Record<string, string>;
  const part = (name: string) => Buffer.from(jwk[name]!, "base64url");
  switch (jwk.kty) {
    case "RSA":
      return pack("ssh-rsa", integerBytes(part("e")), integerBytes(part("n")));
    case "EC": {
      const curve = `nistp${jwk.crv!.slice(2)}`;
      return pack(`ecdsa-sha2-${curve}`, curve, Buffer.concat([Buffer.from([4]), part("x"), part("y")]));
    }
    case "AKP":
      return pack(`ssh-mldsa-${jwk.alg!.slice(-2)}`, part("pub"));
    default:
      return pack("ssh-ed25519", part("x"));
  }
}

/** The hash of every signature algorithm that takes one; the others hash by themselves. */
const hashes: Record<string, string> = {
  "rsa-sha2-256": "sha256",
  "rsa-sha2-512": "sha512",
  "ssh-rsa": "sha1",
  "ssh-dss": "sha1",
  "ecdsa-sha2-nistp256": "sha256",
  "ecdsa-sha2-nistp384": "sha384",
  "ecdsa-sha2-nistp521": "sha512",
};

function signature(key: KeyObject, data: Uint8Array, algorithm: string): Buffer {
  const bytes = sign(hashes[algorithm] ?? null, data, { key, dsaEncoding: "ieee-p1363" });
  if (!algorithm.startsWith("ecdsa-")) return bytes;
  const half = bytes.length / 2;
  return pack(integerBytes(bytes.subarray(0, half)), integerBytes(bytes.subarray(half)));
}

async function decrypt(
  cipher: string,
  secret: Uint8Array,
  tag: Uint8Array,
  passphrase: string,
  salt: Uint8Array,
  rounds: number,
): Promise<Buffer> {
  if (cipher.startsWith("chacha20")) {
    const key = await deriveKey(passphrase, salt, rounds, 64);
    // The first block of the key stream belongs to the tag; a wrong passphrase shows in the plain text anyway.
    const counter = Buffer.alloc(16);
    counter[0] = 1;
    return createDecipheriv("chacha20", key.subarray(0, 32), counter).update(secret);
  }
  const aes = /^aes(128|192|256)-(ctr|cbc|gcm)/.exec(cipher);
  if (!aes && cipher !== "3des-cbc") throw new Error(`Keys encrypted with ${cipher} are not supported`);
  const keyLength = aes ? Number(aes[1]) / 8 : 24;
  const vectorLength = aes ? (aes[2] === "gcm" ? 12 : 16) : 8;
  const key = await deriveKey(passphrase, salt, rounds, keyLength + vectorLength);
  const name = aes ? `aes-${aes[1]}-${aes[2]}` : "des-ede3-cbc";
  const decipher = createDecipheriv(
    name as "aes-256-gcm",
    key.subarray(0, keyLength),
    key.subarray(keyLength),
  ).setAutoPadding(false);
  if (tag.length > 0) decipher.setAuthTag(tag);
  return Buffer.concat([decipher.update(secret), decipher.final()]);
}

/** All integers in DER data, in order, at any depth. */
function derIntegers(der: Buffer): Buffer[] {
  const found: Buffer[] = [];
  for (let at = 0; at < der.length; ) {
    const tag = der[at]!;
    const lengthBytes = der[at + 1]! < 0x80 ? 0 : der[at + 1]! - 0x80;
    const start = at + 2 + lengthBytes;
    const end = start + (lengthBytes > 0 ? der.readUIntBE(at + 2, lengthBytes) : der[at + 1]!);
    const value = der.subarray(start, end);
    if (tag === 0x02) found.push(value);
    // A bit string begins with the number of its unused bits.
    if (tag === 0x30 || tag === 0x03) found.push(...derIntegers(value.subarray(tag === 0x03 ? 1 : 0)));
    at = end;
  }
  return found;
}

function derSequence(integers: Buffer[]): Buffer {
  const value = (tag: number, bytes: Buffer) => {
    const length = Buffer.from([0x82, bytes.length >> 8, bytes.length & 0xff]);
    return Buffer.concat([Buffer.from([tag]), length, bytes]);
  };
  return value(0x30, Buffer.concat(integers.map((integer) => value(0x02, integer))));
}

const text = (bytes: Uint8Array) => Buffer.from(bytes).toString("latin1");
const url = (bytes: Uint8Array) => Buffer.from(bytes).toString("base64url");
const toBigInt = (bytes: Buffer) => BigInt(`0x${bytes.toString("hex") || "0"}`);
const unsigned = (bytes: Buffer) =>
  bytes.subarray(
    Math.max(
      0,
      bytes.findIndex((byte) => byte !== 0),
    ),
  );
