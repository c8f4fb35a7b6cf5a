import { getBreachedHashes } from "#shared/actions/account.ts";
import { dispatchRequest, type WorkflowRunner } from "#shared/actions/requests.ts";

const PREFIX_LENGTH = 5;

/** Whether a password is known from data breaches. Only the first five digits of its hash leave this page. */
export async function haveIBeenPwned(
  runner: WorkflowRunner,
  password: string,
  signal: AbortSignal,
): Promise<boolean> {
  const digest = new Uint8Array(await crypto.subtle.digest("SHA-1", new TextEncoder().encode(password)));
  const hash = Array.from(digest, (byte) => byte.toString(16).padStart(2, "0"))
    .join("")
    .toUpperCase();
  const range = await dispatchRequest(runner, getBreachedHashes, hash.slice(0, PREFIX_LENGTH));
  signal.throwIfAborted();
  return range.split("\n").some((line) => {
    const [suffix, count] = line.trim().toUpperCase().split(":");
    // Lines with a count of 0 only pad the answer.
    return suffix === hash.slice(PREFIX_LENGTH) && Number(count) > 0;
  });
}
