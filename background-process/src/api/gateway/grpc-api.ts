/*
 * Runs the sign-up, login and security-token exchanges with the gateway, each on its own socket
 * and with its own SRP handshake. An exchange sends an initial request, receives the salt and
 * other parameters, answers with a verifier or a proof, and reads the final response. The shared
 * runner opens and closes the socket, records whether the service answered, and decides which
 * error the caller sees.
 */
import { z } from "zod";
import {
  type GatewayMethod,
  type gatewayRequests,
  initialResponse,
  loginResponse,
  sealedToken,
} from "#shared/cloud/gateway.ts";
import type { SignInAnswer } from "#shared/cloud/records.ts";
import { SafeToLogError, SSLVerificationError } from "#shared/errors.ts";
import { logger } from "#shared/logger/logger.ts";
import { GRPCResponseError, NotMigratedError } from "./gateway-errors.ts";
import { type GatewayConnection, GatewaySocket } from "./gateway-socket.ts";
import { decryptGatewayApiToken, SrpHandshake } from "./srp-handshake.ts";

/**
 * The caller names the one-time code authy_token; login sends it as otp_token.
 */
interface LoginRequest extends Omit<z.infer<(typeof gatewayRequests)["login_v2"]>, "otp_token"> {
  password: string;
  authy_token?: string;
}

export type SignUpRequest = z.infer<(typeof gatewayRequests)["sign-up"]> & { password: string };

type Exchange<Answer> = (socket: GatewaySocket, handshake: SrpHandshake) => Promise<Answer>;

/** Proves passwords to the cloud service without sending them. */
export class GRPCApi {
  /**
   * Called anew for each exchange, so that each gets the signal that is current when it starts.
   */
  readonly #connect: () => GatewayConnection;
  readonly #isSSLVerificationFailed: () => Promise<boolean>;

  constructor(connect: () => GatewayConnection, isSSLVerificationFailedCallback = async () => false) {
    this.#connect = connect;
    this.#isSSLVerificationFailed = isSSLVerificationFailedCallback;
  }

  /**
   * The password is split off from the request here and goes only to the handshake, which turns it
   * into a verifier.
   */
  signUp({ password, ...request }: SignUpRequest): Promise<void> {
    return this.#run("sign-up", async (socket, handshake) => {
      socket.emit("initialRequest", request);
      const specs = await socket.on("initialResponse", initialResponse);
      socket.emit("finalRequest", await handshake.generateVerifier({ ...specs, password }));
      // The content does not matter, but the wait does: a refusal or a lost connection rejects
      // here instead of passing as a successful sign-up.
      await socket.on("finalResponse", z.unknown());
    });
  }

  login({ password, authy_token, device, ...request }: LoginRequest): Promise<SignInAnswer> {
    return this.#run("login_v2", async (socket, handshake) => {
      socket.emit("initialRequest", {
        ...request,
        otp_token: authy_token,
        device: { ...device, sub_name: "" },
      });
      await provePassword(socket, handshake, password);
      const answer = await socket.on("finalResponse", loginResponse);
      return readToken("login", () => {
        const token = openToken(handshake, answer);
        // Adds the decrypted token to the credentials; nothing else of the sealed answer is passed
        // on beside them except bulk_account.
        return { credentials: { ...answer.credentials, token }, bulk_account: answer.bulk_account };
      });
    });
  }

  /** For a user who is signed in and proves the password again. */
  getSecurityToken(password: string, apiToken: string): Promise<{ token: string }> {
    return this.#run("security-token", async (socket, handshake) => {
      socket.emit("initialRequest", { token: apiToken });
      await provePassword(socket, handshake, password);
      const answer = await socket.on("finalResponse", sealedToken);
      return readToken("security-token", () => ({ token: openToken(handshake, answer) }));
    });
  }

  /**
   * Returns the exchange's answer or throws, and closes the socket in both cases. The socket stays
   * undefined when opening it fails, which is why closing it is optional.
   */
  async #run<Answer>(method: GatewayMethod, exchange: Exchange<Answer>): Promise<Answer> {
    const connection = this.#connect();
    let socket: GatewaySocket | undefined;
    try {
      socket = await GatewaySocket.open(method, connection);
      await socket.on("connect", z.unknown());
      const answer = await exchange(socket, new SrpHandshake());
      connection.addresses.contact.note(true);
      return answer;
    } catch (error) {
      // A refusal is still an answer, so the service counts as reachable. Other errors, such as a
      // timeout or a wrong server proof, count as no contact and make the addresses be forgotten.
      const isRefusal = error instanceof GRPCResponseError || error instanceof NotMigratedError;
      // A cancelled exchange tells nothing about the service, so the last known state stays.
      if (!connection.signal.aborted) connection.addresses.contact.note(isRefusal);
      if (!isRefusal) connection.addresses.forget();
      // A failed certificate check replaces the original error, whatever that was.
      if (await this.#isSSLVerificationFailed()) throw new SSLVerificationError();
      throw error;
    } finally {
      socket?.close();
    }
  }
}

async function provePassword(
  socket: GatewaySocket,
  handshake: SrpHandshake,
  password: string,
): Promise<void> {
  // The handshake needs the salt and public value from this response before it can compute a
  // proof.
  const response = await socket.on("initialResponse", initialResponse);
  socket.emit("finalRequest", await handshake.generateClientProof({ ...response, password }));
}

function openToken(
  handshake: SrpHandshake,
  { proof, token_salt, encrypted_token }: z.infer<typeof sealedToken>,
) {
  // The server must prove itself before its token is decrypted; a wrong proof throws and the token
  // is never read.
  handshake.checkServerProof(proof);
  return decryptGatewayApiToken(handshake, token_salt, encrypted_token);
}

function readToken<Answer>(exchange: string, read: () => Answer): Answer {
  try {
    return read();
  } catch (error) {
    const isOwn = error instanceof SafeToLogError;
    // Only the message of a SafeToLogError is used as the log text; other errors get a general
    // one. The error is rethrown unchanged, so the caller still fails.
    logger.exception(isOwn ? error.message : `Cannot handle final gRPC ${exchange} response`, error);
    throw error;
  }
}
