/*
 * Reduces how open the overlay is and where the user stands to the one type to be drawn, so that
 * the key handling and the session events, which both call it, arrive at the same answer.
 */
import type { OverlayState, OverlayType } from "#shared/state/multiplayer.ts";

/** Where the user stands in a session. */
export interface Position {
  isHost: boolean;
  hasControl: boolean;
  hasOwnRequest: boolean;
  areOthersAsking: boolean;
}

/** What the overlay shows this user in a state. */
export function getOverlayType(state: OverlayState, position: Position): OverlayType {
  const { isHost, hasControl, hasOwnRequest, areOthersAsking } = position;
  if (state === "hidden" || state === "closed") return "hidden";
  if (state === "compact") {
    if (hasControl) return "hidden";
    return hasOwnRequest ? "requesting-control-collapsed" : "viewing-collapsed";
  }
  // The order ranks what matters most: a user with control whom others ask sees the requests, not
  // the hint to start typing.
  if ((isHost || hasControl) && areOthersAsking) return "control-requested-by-participants";
  if (hasControl) return "start-typing-expanded";
  if (hasOwnRequest) return "requesting-control-expanded";
  return isHost ? "host-viewing-expanded" : "participant-viewing-expanded";
}
