import { addExtension, Packr } from "msgpackr";
import { deserializeIpcError, type SerializedError, serializeIpcError } from "./errors.ts";

/** Replaces the library's own encoding of errors, which keeps neither class nor fields. */
addExtension({
  Class: Error,
  type: 0x45,
  write: (error: Error) => serializeIpcError(error),
  read: (record: SerializedError) => deserializeIpcError(record),
} as Parameters<typeof addExtension>[0]);

const packr = new Packr({ structuredClone: true, moreTypes: true });

/**
 * Writes any plain value for another process or for the disk: dates, maps, sets, bytes, big integers and
 * errors keep their kind, a missing field stays apart from `null`. A record class is written as the plain
 * record of its own members.
 */
export function encode(value: unknown): Uint8Array<ArrayBuffer> {
  return packr.pack(value) as Uint8Array<ArrayBuffer>;
}

export function decode(bytes: Uint8Array): unknown {
  return packr.unpack(bytes);
}
