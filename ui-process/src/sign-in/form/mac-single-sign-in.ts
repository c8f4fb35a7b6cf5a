/*
 * Requests a single sign-in through the page bridge and turns a failure into an error of its own
 * kind.
 */
import { loadFromBridge } from "#page-bridge/load-from-bridge.ts";
import { AUTH_MODULE } from "#shared/channels.ts";
import type { SsoProvider } from "#shared/cloud/sign-on.ts";
import { failureOf } from "#shared/failure.ts";

/**
 * The class isn't exported, so callers can recognize it only by `name`.
 */
class MacSingleSignInError extends Error {
  override name = "MacSingleSignInError";
}

/** Asks for the system's own sign-in sheet. */
export async function macSingleSignIn(provider: SsoProvider) {
  try {
    // Without `await` a rejection would slip past the `catch`.
    return await loadFromBridge(AUTH_MODULE).macSingleSignIn(provider);
  } catch (error) {
    // Only the message is carried over; other details of the failure are dropped.
    throw new MacSingleSignInError(failureOf(error).message);
  }
}
