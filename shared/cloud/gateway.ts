import { z } from "zod";
import { accountRecord, deviceRecord, keyset, salts, srpNumber, srpSalt } from "./records.ts";

/** Exchanges of the sign-in gateway, each over a socket of its own. */
export type GatewayMethod = "login_v2" | "security-token" | "sign-up";

/** A frame is the JSON list of these two. */
export const gatewayFrame = z.tuple([z.string(), z.unknown()]);

const proof = z.base64().max(64);

export const gatewayRequests = {
  login_v2: z.object({
    email: z.string(),
    device: deviceRecord,
    otp_token: z.string().max(100).optional(),
    firebase_token: z.string().optional(),
    domain_sso_token: z.string().optional(),
  }),
  "security-token": z.object({ token: z.string() }),
  "sign-up": z.object({
    email: z.string(),
    recaptcha: z.string().optional(),
    email_verification_code: z.string().max(100).optional(),
    firebase_token: z.string().optional(),
    check_enterprise_domain: z.boolean().optional(),
  }),
};

/** The parameters of the password proof; a new account has no public value yet. */
export const initialResponse = z.object({
  identifier: z.string(),
  salt: srpSalt,
  publicData: srpNumber.optional(),
});
export type InitialResponse = z.infer<typeof initialResponse>;

export const proofRequest = z.object({ public_data: srpNumber, proof });
export const verifierRequest = z.object({ verifier: srpNumber });

/** The token is encrypted with a key that only the two sides of the exchange have. */
export const sealedToken = z.object({ proof, token_salt: srpSalt, encrypted_token: z.base64() });
export const loginResponse = sealedToken.extend({
  credentials: salts.extend({ personal_keyset: keyset.partial().nullish() }),
  bulk_account: accountRecord,
});

export const GatewayErrorCode = {
  UNKNOWN: 0,
  INVALID_ARGUMENT: 1,
  INVALID_PUBLIC_DATA: 2,
  INVALID_PROOF: 3,
  UNAUTHENTICATED: 4,
  OTP_TOKEN_REQUIRED: 5,
  OTP_TOKEN_ERROR: 6,
  DELETION_IS_SCHEDULED: 7,
  APP_OUTDATED: 8,
  THROTTLED: 9,
  LOGIN_APPROVE_REQUIRED: 10,
  NOT_MIGRATED: 11,
} as const;

/** Why a sign-up was refused. The numbers differ from those above, since both arrive as the same event. */
export const SignUpErrorCode = {
  SIGNUP_UNKNOWN: 100,
  SIGNUP_INVALID_RECAPTCHA: 101,
  SIGNUP_INVALID_SSO_TOKEN: 102,
  SIGNUP_USER_ALREADY_EXISTS: 103,
  SIGNUP_INTEGRITY_CHECK_FAILED: 104,
  SIGNUP_EMAIL_VERIFICATION_FAILED: 105,
} as const;

export type GatewayErrorName = keyof typeof GatewayErrorCode | keyof typeof SignUpErrorCode;

export const gatewayFailure = z.object({
  code: z.number().optional(),
  message: z.string().optional(),
  details: z.string().optional(),
  /** The name of the code. */
  key: z.string().optional(),
});
export type GatewayFailure = z.infer<typeof gatewayFailure>;

export const USER_ALREADY_EXISTS = "User already exists.";
