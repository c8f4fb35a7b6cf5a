/*
 * Pins down how errors are classified by status, flag and class, and how cancellations and failed
 * results pass through their helpers.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  DialogAlreadyOpened,
  HttpError,
  SSLVerificationError,
  SyncTransportError,
  UserCancelDialogueError,
} from "./errors.ts";
import { attemptAsync, err, unwrap } from "./result.ts";

test("failed calls are told apart by their status", () => {
  const statuses = [-1, 0, 99, 100, 400, 401, 500, 599, 600];
  const chosen = (test: (error: unknown) => boolean) =>
    statuses.filter((status) => test(new HttpError({ status })));
  // 400 is left out because the comparison is strictly above it. An aborted connection has status
  // 0 and passes below only through its `ignorable` flag.
  assert.deepEqual(chosen(HttpError.ignorableAPIError), [401, 500, 599, 600]);
  assert.deepEqual(chosen(HttpError.networkError), [-1, 0, 99, 600]);
  assert.ok(HttpError.ignorableAPIError(HttpError.connectionAborted()));
  // Its status of -104 lies below 100, but the class does not extend `HttpError`.
  assert.ok(!HttpError.networkError(new SSLVerificationError()));

  const { message, status, payload } = SyncTransportError.fromEvent({ payload: { a: 1 } });
  assert.deepEqual([message, status, payload], ["[SyncWS] Sync transport error", 500, { a: 1 }]);
});

test("only a cancellation is swallowed", () => {
  const cancellation = new UserCancelDialogueError();
  assert.equal(UserCancelDialogueError.swallow(cancellation), cancellation);
  // Both errors are `ignorable`; `swallow` goes by class alone and rethrows this one.
  assert.throws(() => UserCancelDialogueError.swallow(new DialogAlreadyOpened()), DialogAlreadyOpened);
});

test("a failure is a result without a value", async () => {
  const failure = new Error("full");
  assert.deepEqual(await attemptAsync(() => Promise.reject(failure)), err(failure));
  assert.throws(() => unwrap(err(failure)), /full/);
});
