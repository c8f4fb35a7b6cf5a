import type { RootState } from "#shared/state/root-reducer.ts";
import { getTerminal } from "#shared/state/terminals-selectors.ts";
import { failureNotice } from "../base/snacks/failure-notice.ts";

/** Tells which terminal's recording has ended before its session, since several can end at once. */
export function recordingNotice(state: RootState, terminalId: string, reason: string) {
  const title = getTerminal(state, terminalId)?.title ?? "";
  return failureNotice(`Recording stopped: ${title}`, `${reason} The session goes on without its log.`);
}
