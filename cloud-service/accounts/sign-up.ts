import type { z } from "zod";
import { type gatewayRequests, USER_ALREADY_EXISTS } from "#shared/cloud/gateway.ts";
import { emailAddress } from "#shared/cloud/records.ts";
import type { ServiceParts } from "../service-parts.ts";
import { GatewayRefused } from "../web/refused.ts";
import type { SrpSpecs } from "./accounts.ts";

interface SignUpRequest {
  email: string;
  code?: string;
  /** A provider has vouched for the address. */
  isVouchedFor?: boolean;
}

/** Who wants an account: somebody whom a provider has named, or who has passed the captcha for an address. */
export async function readSignUp(
  { captchas, tickets }: ServiceParts,
  fields: z.infer<(typeof gatewayRequests)["sign-up"]>,
): Promise<SignUpRequest> {
  if (fields.firebase_token) {
    const ticket = tickets.find(fields.firebase_token, false);
    if (!ticket) throw new GatewayRefused("SIGNUP_INVALID_SSO_TOKEN");
    return { email: tickets.detectAction(ticket).email, isVouchedFor: true };
  }
  const email = emailAddress.parse(fields.email);
  if (!(await captchas.isPassed(email, fields.recaptcha)))
    throw new GatewayRefused("SIGNUP_INVALID_RECAPTCHA");
  return { email, code: fields.email_verification_code };
}

/** Checked before the user's device does the slow key derivation, and again when the account is created. */
export function checkSignUp({ accounts, codes }: ServiceParts, { email, code }: SignUpRequest): void {
  if (accounts.find(email)) throw new GatewayRefused("SIGNUP_USER_ALREADY_EXISTS", USER_ALREADY_EXISTS);
  if (code && !codes.isRight("sign-up", email, code)) {
    throw new GatewayRefused("SIGNUP_EMAIL_VERIFICATION_FAILED");
  }
}

export function signUp(parts: ServiceParts, request: SignUpRequest, specs: SrpSpecs, verifier: string): void {
  checkSignUp(parts, request);
  parts.database.transaction(() => {
    parts.accounts.create(request.email, Boolean(request.code || request.isVouchedFor), specs, verifier);
    parts.codes.use("sign-up", request.email);
  });
}
