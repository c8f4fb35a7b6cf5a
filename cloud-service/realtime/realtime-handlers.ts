import { forbidden } from "../rights.ts";
import type { Handlers } from "../server/handlers.ts";
import type { ServiceParts } from "../service-parts.ts";
import { channelsOf } from "./channel-rights.ts";

/** Issues the tokens that the realtime socket asks for. */
export function makeRealtimeHandlers({ realtimeTokens, rights, sessions }: ServiceParts) {
  return {
    getRealtimeToken(_, session) {
      // A running program asks for one every hour.
      sessions.noteActivity(session.deviceId);
      return { token: realtimeTokens.issue(session) };
    },
    getSubscriptionToken({ channel }, session) {
      if (!channelsOf(rights, session.account).has(channel)) throw forbidden();
      return { token: realtimeTokens.issue(session, channel) };
    },
  } satisfies Partial<Handlers>;
}
