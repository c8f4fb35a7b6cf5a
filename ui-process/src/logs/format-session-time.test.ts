/*
 * Checks how the date and the time span of a session are written.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { formatSessionDate, formatSessionSpan } from "./format-session-time.ts";

test("a session that ends on a later day says so, by the calendar and not by its length", () => {
  // Month 0 is January. The parts are local time, as in the formatting, so the expected strings do
  // not depend on the time zone.
  const at = (day: number, hour: number, minute: number) => new Date(2024, 0, day, hour, minute).getTime();
  assert.equal(formatSessionDate(at(5, 23, 50)), "Jan 05, 2024");
  assert.equal(formatSessionSpan(at(5, 23, 50), at(6, 0, 10)), "23:50 - 00:10 (+1d)");
  assert.equal(formatSessionSpan(at(5, 0, 10), at(5, 23, 50)), "00:10 - 23:50");
});
