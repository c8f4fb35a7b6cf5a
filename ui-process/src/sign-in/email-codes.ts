import { isEmailDeliveryError } from "./sign-in-errors.ts";

const EMAIL_VERIFICATION_REQUEST_DELAY = 60_000;
export const EMAIL_CODE_LENGTH = 8;

/** What a sign-up knows of the codes that were mailed for it. */
export interface EmailCodes {
  /** What the user has typed. */
  emailVerificationCode: string;
  emailVerificationAddress: string;
  /** When the last code went to that address; 0 before the first. */
  emailVerificationRequestTimestamp: number;
  emailVerificationRequestReplays: number;
  emailVerificationRequestDelay: number;
  /** The delay counts for each address: the user may try another and come back. */
  requestTimes: Record<string, number>;
}

export const noEmailCodes: EmailCodes = {
  emailVerificationCode: "",
  emailVerificationAddress: "",
  emailVerificationRequestTimestamp: 0,
  emailVerificationRequestReplays: 0,
  emailVerificationRequestDelay: EMAIL_VERIFICATION_REQUEST_DELAY,
  requestTimes: {},
};

const keyOf = (email: string) => `to:${email.trim().toLowerCase()}`;

/** The same record, speaking of this address. */
export function turnToAddress(codes: EmailCodes, email: string): EmailCodes {
  const isSame = keyOf(email) === keyOf(codes.emailVerificationAddress);
  return {
    emailVerificationCode: isSame ? codes.emailVerificationCode : "",
    emailVerificationAddress: email,
    emailVerificationRequestTimestamp: codes.requestTimes[keyOf(email)] ?? 0,
    emailVerificationRequestReplays: codes.emailVerificationRequestReplays,
    emailVerificationRequestDelay: codes.emailVerificationRequestDelay,
    requestTimes: codes.requestTimes,
  };
}

export function noteCodeSent(codes: EmailCodes, email: string): EmailCodes {
  const requestTimes = { ...codes.requestTimes, [keyOf(email)]: Date.now() };
  return {
    ...turnToAddress({ ...codes, requestTimes }, email),
    emailVerificationCode: "",
    emailVerificationRequestReplays: codes.emailVerificationRequestReplays + 1,
  };
}

export function isEmailVerificationRequestTimeoutPassed(codes: EmailCodes): boolean {
  const { emailVerificationRequestTimestamp: sentAt, emailVerificationRequestDelay: delay } = codes;
  return sentAt === 0 || Date.now() - sentAt > delay;
}

/** A mail that never left is no reason to wait. */
export const mayResendCode = (codes: EmailCodes, error: unknown) =>
  isEmailDeliveryError(error) || isEmailVerificationRequestTimeoutPassed(codes);
