/*
 * Checks the wording against a fixed current time, so the result does not depend on the clock.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { getLastSeenMessage } from "./get-last-seen-message.ts";

test("a member's last activity is read as UTC and told in words", () => {
  // From 10:10 to noon is 1 hour 50 minutes, told as 1 hour because the distance is rounded down.
  const now = new Date("2026-03-10T12:00:00Z");
  for (const [activity, message] of [
    [undefined, undefined],
    ["", undefined],
    ["2026-03-10T12:05:00", "Last seen just now"],
    ["2026-03-10T11:59:30", "Last seen just now"],
    ["2026-03-10T10:10:00", "Last seen 1 hour ago"],
    ["2026-03-07T11:00:00", "Last seen 3 days ago"],
  ]) {
    assert.equal(getLastSeenMessage(activity, now), message);
  }
});
