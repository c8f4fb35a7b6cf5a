/*
 * Checks on a mocked clock which calls of a throttled burst get through.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { throttle } from "./throttle.ts";

test("a throttled burst runs its first call at once and its last at the end, unless it is cancelled", (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const seen: number[] = [];
  const report = throttle((value: number) => seen.push(value), 100);
  for (const value of [1, 2, 3]) report(value);
  assert.deepEqual(seen, [1]);
  t.mock.timers.tick(100);
  assert.deepEqual(seen, [1, 3]);

  // The replay of 3 has started a new wait, so 4 is only postponed and cancelling drops it; 5 then
  // runs at once.
  report(4);
  report.cancel();
  t.mock.timers.tick(200);
  report(5);
  t.mock.timers.tick(200);
  assert.deepEqual(seen, [1, 3, 5]);
});
