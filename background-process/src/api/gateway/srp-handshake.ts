/*
 * Wraps the native SRP client for one exchange and converts between its bytes and the base64 of
 * the messages. Making a verifier or a client proof starts the client; checking the server's proof
 * and decrypting the token then use that same session, so they must come later and on the same
 * instance.
 */
import { FromEncryptionKey } from "#native/libvellmar/crypto.ts";
import { SrpClient } from "#native/libvellmar/srp.ts";
import type { InitialResponse } from "#shared/cloud/gateway.ts";
import { SafeToLogError } from "#shared/errors.ts";

const toBytes = (text: string) => Buffer.from(text, "base64");
const toText = (bytes: Uint8Array) => Buffer.from(bytes).toString("base64");

type Identity = Pick<InitialResponse, "identifier" | "salt"> & { password: string };

/** The client side of one SRP password proof. All bytes are sent as base64. */
export class SrpHandshake {
  /**
   * Undefined until a verifier or a client proof is requested. The token decryption below reads it
   * too.
   */
  srpClient: SrpClient | undefined;

  async generateVerifier(identity: Identity): Promise<{ verifier: string }> {
    return { verifier: toText((await this.#start(identity)).generateVerifier()) };
  }

  async generateClientProof({ publicData = "", ...identity }: InitialResponse & { password: string }) {
    const { session } = await this.#start(identity);
    // The proof depends on the server's public value, so that must be accepted before the proof is
    // generated.
    if (!session.agreeServerPublicValue(toBytes(publicData)))
      throw new Error("Server public value is invalid");
    return { public_data: toText(session.getPublicValue()), proof: toText(session.generateProof()!) };
  }

  /** Only a server that knows the verifier can make the proof. */
  checkServerProof(proof: string): true {
    // Without a started client the optional chain gives undefined, so the check fails instead of
    // passing.
    if (this.srpClient?.session.validateServerProof(toBytes(proof))) return true;
    throw new SafeToLogError("Server proof is invalid");
  }

  async #start({ identifier, password, salt }: Identity): Promise<SrpClient> {
    // A second start replaces the session, and proofs of the earlier one no longer fit.
    this.srpClient = await SrpClient.create({ identifier, password, salt: toBytes(salt) });
    return this.srpClient;
  }
}

/** Decrypts the API token with this exchange's session key. */
export function decryptGatewayApiToken({ srpClient }: SrpHandshake, salt: string, sealed: string): string {
  // The key comes from the session and the salt sent along with the token, so another session
  // cannot open it.
  const key = srpClient?.session.getSaltedSecretKey(toBytes(salt));
  if (!key) throw new SafeToLogError("Cannot get encryptionKey from session salt");
  const token = new FromEncryptionKey(key).decrypt(toBytes(sealed));
  if (!token) throw new SafeToLogError("Cannot decrypt api token");
  return Buffer.from(token).toString();
}
