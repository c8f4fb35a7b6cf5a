import { Duplex } from "node:stream";
import { WireReader } from "./key-reader.ts";
import { openPrivateKey, type PrivateKey } from "./private-key.ts";
import { pack } from "./wire-format.ts";

interface AgentKey {
  publicKey: Buffer;
  /** Missing for keys that are signed with elsewhere. */
  privateKey?: PrivateKey;
}

/** Signs with a key whose secret is not in the storage. An empty result is a refusal. */
export type AgentSigner = (publicKey: Buffer, data: Buffer) => Promise<Uint8Array>;

/** The keys that programs on a host may use through a forwarded agent. */
export class SshAgentStorage {
  #keys = new Map<string, AgentKey>();

  /** Takes a private key, or the public key or certificate of one that is held here or signed with elsewhere. */
  async addKey(key: { privateKey: string; password: string } | { publicKey: string }): Promise<void> {
    if ("privateKey" in key) {
      const privateKey = await openPrivateKey(key.privateKey, key.password);
      this.#add({ publicKey: privateKey.publicKey, privateKey: privateKey.sign && privateKey });
      return;
    }
    const publicKey = Buffer.from(key.publicKey.trim().split(/\s+/)[1] ?? "", "base64");
    this.#add({ publicKey, privateKey: this.#certifiedKey(publicKey) });
  }

  get publicKeys(): Buffer[] {
    return [...this.#keys.values()].map(({ publicKey }) => publicKey);
  }

  /** The signature with the name of its algorithm, or nothing when the key can not be used. */
  async sign(
    publicKey: Buffer,
    data: Buffer,
    flags: number,
    signElsewhere: AgentSigner,
  ): Promise<Buffer | undefined> {
    const key = this.#keys.get(publicKey.toString("base64"));
    if (!key) return undefined;
    const type = key.privateKey?.type ?? Buffer.from(new WireReader(publicKey).string()).toString("latin1");
    // A signature for a certificate names the type of the key alone. Only those of security keys get here.
    const algorithm = type === "ssh-rsa" ? rsaAlgorithm(flags) : type.replace("-cert-v01", "");
    const signature = key.privateKey?.sign?.(data, algorithm) ?? (await signElsewhere(publicKey, data));
    return signature.length > 0 ? Buffer.concat([pack(algorithm), signature]) : undefined;
  }

  #add(key: AgentKey): void {
    this.#keys.set(key.publicKey.toString("base64"), key);
  }

  /** A certificate repeats the values of the key that it is for. */
  #certifiedKey(certificate: Buffer): PrivateKey | undefined {
    for (const { publicKey, privateKey } of this.#keys.values()) {
      if (privateKey && certificate.includes(publicKey.subarray(4 + privateKey.type.length)))
        return privateKey;
    }
    return undefined;
  }
}

const rsaAlgorithm = (flags: number) => (flags & 4 ? "rsa-sha2-512" : flags & 2 ? "rsa-sha2-256" : "ssh-rsa");

const FAILURE = 5;
const REQUEST_IDENTITIES = 11;
const IDENTITIES_ANSWER = 12;
const SIGN_REQUEST = 13;
const SIGN_RESPONSE = 14;
const MAX_REQUEST_SIZE = 256 * 1024;

/** Serves one client connection in OpenSSH's agent protocol. */
export function serveAgent(storage: SshAgentStorage, signElsewhere: AgentSigner): Duplex {
  let received = Buffer.alloc(0);
  const answer = async (request: Buffer): Promise<Buffer> => {
    const reader = new WireReader(request.subarray(1));
    if (request[0] === REQUEST_IDENTITIES) {
      const keys = storage.publicKeys;
      return Buffer.concat([
        Buffer.from([IDENTITIES_ANSWER]),
        pack(keys.length, ...keys.flatMap((key) => [key, ""])),
      ]);
    }
    if (request[0] === SIGN_REQUEST) {
      const [publicKey, data, flags] = [
        Buffer.from(reader.string()),
        Buffer.from(reader.string()),
        reader.uint32(),
      ];
      const signature = await storage.sign(publicKey, data, flags, signElsewhere).catch(() => undefined);
      if (signature) return Buffer.concat([Buffer.from([SIGN_RESPONSE]), pack(signature)]);
    }
    return Buffer.from([FAILURE]);
  };
  const stream = new Duplex({
    read() {},
    async write(chunk: Buffer, _encoding, done) {
      received = Buffer.concat([received, chunk]);
      while (received.length >= 4 && received.length >= 4 + received.readUInt32BE(0)) {
        const end = 4 + received.readUInt32BE(0);
        const request = received.subarray(4, end);
        received = received.subarray(end);
        stream.push(pack(await answer(request)));
      }
      done(received.length > MAX_REQUEST_SIZE ? new Error("A request to the agent is too long") : null);
    },
    final(done) {
      stream.push(null);
      done();
    },
  });
  return stream.on("error", () => {});
}
