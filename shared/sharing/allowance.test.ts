/*
 * Checks, with both clocks mocked, that an allowance limits spending and is regained over time.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Allowance } from "./allowance.ts";

test("an allowance is regained within a minute, also when the computer's clock is set back meanwhile", (t) => {
  let now = 0;
  t.mock.method(performance, "now", () => now);
  let clock = Date.now();
  t.mock.method(Date, "now", () => clock);
  const allowance = new Allowance(60);
  clock -= 3_600_000;
  assert.deepEqual([allowance.spend(61), allowance.spend(60), allowance.spend(1)], [false, true, false]);
  // One second gives back 60 / 60 = 1 point, so only the first of two spends succeeds.
  now += 1000;
  assert.deepEqual([allowance.spend(1), allowance.spend(1), allowance.isWhole], [true, false, false]);
  now += 60_000;
  assert.ok(allowance.isWhole);
});
