import { failureOf, refusalOf } from "#shared/failure.ts";
export const NETWORK_FAILURE = "Network request was timed out. Please check your connection.";
const UNKNOWN_FAILURE = "Oops, something went wrong. Please try again later.";

const DEFAULT_WAIT_SECONDS = 45;

/** What the wizard makes of a failed request. */
export function readMigrationFailure(thrown: unknown) {
  const { status, message } = failureOf(thrown);
  const detail = refusalOf(thrown, "detail");
  return {
    status,
    /** For status 429: the first number in the service's text. */
    waitMs: (Number(/\d+/.exec(detail ?? "")?.[0]) || DEFAULT_WAIT_SECONDS) * 1000,
    /** The service calls the mailed code a security token. */
    codeText: refusalOf(thrown, "security_token")
      ?.replace("Security token", "The verification code")
      .replace("security token", "the verification code"),
    text:
      refusalOf(thrown, "password") || message || refusalOf(thrown, "message") || detail || UNKNOWN_FAILURE,
  };
}
