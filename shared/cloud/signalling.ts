import { z } from "zod";

// The signalling protocol: JSON over one WebSocket for each peer. Through it the host of a shared terminal and a
// guest agree on a direct connection; the terminal's data never comes this way.

export const SIGNALLING_PATH = "/signaling";
export const MAX_SIGNAL_BYTES = 64 * 1024;

const id = z.guid();
const token = z.string().max(200);

export const signallingConfiguration = z.object({
  /** Where others reach the service; links begin with it. */
  address: z.string(),
  iceServers: z.array(
    z.object({
      urls: z.union([z.string(), z.array(z.string())]),
      username: z.string().optional(),
      credential: z.string().optional(),
    }),
  ),
});
export type SignallingConfiguration = z.infer<typeof signallingConfiguration>;

export const registration = z.discriminatedUnion("role", [
  /** With an id, a host asks for the one that it had before it lost its socket. */
  z.object({ type: z.literal("register"), role: z.literal("host"), token, id: id.optional() }),
  z.object({ type: z.literal("register"), role: z.literal("participant"), session: token.optional() }),
]);
export type Registration = z.infer<typeof registration>;

const guestMetadata = z.object({
  participantId: id,
  username: z.string().max(200),
  password: token,
  /** Whether the host may compress what it sends to this guest. */
  takesCompressed: z.boolean().optional(),
});

/** `connectionId` names one data connection. Only its two ends know it, so it also authorises an ICE restart. */
const signalOf = <Type extends string, Shape extends z.ZodRawShape>(type: Type, shape: Shape) =>
  z.object({ type: z.literal(type), connectionId: id, ...shape });

const offer = signalOf("offer", { sdp: z.string(), metadata: guestMetadata });
const answer = signalOf("answer", { sdp: z.string() });
const candidate = signalOf("candidate", { candidate: z.string().max(1000), sdpMid: z.string().max(100) });
const refusal = signalOf("refusal", {});
/** The sender has left. A window that is closed has no time to say that over the data connection. */
const hangUp = signalOf("hang-up", {});

export const outgoingSignal = z.object({
  to: id,
  signal: z.discriminatedUnion("type", [offer, answer, candidate, refusal, hangUp]),
});
export type OutgoingSignal = z.infer<typeof outgoingSignal>;
export type Signal = OutgoingSignal["signal"];

/** The service names the sender and their account. Only a guest may have shown none. */
export const incomingSignal = z.object({
  from: id,
  userId: z.number().optional(),
  signal: outgoingSignal.shape.signal,
});
export type IncomingSignal = z.infer<typeof incomingSignal>;

export type GuestMetadata = z.infer<typeof guestMetadata>;

/** The first frame from the service: the peer's id, or the status that the REST interface would give. */
export const registrationAnswer = z.union([z.object({ peerId: id }), z.object({ status: z.int() })]);
