import type { WebSocket } from "ws";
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
import { WRONG_PASSWORD } from "../accounts/passwords.ts";
import { signIn } from "../accounts/sign-in.ts";
import { checkSignUp, SignUpRefused, signUp } from "../accounts/sign-up.ts";
import { drawSalt } from "../secrets.ts";
import type { ServiceParts } from "../service-parts.ts";
import type { NextAnswers } from "./next-answers.ts";
import { Refused } from "./refused.ts";

/** Takes the first frame, and answers it with what the second one must prove or bring. */
type Exchange = (request: unknown) => { response: object; finish(request: unknown): object };

class GatewayRefused extends Error {
  override name = "GatewayRefused";
  readonly key: GatewayErrorName;

  constructor(key: GatewayErrorName, message = "") {
    super(message);
    this.key = key;
  }
}

const keysByStatus: Record<number, GatewayErrorName> = {
  401: "INVALID_PROOF",
  403: "LOGIN_APPROVE_REQUIRED",
  408: "UNAUTHENTICATED",
  429: "THROTTLED",
  [CloudStatus.oneTimeCodeRequired]: "OTP_TOKEN_REQUIRED",
  [CloudStatus.deletionScheduled]: "DELETION_IS_SCHEDULED",
  [CloudStatus.accessBlocked]: "APP_OUTDATED",
};

const toBytes = (text: string) => Buffer.from(text, "base64");
const toText = (bytes: Uint8Array) => Buffer.from(bytes).toString("base64");

function makeExchanges(parts: ServiceParts): Record<GatewayMethod, Exchange> {
  const { accounts, passwords, sessions } = parts;

  /** Goes on with `accept` once the client has proven the password; the token that gives is sealed for it alone. */
  const provePassword = (
    account: Account,
    accept: () => { token: string; rest?: object },
  ): ReturnType<Exchange> => {
    const { identifier, srp_salt, verifier } = account;
    const srp = new SrpServerSession({ identifier, salt: toBytes(srp_salt), verifier: toBytes(verifier) });
    return {
      response: { identifier, salt: srp_salt, publicData: toText(srp.getPublicValue()) },
      finish(request) {
        const { public_data, proof } = proofRequest.parse(request);
        passwords.refuseAfterManyTries(account);
        const serverProof = srp.answerClientProof(toBytes(public_data), toBytes(proof));
        if (!serverProof) {
          passwords.noteWrongTry(account);
          throw new GatewayRefused("INVALID_PROOF", WRONG_PASSWORD);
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
    login_v2(request) {
      const { email, device, otp_token, firebase_token, domain_sso_token } =
        gatewayRequests.login_v2.parse(request);
      if (firebase_token || domain_sso_token) throw new GatewayRefused("INVALID_ARGUMENT");
      const account = accounts.find(email);
      if (!account) throw new GatewayRefused("INVALID_PROOF", WRONG_PASSWORD);
      if (account.encryption_schema === "v3") throw new GatewayRefused("NOT_MIGRATED");
      return provePassword(account, () => {
        const { credentials, bulk_account } = signIn(parts, accounts.get(account.id), device, otp_token);
        const { token, ...keys } = credentials;
        return { token, rest: { credentials: keys, bulk_account } };
      });
    },
    "security-token"(request) {
      const { account } = sessions.find(gatewayRequests["security-token"].parse(request).token);
      if (account.encryption_schema === "v3") throw new GatewayRefused("NOT_MIGRATED");
      return provePassword(account, () => {
        passwords.forgetWrongTries(account);
        return { token: passwords.issueSecurityToken(account) };
      });
    },
    "sign-up"(request) {
      const fields = gatewayRequests["sign-up"].parse(request);
      if (fields.firebase_token) throw new SignUpRefused("SIGNUP_INVALID_SSO_TOKEN");
      const asked = { email: fields.email.trim(), code: fields.email_verification_code };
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

/** Serves the sign-in gateway: one exchange of two questions and two answers on each socket. */
export function gatewayServer(parts: ServiceParts, nextAnswers: NextAnswers) {
  const exchanges = makeExchanges(parts);
  return (socket: WebSocket, method: string): void => {
    const exchange = Object.hasOwn(exchanges, method) ? exchanges[method as GatewayMethod] : undefined;
    if (!exchange) return void socket.close();
    const next = nextAnswers.take(method);
    const emit = (event: string, payload: unknown) => socket.send(JSON.stringify([event, payload]));
    let finish: ReturnType<Exchange>["finish"] | undefined;
    socket.on("message", (data) => {
      if (next === "silence") return;
      try {
        if (typeof next === "number") throw new Refused(next, "Refused.");
        const [event, payload] = gatewayFrame.parse(JSON.parse(String(data)));
        if (event === "initialRequest" && !finish) {
          const started = exchange(payload);
          finish = started.finish;
          emit("initialResponse", started.response);
        } else if (event === "finalRequest" && finish) {
          const answer = finish(payload);
          if (next === "lost") return socket.terminate();
          emit("finalResponse", answer);
          socket.close();
        }
      } catch (error) {
        emit("grpc-error-response", describe(error));
        socket.close();
      }
    });
  };
}

function describe(error: unknown): { code: number; key: GatewayErrorName; message: string } {
  const withCode = (key: GatewayErrorName, message = "") => ({
    code: { ...GatewayErrorCode, ...SignUpErrorCode }[key],
    key,
    message,
  });
  if (error instanceof GatewayRefused || error instanceof SignUpRefused)
    return withCode(error.key, error.message);
  if (error instanceof Refused) {
    const [text] = Object.values(error.body).flat();
    return withCode(keysByStatus[error.status] ?? "INVALID_ARGUMENT", String(text));
  }
  if (!(error instanceof Error && error.name === "ZodError")) console.error("A sign-in has failed:", error);
  return withCode("INVALID_ARGUMENT");
}
