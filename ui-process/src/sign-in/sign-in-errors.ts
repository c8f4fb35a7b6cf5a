import { USER_ALREADY_EXISTS } from "#shared/cloud/gateway.ts";
import { CloudStatus, INVALID_CAPTCHA, MISSING_FIELD } from "#shared/cloud/operations.ts";

/** What an account request fails with. Status 0 means that no answer came. */
export interface PlainApiError {
  status: number;
  message: string;
}

export class ReCaptchaError extends Error {
  override name = "ReCaptchaError";
}

export type SignInFlowError = PlainApiError | ReCaptchaError;

export function isPlainApiError(error: unknown): error is PlainApiError {
  const { status, message } = Object(error);
  return typeof status === "number" && typeof message === "string";
}

/** Whatever was thrown, in the form that a screen can show: never without words. */
export function toPlainApiError(error: unknown): PlainApiError {
  const { status, message } = Object(error);
  return {
    status: typeof status === "number" ? status : 0,
    message: (typeof message === "string" && message) || "Something went wrong, try again.",
  };
}

const hasStatus =
  (...statuses: number[]) =>
  (error: unknown) =>
    isPlainApiError(error) && statuses.includes(error.status);

const isAnswer = (status: number, message: string) => (error: unknown) =>
  isPlainApiError(error) && error.status === status && error.message === message;

export const isUserAlreadyExists = (error: unknown) =>
  isPlainApiError(error) && error.message === USER_ALREADY_EXISTS;
export const isNetworkError = hasStatus(0);
export const badRequestError = hasStatus(400);
/** A wrong password. */
export const unauthorizedError = hasStatus(401);
/** The log-in must be confirmed from a mail first. */
export const forbiddenError = hasStatus(403);
/** Too many failed attempts. */
export const requestTimeoutError = hasStatus(408);
export const isEmailDeliveryError = hasStatus(424, 409);
export const isOneTimeCodeError = hasStatus(CloudStatus.oneTimeCodeRequired);
export const isAccessBlockedError = hasStatus(CloudStatus.accessBlocked);
export const isMissingFieldError = isAnswer(400, MISSING_FIELD);
export const isInvalidRecaptchaError = isAnswer(400, INVALID_CAPTCHA);
/** The mailed code has expired between its check and the sign-up. */
export const isEmailCodeExpiredError = isAnswer(400, "Email verification failed");
export const isVerificationCodeDidNotPassError = isAnswer(
  488,
  "Email address did not pass verification. Please try again.",
);
