import type { GatewayErrorCode, GatewayFailure, SignUpErrorCode } from "#shared/cloud/gateway.ts";
import {
  GatewayErrorCode as codes,
  SignUpErrorCode as signUpCodes,
  USER_ALREADY_EXISTS,
} from "#shared/cloud/gateway.ts";
import { INVALID_CAPTCHA } from "#shared/cloud/operations.ts";
import { registerIpcError } from "#shared/codec/errors.ts";
import { SafeToLogError } from "#shared/errors.ts";
import { UNEXPLAINED } from "#shared/failure.ts";

/** An error from the sign-in gateway, with the HTTP status that the same error has over REST. */
export class GRPCResponseError extends Error {
  override name = "GRPCResponseError";
  readonly status: number;

  constructor(message = "", status = 0) {
    super(message);
    this.status = status;
  }
}

registerIpcError(GRPCResponseError);

/** The service only has the account's password in the older format. */
export class NotMigratedError extends Error {
  override name = "NotMigratedError";
}

type Name = keyof typeof GatewayErrorCode;

/** An entry without a message shows the gateway's own text. */
const refusals: Partial<Record<Name, { status: number; message?: string }>> = {
  INVALID_ARGUMENT: { status: 400, message: UNEXPLAINED },
  OTP_TOKEN_REQUIRED: { status: 487 },
  OTP_TOKEN_ERROR: { status: 487 },
  DELETION_IS_SCHEDULED: { status: 488 },
  APP_OUTDATED: { status: 490 },
  INVALID_PROOF: { status: 401 },
  UNAUTHENTICATED: { status: 408 },
  THROTTLED: { status: 429 },
  LOGIN_APPROVE_REQUIRED: { status: 403 },
  UNKNOWN: { status: 0, message: UNEXPLAINED },
  INVALID_PUBLIC_DATA: { status: 0, message: UNEXPLAINED },
};

const signUpTexts: Partial<Record<string, string>> = {
  SIGNUP_INVALID_RECAPTCHA: INVALID_CAPTCHA,
  SIGNUP_INVALID_SSO_TOKEN: "Invalid SSO token",
  SIGNUP_USER_ALREADY_EXISTS: USER_ALREADY_EXISTS,
  SIGNUP_INTEGRITY_CHECK_FAILED: "Integrity check failed",
  SIGNUP_EMAIL_VERIFICATION_FAILED: "Email verification failed",
} satisfies Partial<Record<keyof typeof SignUpErrorCode, string>>;

const textOf = ({ message, details }: GatewayFailure) => message || details || "";

export function mapErrorResponseToAppError(failure: GatewayFailure): Error {
  const { code, key = "" } = failure;
  if (key in signUpCodes) return new GRPCResponseError(signUpTexts[key] ?? textOf(failure), 400);
  const name = (Object.keys(codes) as Name[]).find((each) => codes[each] === code);
  if (name === "NOT_MIGRATED") return new NotMigratedError();
  const { status = 0, message = textOf(failure) } = (name && refusals[name]) ?? {};
  return new GRPCResponseError(message, status);
}

/** The gRPC status code for too many requests. */
const RESOURCE_EXHAUSTED = 8;

export function mapStreamErrorToAppError({ code, message, details }: GatewayFailure): Error {
  return code === RESOURCE_EXHAUSTED
    ? new GRPCResponseError(details || message || "", refusals.THROTTLED!.status)
    : new SafeToLogError(details);
}
