import { serveRequests } from "#shared/actions/requests.ts";
import type { VaultFailure } from "#shared/actions/team.ts";
import { HttpError, SafeToLogError } from "#shared/errors.ts";
import { toAuthFailure } from "../api/account-failure.ts";

/** The key code wraps what the service has answered in errors of its own. */
function causeOf(error: unknown): unknown {
  return error instanceof SafeToLogError && error.cause instanceof HttpError ? error.cause : error;
}

/** Serves a request that fails with the service's status and words; status 0 when it gave no answer. */
export const serve: typeof serveRequests = (family, handler) =>
  serveRequests(family, handler, (error) => toAuthFailure(causeOf(error)));

export function toVaultFailure(failure: unknown): VaultFailure {
  const error = causeOf(failure);
  if (HttpError.networkError(error)) return { message: "Network error" };
  if (!(error instanceof HttpError)) return { message: String(Object(error).message) };
  return { message: error.statusText, status: error.status, payload: error.responseJSON };
}
