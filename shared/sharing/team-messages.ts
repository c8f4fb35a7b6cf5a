import { z } from "zod";
import { serverId } from "../cloud/records.ts";

// What teammates' devices tell each other about live terminals. No message names its sender: the channel does.

const terminal = z.object({ hostId: serverId, connectionId: z.guid() });
const liveTerminal = terminal.extend({ participantAmount: z.int().min(1) });

export const teamMessage = z.discriminatedUnion("type", [
  z.object({ type: z.literal("live-sessions"), payload: z.object({ hosts: z.array(liveTerminal) }) }),
  z.object({
    type: z.literal("live-session"),
    payload: liveTerminal.extend({ peerId: z.guid(), inviteLink: z.string().optional() }),
  }),
  z.object({
    type: z.literal("start-sharing-request"),
    payload: terminal.extend({ id: z.guid(), targetCentrifugeClientId: z.string() }),
  }),
  z.object({ type: z.literal("live-session-ended"), payload: terminal }),
]);
export type TeamSharingMessage = z.infer<typeof teamMessage>;
