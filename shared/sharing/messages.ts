import { z } from "zod";
import { isColorSchemeName } from "../terminal/color-schemes.ts";
import { PROTOCOL_VERSION } from "./multiplayer-error.ts";

// What the host of a shared terminal and its guests send each other. Guests have no connection among themselves.

const id = z.guid();
const timestamp = z.iso.datetime().regex(/T\d\d:\d\d:\d\d/);

const metadata = z.object({
  timestamp,
  /** The participant on whose behalf the message is sent. */
  senderId: id,
  peerId: id,
  receivers: z.array(id).optional(),
  /** The host's peer id. */
  sessionId: id,
  messageId: id,
  version: z.literal(PROTOCOL_VERSION),
});
export type MultiplayerMessageMetadata = z.infer<typeof metadata>;

const settings = z.object({
  os: z.enum(["mac", "win", "linux"]),
  colorScheme: z.string().refine(isColorSchemeName).optional(),
  /** Columns, then rows. */
  terminalSize: z.tuple([z.number(), z.number()]),
  fontSize: z.number().optional(),
});
const sessionPeer = z.object({
  userId: z.number().optional(),
  participantId: id,
  peerId: id,
  username: z.string(),
  isControlOwner: z.boolean(),
  isHost: z.boolean(),
});
export type MultiplayerSessionPeer = z.infer<typeof sessionPeer>;

const message = <Type extends string, Shape extends z.ZodRawShape>(type: Type, shape: Shape) =>
  z.object({ type: z.literal(type), metadata, ...shape });

export const multiplayerMessage = z.discriminatedUnion("type", [
  message("request", { requestId: id, requestType: z.literal("edit-access") }),
  message("request-cancel", { requestId: id }),
  message("response", { requestId: id, status: z.enum(["accepted", "rejected"]) }),
  /** Some mouse reports are bytes that are not valid UTF-8. */
  message("terminal-input", { content: z.union([z.string(), z.object({ base64: z.base64() })]) }),
  message("terminal-output", { content: z.string() }),
  message("terminal-init-data", { content: z.string() }),
  message("access-control", { action: z.enum(["grant", "take", "refuse"]), controlOwner: id }),
  message("host-settings", { settings }),
  message("update-settings", { settings }),
  message("peer-connected", { userId: z.number().optional(), username: z.string() }),
  message("peer-disconnected", {}),
  message("close-connection", {}),
  /** For those who stay. The former link no longer works. */
  message("link-renewed", { password: z.string() }),
  message("session-state", { peers: z.array(sessionPeer) }),
]);
export type MultiplayerMessage = z.infer<typeof multiplayerMessage>;

type WithoutMetadata<Message> = Message extends unknown ? Omit<Message, "metadata"> : never;
export type MessageBody = WithoutMetadata<MultiplayerMessage>;

const healthCheckMessage = z.object({ type: z.enum(["ping", "pong"]), timestamp, id, pingId: id });
export type HealthCheckMessage = z.infer<typeof healthCheckMessage>;

export const isHealthCheckMessage = (value: unknown): value is HealthCheckMessage =>
  healthCheckMessage.safeParse(value).success;
