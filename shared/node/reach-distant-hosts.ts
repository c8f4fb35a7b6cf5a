import { setDefaultAutoSelectFamilyAttemptTimeout } from "node:net";

/** The system sends a packet again that was lost on the way, but only after a second. */
const LONGEST_ATTEMPT_MS = 2000;

/**
 * Where a name has several addresses, Node tries each for 250 ms, and then never again. Many servers have one that this
 * machine has no way to, and a distant one does not answer so fast at the other.
 */
export function reachDistantHosts(): void {
  setDefaultAutoSelectFamilyAttemptTimeout(LONGEST_ATTEMPT_MS);
}
