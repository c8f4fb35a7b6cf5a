import { SafeToLogError } from "../errors.ts";

/** Both ends of a shared terminal must speak exactly this version. */
export const PROTOCOL_VERSION = "2.0.0";

/** One text for every reason, so that a stranger cannot tell a wrong password from an unknown session. */
export const SESSION_ENDED = "This session has ended, or its link is not valid here.";
export const SERVICE_UNREACHABLE = "The service cannot be reached. Check your connection and try again.";
export const SHARING_DISABLED_BY_TEAM = "Multiplayer is turned off in your team's settings.";

/** Its message is written for the user. */
export class MultiplayerError extends SafeToLogError {
  override name = `MultiplayerError - v${PROTOCOL_VERSION}`;
}
