import { type Failure, failureOf } from "#shared/failure.ts";
import { isInvalidRecaptchaError, isMissingFieldError, ReCaptchaError } from "../sign-in-errors.ts";

export const isCaptchaRefusal = (error: unknown) =>
  isMissingFieldError(error) || isInvalidRecaptchaError(error);

/**
 * What a machine makes of a failed request. The first refusal for a captcha is no error: the step obtains a token
 * and asks again. `wasObtained` says that the step has done so for this request.
 */
export function afterFailure(
  failure: unknown,
  { wasObtained, token }: { wasObtained: boolean; token: string },
): { error: Failure | undefined; showRecaptcha: boolean } {
  if (!isCaptchaRefusal(failure)) return { error: failureOf(failure), showRecaptcha: false };
  if (!wasObtained) return { error: undefined, showRecaptcha: true };
  const error = token
    ? failureOf(failure)
    : new ReCaptchaError("This service asks for a captcha, but no captcha page is set up.");
  return { error, showRecaptcha: true };
}
