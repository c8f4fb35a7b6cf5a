import { signallingConfiguration } from "#shared/cloud/signalling.ts";
import { forbidden } from "../rights.ts";
import type { Handlers } from "../server/handlers.ts";
import type { ServiceParts } from "../service-parts.ts";

const TOKEN_LIFETIME_MS = 10 * 60 * 1000;
/** No realtime channel has this name, so neither kind of token works as the other. */
export const SIGNALLING_SCOPE = "signalling";

/** Answers what a peer asks before it opens its socket. */
export function makeSignallingHandlers({ realtimeTokens, rights, links }: ServiceParts) {
  const iceServers = signallingConfiguration.shape.iceServers.parse(
    JSON.parse(process.env.VELLMAR_ICE_SERVERS || "[]"),
  );
  return {
    getSignalingConfiguration: () => ({ address: links.address, iceServers }),
    getSignalingToken(_, session) {
      const team = rights.membership(session.account.id)?.team;
      if (team && !team.realtime_collaboration) throw forbidden();
      return { token: realtimeTokens.issue(session, SIGNALLING_SCOPE, TOKEN_LIFETIME_MS) };
    },
  } satisfies Partial<Handlers>;
}
