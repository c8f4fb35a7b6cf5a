import { createHash, getDiffieHellman, hkdfSync, randomBytes, timingSafeEqual } from "node:crypto";
import { deriveFromPassword } from "./crypto.ts";

/**
 * Proves a password without revealing it (SRP-6a, with SHA-256 and the 3072-bit group of RFC 5054). An attacker who
 * steals a server's verifiers still has to guess the passwords, at the cost of `deriveFromPassword` per guess.
 */

const PRIME_BYTES = 384;
const SECRET_BYTES = 32;
export const SRP_SALT_BYTES = 16;

// The prime is that of a named group, which has another generator.
const prime = toNumber(getDiffieHellman("modp15").getPrime());
const generator = 5n;

const hash = (...parts: Uint8Array[]): Buffer => {
  const digest = createHash("sha256");
  for (const part of parts) digest.update(part);
  return digest.digest();
};

function toNumber(bytes: Uint8Array): bigint {
  return bytes.length === 0 ? 0n : BigInt(`0x${Buffer.from(bytes).toString("hex")}`);
}

/** Padded to the prime's length, so that both sides hash the same bytes. */
function toBytes(number: bigint): Buffer {
  return Buffer.from(number.toString(16).padStart(PRIME_BYTES * 2, "0"), "hex");
}

const multiplier = toNumber(hash(toBytes(prime), toBytes(generator)));

function power(base: bigint, exponent: bigint): bigint {
  let result = 1n;
  for (const bit of exponent.toString(2)) {
    result = (result * result) % prime;
    if (bit === "1") result = (result * base) % prime;
  }
  return result;
}

const remainder = (number: bigint) => ((number % prime) + prime) % prime;

/** What is sent instead of the password where an SRP proof is not possible. */
const hashOfPassword = (password: string) => createHash("sha256").update(password).digest("hex");

async function derivePrivateValue(passwordHash: string, salt: Uint8Array): Promise<bigint> {
  return toNumber(await deriveFromPassword(Buffer.from(passwordHash), salt));
}

/** The verifier that a server stores. It takes the password's hash, because some callers only have that. */
export async function makeVerifier(passwordHash: string, salt: Uint8Array): Promise<Uint8Array> {
  return toBytes(power(generator, await derivePrivateValue(passwordHash, salt)));
}

/** The secret that each side computes from the other's public value. Both are equal only if the password is right. */
class SharedSecret {
  readonly #key: Buffer;
  readonly clientProof: Buffer;
  readonly serverProof: Buffer;

  constructor(
    identity: { identifier: string; salt: Uint8Array },
    clientValue: bigint,
    serverValue: bigint,
    secret: bigint,
  ) {
    this.#key = hash(toBytes(secret));
    const [ofPrime, ofGenerator] = [hash(toBytes(prime)), hash(toBytes(generator))];
    const group = ofPrime.map((byte, index) => byte ^ ofGenerator[index]!);
    const values = [toBytes(clientValue), toBytes(serverValue)];
    this.clientProof = hash(
      group,
      hash(Buffer.from(identity.identifier)),
      identity.salt,
      ...values,
      this.#key,
    );
    this.serverProof = hash(toBytes(clientValue), this.clientProof, this.#key);
  }

  deriveKey(salt: Uint8Array): Uint8Array {
    return new Uint8Array(hkdfSync("sha256", this.#key, salt, "session", 32));
  }
}

/** Ties the exchange to both public values. */
const scrambler = (clientValue: bigint, serverValue: bigint) =>
  toNumber(hash(toBytes(clientValue), toBytes(serverValue)));

const isSame = (a: Uint8Array, b: Uint8Array) => a.length === b.length && timingSafeEqual(a, b);

class SrpClientSession {
  readonly #identity: { identifier: string; salt: Uint8Array };
  readonly #privateValue: bigint;
  readonly #secret = toNumber(randomBytes(SECRET_BYTES));
  readonly #publicValue = power(generator, this.#secret);
  #shared: SharedSecret | undefined;

  constructor(identity: { identifier: string; salt: Uint8Array }, privateValue: bigint) {
    this.#identity = identity;
    this.#privateValue = privateValue;
  }

  /** False for a value with which a server could pass without knowing the verifier. */
  agreeServerPublicValue(value: Uint8Array): boolean {
    const serverValue = toNumber(value);
    const scramble = scrambler(this.#publicValue, serverValue);
    if (remainder(serverValue) === 0n || scramble === 0n) return false;
    const base = remainder(serverValue - multiplier * power(generator, this.#privateValue));
    const secret = power(base, this.#secret + scramble * this.#privateValue);
    this.#shared = new SharedSecret(this.#identity, this.#publicValue, serverValue, secret);
    return true;
  }

  getPublicValue(): Uint8Array {
    return toBytes(this.#publicValue);
  }

  generateProof(): Uint8Array | undefined {
    return this.#shared?.clientProof;
  }

  validateServerProof(proof: Uint8Array): boolean {
    return this.#shared !== undefined && isSame(this.#shared.serverProof, proof);
  }

  /** A key that only the two sides of this exchange have. */
  getSaltedSecretKey(salt: Uint8Array): Uint8Array | undefined {
    return this.#shared?.deriveKey(salt);
  }
}

interface SrpIdentity {
  identifier: string;
  password: string;
  salt: Uint8Array;
}

export class SrpClient {
  readonly session: SrpClientSession;
  readonly #privateValue: bigint;

  /** Deriving the private value is deliberately slow, so it runs off the event loop. */
  static async create({ identifier, password, salt }: SrpIdentity): Promise<SrpClient> {
    const privateValue = await derivePrivateValue(hashOfPassword(password), salt);
    return new SrpClient({ identifier, salt }, privateValue);
  }

  private constructor(identity: { identifier: string; salt: Uint8Array }, privateValue: bigint) {
    this.#privateValue = privateValue;
    this.session = new SrpClientSession(identity, privateValue);
  }

  generateVerifier(): Uint8Array {
    return toBytes(power(generator, this.#privateValue));
  }
}

/** The server's side of one exchange. */
export class SrpServerSession {
  readonly #identity: { identifier: string; salt: Uint8Array };
  readonly #verifier: bigint;
  readonly #secret = toNumber(randomBytes(SECRET_BYTES));
  readonly #publicValue: bigint;
  #shared: SharedSecret | undefined;

  constructor(identity: { identifier: string; salt: Uint8Array; verifier: Uint8Array }) {
    this.#identity = identity;
    this.#verifier = toNumber(identity.verifier);
    this.#publicValue = (multiplier * this.#verifier + power(generator, this.#secret)) % prime;
  }

  getPublicValue(): Uint8Array {
    return toBytes(this.#publicValue);
  }

  /** Returns the server's proof, or undefined if the client does not know the password. */
  answerClientProof(publicValue: Uint8Array, proof: Uint8Array): Uint8Array | undefined {
    const clientValue = toNumber(publicValue);
    // With such a value the secret would be known without the password.
    if (remainder(clientValue) === 0n) return undefined;
    const scramble = scrambler(clientValue, this.#publicValue);
    const secret = power((clientValue * power(this.#verifier, scramble)) % prime, this.#secret);
    const shared = new SharedSecret(this.#identity, clientValue, this.#publicValue, secret);
    if (!isSame(shared.clientProof, proof)) return undefined;
    this.#shared = shared;
    return shared.serverProof;
  }

  getSaltedSecretKey(salt: Uint8Array): Uint8Array | undefined {
    return this.#shared?.deriveKey(salt);
  }
}
