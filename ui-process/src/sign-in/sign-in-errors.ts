import { USER_ALREADY_EXISTS } from "#shared/cloud/gateway.ts";
import { CloudStatus, INVALID_CAPTCHA, MISSING_FIELD } from "#shared/cloud/operations.ts";
import { failureOf, hasStatus } from "#shared/failure.ts";

export class ReCaptchaError extends Error {
  override name = "ReCaptchaError";
}

const withStatus =
  (...statuses: number[]) =>
  (error: unknown) =>
    hasStatus(error, ...statuses);

const isAnswer = (status: number, message: string) => (error: unknown) =>
  hasStatus(error, status) && failureOf(error).message === message;

export const isUserAlreadyExists = (error: unknown) => failureOf(error).message === USER_ALREADY_EXISTS;
export const isNetworkError = withStatus(0);
export const badRequestError = withStatus(400);
/** A wrong password. */
export const unauthorizedError = withStatus(401);
/** The log-in must be confirmed from a mail first. */
export const forbiddenError = withStatus(403);
/** Too many failed attempts. */
export const requestTimeoutError = withStatus(408);
export const isEmailDeliveryError = withStatus(424, 409);
export const isOneTimeCodeError = withStatus(CloudStatus.oneTimeCodeRequired);
export const isAccessBlockedError = withStatus(CloudStatus.accessBlocked);
export const isMissingFieldError = isAnswer(400, MISSING_FIELD);
export const isInvalidRecaptchaError = isAnswer(400, INVALID_CAPTCHA);
/** The mailed code has expired between its check and the sign-up. */
export const isEmailCodeExpiredError = isAnswer(400, "Email verification failed");
export const isVerificationCodeDidNotPassError = isAnswer(
  488,
  "Email address did not pass verification. Please try again.",
);
