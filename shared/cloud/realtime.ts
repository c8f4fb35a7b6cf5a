import { z } from "zod";
import { serverId } from "./records.ts";

// The realtime protocol: JSON over one WebSocket. A client sends commands, each answered under its id; the service
// sends events unasked.

export const MAX_FRAME_BYTES = 256 * 1024;

/** What has changed, and nothing else: the device asks for the news the usual way. */
export const noticeKinds = ["records", "account", "keyloom"] as const;
export type NoticeKind = (typeof noticeKinds)[number];

/** Carries messages that are sealed with the key of the team's default vault. */
export const teamChannelName = (teamId: number) => `$rtc:team_${teamId}`;
/** Carries no messages: its subscribers are the teammates who are online. */
export const presenceChannelName = (teamId: number) => `$teams:team_${teamId}`;

/** Who is behind a connection. The service says so, never the client. */
const clientInfo = z.object({ userId: serverId, deviceId: serverId, clientId: z.string() });
export type ClientInfo = z.infer<typeof clientInfo>;

export const channelName = z.string().max(100);
const channel = z.object({ channel: channelName });
const token = z.object({ token: z.string().max(200) });
const nothing = z.object({});
/** How long the token is good for yet. */
const lifetime = z.object({ expiresInMs: z.number() });

export const commands = {
  connect: { params: token, result: lifetime.extend({ info: clientInfo }) },
  refresh: { params: token, result: lifetime },
  subscribe: { params: channel.extend(token.shape), result: nothing },
  unsubscribe: { params: channel, result: nothing },
  publish: {
    /** With a vault's id, only those who may view that vault's records get it. */
    params: channel.extend({ data: z.string(), vaultId: serverId.optional() }),
    result: nothing,
  },
  /** By client id. */
  presence: { params: channel, result: z.object({ clients: z.record(z.string(), clientInfo) }) },
};

export type CommandName = keyof typeof commands;
export type ParamsOf<Name extends CommandName> = z.infer<(typeof commands)[Name]["params"]>;
export type ResultOf<Name extends CommandName> = z.infer<(typeof commands)[Name]["result"]>;

export const commandFrame = z.object({
  id: z.int(),
  method: z.enum(Object.keys(commands) as CommandName[]),
  params: z.unknown(),
});

const event = z.discriminatedUnion("event", [
  z.object({ event: z.literal("notice"), kind: z.enum(noticeKinds) }),
  channel.extend({
    event: z.literal("publication"),
    data: z.string(),
    vaultId: serverId.optional(),
    info: clientInfo,
  }),
  channel.extend({ event: z.enum(["join", "leave"]), info: clientInfo }),
  channel.extend({ event: z.literal("unsubscribed") }),
]);
export type RealtimeEvent = z.infer<typeof event>;

export const serviceFrame = z.union([
  event,
  /** A refusal, with the status that the REST interface would give. */
  z.object({ id: z.int(), status: z.int() }),
  z.object({ id: z.int(), result: z.looseObject({}) }),
]);
export type ServiceFrame = z.infer<typeof serviceFrame>;
