import { serveRequests } from "#shared/actions/requests.ts";
import { HttpError, SafeToLogError } from "#shared/errors.ts";
import { failureOf, RequestError } from "#shared/failure.ts";
import { toAuthFailure } from "../api/account-failure.ts";

/** The key code wraps what the service has answered in errors of its own. */
function causeOf(error: unknown): unknown {
  return error instanceof SafeToLogError && error.cause instanceof HttpError ? error.cause : error;
}

/** Serves a request that fails with the service's status and words; status 0 when it gave no answer. */
export const serve: typeof serveRequests = (family, handler) =>
  serveRequests(family, handler, (error) => toAuthFailure(causeOf(error)));

export function toVaultFailure(failure: unknown): RequestError {
  const error = causeOf(failure);
  if (HttpError.networkError(error)) return new RequestError({ message: "Network error" });
  const { message, status, responseJSON } = failureOf(error);
  return new RequestError({ message, status, responseJSON });
}
