import { attempt } from "../result.ts";
import { compress, decompress } from "./compression.ts";
import {
  type HealthCheckMessage,
  isHealthCheckMessage,
  type MultiplayerMessage,
  multiplayerMessage,
} from "./messages.ts";

/** Even if JSON escapes every character, a frame stays below the 262,144 bytes that a data channel takes. */
export const MAX_CONTENT_LENGTH = 32_000;

/** Newer browsers convert base64 natively, many times faster; a flood of output depends on that. */
type NativeBase64 = { toBase64?(): string; fromBase64?(text: string): Uint8Array };

export function toBase64(bytes: Uint8Array): string {
  return (
    (bytes as NativeBase64).toBase64?.() ??
    btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(""))
  );
}

export function fromBase64(text: string): Uint8Array {
  return (
    (Uint8Array as NativeBase64).fromBase64?.(text) ??
    Uint8Array.from(atob(text), (character) => character.charCodeAt(0))
  );
}

const encoder = new TextEncoder();
const decoder = new TextDecoder();

/** Used again for every message: in a flood, allocating the bytes anew costs more than encoding them. */
let room = new Uint8Array();

function encodeMessage(message: MultiplayerMessage | HealthCheckMessage): Uint8Array {
  const text = JSON.stringify(message);
  // UTF-8 takes at most three bytes for each unit of a string.
  if (room.length < 3 * text.length) room = new Uint8Array(3 * text.length);
  return room.subarray(0, encoder.encodeInto(text, room).written);
}

export const encodeFrame = (message: MultiplayerMessage | HealthCheckMessage): string =>
  toBase64(encodeMessage(message));

/** A shorter message gains less than it costs. */
const MIN_COMPRESSED_LENGTH = 768;
/** No message is longer, since its plain frame could not be sent. */
const MAX_MESSAGE_BYTES = 192 * 1024;

/** A message as it is sent, and the length of its plain frame, which tells how much the receiver has to take in. */
export interface EncodedMessage {
  frame: string | Uint8Array<ArrayBuffer>;
  plainLength: number;
}

/**
 * Puts a long message into a binary frame, for a receiver that takes them. Browsers handle the packets of a data
 * channel one by one, at a cost that far exceeds that of compressing what is in them. A binary frame is valid until
 * the next call.
 */
export function encodeCompressed(message: MultiplayerMessage): EncodedMessage {
  const bytes = encodeMessage(message);
  const frame = bytes.length < MIN_COMPRESSED_LENGTH ? toBase64(bytes) : compress(bytes);
  return { frame, plainLength: 4 * Math.ceil(bytes.length / 3) };
}

/**
 * Undefined for anything but a valid message. The host takes no compressed ones: a guest could send it a little that
 * makes much work, and no guest has a need to.
 */
export function decodeFrame(
  frame: unknown,
  { takesCompressed }: { takesCompressed: boolean },
): MultiplayerMessage | HealthCheckMessage | undefined {
  const isCompressed = takesCompressed && frame instanceof ArrayBuffer;
  if (typeof frame !== "string" && !isCompressed) return undefined;
  const decoded = attempt((): unknown => {
    const bytes = isCompressed
      ? decompress(new Uint8Array(frame), MAX_MESSAGE_BYTES)
      : fromBase64(frame as string);
    return JSON.parse(decoder.decode(bytes));
  });
  if (!decoded.ok) return undefined;
  const { value } = decoded;
  return multiplayerMessage.safeParse(value).data ?? (isHealthCheckMessage(value) ? value : undefined);
}

/** Cuts terminal data into the contents of several messages, never inside a surrogate pair. */
export function* cutContent<Content extends string | Uint8Array>(content: Content): Generator<Content> {
  for (let start = 0, end = 0; start < content.length; start = end) {
    end = start + MAX_CONTENT_LENGTH;
    if (typeof content === "string" && content.codePointAt(end - 1)! > 0xffff) end--;
    yield content.slice(start, end) as Content;
  }
}
