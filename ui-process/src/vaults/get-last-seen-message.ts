import { formatDistanceStrict } from "date-fns/formatDistanceStrict";
import { parseBackendTimeFormat } from "#shared/records/server-time.ts";

const MINUTE_MS = 60_000;

/** Tells when a member was last active; nothing when that is not known. */
export function getLastSeenMessage(
  activity: string | null | undefined,
  now: Date | number,
): string | undefined {
  const time = parseBackendTimeFormat(activity ?? "").getTime();
  if (Number.isNaN(time)) return undefined;
  // Also when the service's clock is ahead of this one.
  if (Number(now) - time < MINUTE_MS) return "Last seen just now";
  return `Last seen ${formatDistanceStrict(time, now, { addSuffix: true, roundingMethod: "floor" })}`;
}
