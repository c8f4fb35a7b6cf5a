import { USER_ALREADY_EXISTS } from "#shared/cloud/gateway.ts";
import { GatewayRefused } from "../server/refused.ts";
import type { ServiceParts } from "../service-parts.ts";
import type { SrpSpecs } from "./accounts.ts";

export interface SignUpRequest {
  email: string;
  code: string | undefined;
}

/** Asked before the user's device does the slow part, and once more when the account is made. */
export function checkSignUp({ accounts, codes }: ServiceParts, { email, code }: SignUpRequest): void {
  if (accounts.find(email)) throw new GatewayRefused("SIGNUP_USER_ALREADY_EXISTS", USER_ALREADY_EXISTS);
  if (code && !codes.isRight("sign-up", email, code)) {
    throw new GatewayRefused("SIGNUP_EMAIL_VERIFICATION_FAILED");
  }
}

export function signUp(parts: ServiceParts, request: SignUpRequest, specs: SrpSpecs, verifier: string): void {
  checkSignUp(parts, request);
  parts.database.transaction(() => {
    parts.accounts.create(request.email, Boolean(request.code), specs, verifier);
    parts.codes.use("sign-up", request.email);
  });
}
