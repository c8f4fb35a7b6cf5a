export const NETWORK_FAILURE = "Network request was timed out. Please check your connection.";
const UNKNOWN_FAILURE = "Oops, something went wrong. Please try again later.";

const DEFAULT_WAIT_SECONDS = 45;

/** What the wizard reads of a failed request. */
export function readFailure(failure: unknown) {
  const { status, message, detail, responseJSON } = Object(failure);
  const body = Object(responseJSON);
  const tokenText: string | undefined = body.security_token?.[0];
  return {
    status: status as number | undefined,
    /** For status 429: the first number in the service's text. */
    waitMs: (Number(/\d+/.exec(body.detail ?? detail ?? "")?.[0]) || DEFAULT_WAIT_SECONDS) * 1000,
    /** The service calls the mailed code a security token. */
    codeText: tokenText
      ?.replace("Security token", "The verification code")
      .replace("security token", "the verification code"),
    text: (body.password?.[0] ||
      message ||
      detail ||
      body.message ||
      body.detail ||
      UNKNOWN_FAILURE) as string,
  };
}
