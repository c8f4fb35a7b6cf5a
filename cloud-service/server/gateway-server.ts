import { FromEncryptionKey } from "#native/libvellmar/crypto.ts";
import { SRP_SALT_BYTES, SrpServerSession } from "#native/libvellmar/srp.ts";
import {
  GatewayErrorCode,
  type GatewayErrorName,
  type GatewayMethod,
  gatewayFrame,
  gatewayRequests,
  proofRequest,
  SignUpErrorCode,
  verifierRequest,
} from "#shared/cloud/gateway.ts";
import { CloudStatus } from "#shared/cloud/operations.ts";
import { type Account, drawSrpSpecs } from "../accounts/accounts.ts";
import { type Guesser, guesserWith, WRONG_PASSWORD } from "../accounts/passwords.ts";
import { identify, signIn } from "../accounts/sign-in.ts";
import { checkSignUp, readSignUp, signUp } from "../accounts/sign-up.ts";
import { drawSalt } from "../secrets.ts";
import type { ServiceParts } from "../service-parts.ts";
import type { ClientSocket } from "../web/client-socket.ts";
import { GatewayRefused, Refused } from "../web/refused.ts";
import type { NextAnswers } from "./next-answers.ts";

/** The answer to the first frame, and what takes the second one. */
interface Started {
  response: object;
  finish(request: unknown): object;
}

type Exchange = (request: unknown, address: string | undefined) => Started | Promise<Started>;

const keysByStatus: Record<number, GatewayErrorName> = {
  401: "INVALID_PROOF",
  403: "LOGIN_APPROVE_REQUIRED",
  408: "UNAUTHENTICATED",
  429: "THROTTLED",
  500: "UNKNOWN",
  [CloudStatus.oneTimeCodeRequired]: "OTP_TOKEN_REQUIRED",
  [CloudStatus.deletionScheduled]: "DELETION_IS_SCHEDULED",
  [CloudStatus.accessBlocked]: "APP_OUTDATED",
};

const toBytes = (text: string) => Buffer.from(text, "base64");
const toText = (bytes: Uint8Array) => Buffer.from(bytes).toString("base64");

function makeExchanges(parts: ServiceParts): Record<GatewayMethod, Exchange> {
  const { accounts, passwords, sessions } = parts;

  /**
   * Calls `accept` once the client has proven the password, and encrypts the resulting token for that client alone.
   */
  const provePassword = (
    account: Account,
    guesser: Guesser,
    refusal: string,
    accept: () => { token: string; rest?: object },
  ): Started => {
    const { identifier, srp_salt, verifier } = account;
    const srp = new SrpServerSession({ identifier, salt: toBytes(srp_salt), verifier: toBytes(verifier) });
    return {
      response: { identifier, salt: srp_salt, publicData: toText(srp.getPublicValue()) },
      finish(request) {
        const { public_data, proof } = proofRequest.parse(request);
        passwords.requireUnchanged(account);
        passwords.refuseAfterManyTries(account, guesser);
        const serverProof = srp.answerClientProof(toBytes(public_data), toBytes(proof));
        if (!serverProof) {
          passwords.noteWrongTry(account, guesser);
          throw new GatewayRefused("INVALID_PROOF", refusal);
        }
        const { token, rest } = accept();
        const token_salt = drawSalt(SRP_SALT_BYTES);
        const system = new FromEncryptionKey(srp.getSaltedSecretKey(toBytes(token_salt))!);
        const encrypted_token = toText(system.encrypt(Buffer.from(token))!);
        return { proof: toText(serverProof), token_salt, encrypted_token, ...rest };
      },
    };
  };

  return {
    login_v2(request, address) {
      const { device, otp_token, ...names } = gatewayRequests.login_v2.parse(request);
      const { account, ticket } = identify(parts, names);
      if (account.encryption_schema === "v3") throw new GatewayRefused("NOT_MIGRATED");
      const guesser = passwords.guesserIn(address);
      return provePassword(account, guesser, WRONG_PASSWORD, () => {
        const { credentials, bulk_account } = signIn(
          parts,
          accounts.get(account.id),
          { device, guesser },
          otp_token,
          ticket,
        );
        const { token, ...keys } = credentials;
        return { token, rest: { credentials: keys, bulk_account } };
      });
    },
    "security-token"(request) {
      const { token } = gatewayRequests["security-token"].parse(request);
      const session = sessions.find(token);
      const { account } = session;
      const guesser = guesserWith(session);
      if (account.encryption_schema === "v3") throw new GatewayRefused("NOT_MIGRATED");
      return provePassword(account, guesser, "Wrong password.", () => {
        passwords.forgetWrongTries(account, guesser);
        return { token: passwords.issueSecurityToken(sessions.find(token).account) };
      });
    },
    async "sign-up"(request) {
      const asked = await readSignUp(parts, gatewayRequests["sign-up"].parse(request));
      checkSignUp(parts, asked);
      const specs = drawSrpSpecs();
      return {
        response: specs,
        finish(request) {
          signUp(parts, asked, specs, verifierRequest.parse(request).verifier);
          return {};
        },
      };
    },
  };
}

/** Serves the sign-in gateway: one exchange of two requests and two responses per socket. */
export function gatewayServer(parts: ServiceParts, nextAnswers: NextAnswers) {
  const exchanges = makeExchanges(parts);
  return (client: ClientSocket, method: string): void => {
    const { socket } = client;
    const exchange = Object.hasOwn(exchanges, method) ? exchanges[method as GatewayMethod] : undefined;
    if (!exchange) return void socket.close();
    const next = nextAnswers.take(method);
    let isBegun = false;
    let finish: Started["finish"] | undefined;
    const take = async (frame: unknown): Promise<void> => {
      if (next === "silence") return;
      if (typeof next === "number") throw new Refused(next, "Refused.");
      const [event, payload] = gatewayFrame.parse(frame);
      if (event === "initialRequest" && !isBegun) {
        isBegun = true;
        const started = await exchange(payload, client.address);
        finish = started.finish;
        client.send(["initialResponse", started.response]);
      } else if (event === "finalRequest" && finish) {
        const answer = finish(payload);
        if (next === "lost") return socket.terminate();
        client.send(["finalResponse", answer]);
        socket.close();
      }
    };
    client.onFrame(
      (frame) => parts.programRequests.serve(client.programKey, undefined, () => take(frame)),
      (refusal) => {
        client.send(["grpc-error-response", describe(refusal)]);
        socket.close();
      },
    );
  };
}

function describe(refusal: Refused): { code: number; key: GatewayErrorName; message: string } {
  const key =
    refusal instanceof GatewayRefused ? refusal.key : (keysByStatus[refusal.status] ?? "INVALID_ARGUMENT");
  const [text] = Object.values(refusal.body).flat();
  return { code: { ...GatewayErrorCode, ...SignUpErrorCode }[key], key, message: String(text) };
}
