import type { IncomingMessage } from "node:http";
import { Refused } from "./refused.ts";

/** The most that is read from anybody who has not shown a session. */
export const ANONYMOUS_BYTES = 64 * 1024;
/** For what carries all records of an account. */
export const LARGE_BODY_BYTES = 256 * 1024 * 1024;

/** Enough for some 300,000 records. A parsed value takes up to thirty times the bytes of its text. */
const MOST_VALUES = 4_000_000;
const [COMMA, BRACKET, BRACE] = Buffer.from(",[{");

const tooLarge = () => new Refused(413, "The request is too large.");

/** Parses a body or a frame, unless that could use up the service's memory. */
export function readJson(bytes: Buffer): unknown {
  if (bytes.length > MOST_VALUES && hasTooManyValues(bytes)) throw tooLarge();
  try {
    return JSON.parse(bytes.toString());
  } catch {
    throw new Refused(400, "The request is no JSON.");
  }
}

export async function readBytes(request: IncomingMessage, limit: number): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    length += chunk.length;
    if (length > limit) throw tooLarge();
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

function hasTooManyValues(bytes: Buffer): boolean {
  let count = 0;
  for (let index = 0; index < bytes.length && count <= MOST_VALUES; index++) {
    const byte = bytes[index];
    if (byte === COMMA || byte === BRACKET || byte === BRACE) count++;
  }
  return count > MOST_VALUES;
}
