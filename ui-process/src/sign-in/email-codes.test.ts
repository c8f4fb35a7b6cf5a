/*
 * Checks when another verification code may be requested, on a mocked clock.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { RequestError } from "#shared/failure.ts";
import { mayResendCode, noEmailCodes, noteCodeSent } from "./email-codes.ts";

test("another code may be asked for after a minute, or at once when the mail never left", (t) => {
  // The clock starts at 1 because a timestamp of 0 means that no code was sent.
  t.mock.timers.enable({ apis: ["Date"], now: 1 });
  const codes = noteCodeSent(noEmailCodes, "ann@example.com");
  // Exactly the delay is still too early, since the comparison is strict; one more millisecond
  // passes.
  t.mock.timers.tick(60_000);
  const after = (status: number) => mayResendCode(codes, new RequestError({ status }));
  assert.deepEqual([400, 409, 424].map(after), [false, true, true]);
  t.mock.timers.tick(1);
  assert.equal(after(400), true);
});
