/*
 * Walks a received value through arrays and plain objects, and hands each object with an
 * entityName to recordFromPlain.
 */
import { recordFromPlain } from "../records/record-from-plain.ts";

/** Restores the classes of the records in a received value. */
export function reviveRecords(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(reviveRecords);
  // Objects with another prototype, such as a Uint8Array, pass through unchanged.
  if (typeof value !== "object" || value === null || Object.getPrototypeOf(value) !== Object.prototype) {
    return value;
  }
  if ("entityName" in value) return recordFromPlain(value as Parameters<typeof recordFromPlain>[0]);
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, reviveRecords(member)]));
}
