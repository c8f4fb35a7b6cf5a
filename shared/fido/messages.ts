import { z } from "zod";

/**
 * The messages between a client and the FIDO process. The client emits "sign" or "sign.remove". It receives
 * "resolve" or "reject" once, and "sign.progress" whenever a signature begins, for any client.
 */
export const BasicSignMessageSchema = z.looseObject({
  /** The client's id for the request, which is that of its connection. */
  id: z.string(),
  /** Shown to others who wait for the same key. */
  name: z.string(),
});

const bytes = z.custom<Uint8Array>((value) => value instanceof Uint8Array);

const fidoSignMessage = BasicSignMessageSchema.extend({
  info: z.object({
    keyHandle: bytes,
    data: bytes,
    publicKey: z.string(),
    application: z.string(),
    flags: z.number(),
    pin: z.string(),
  }),
});

const windowsHelloSignMessage = BasicSignMessageSchema.extend({ data: bytes, credentialId: z.string() });

export type SignMessage = z.infer<typeof BasicSignMessageSchema>;
export type FidoSignMessage = z.infer<typeof fidoSignMessage>;

export const isBasicMessage = (message: unknown): message is { id: string } =>
  z.object({ id: z.string() }).safeParse(message).success;

export const isFidoSignMessage = (message: unknown): message is FidoSignMessage =>
  fidoSignMessage.safeParse(message).success;

export const isWindowsHelloSignMessage = (
  message: unknown,
): message is z.infer<typeof windowsHelloSignMessage> => windowsHelloSignMessage.safeParse(message).success;

/** The request that the key is busy with. */
export type SignProgress = { name: string; id: string } | null;

export interface SignResult {
  /** The part of an SSH signature that follows the algorithm's name. */
  data: Uint8Array;
}
