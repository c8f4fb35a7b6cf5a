/*
 * Checks that values survive encoding and decoding, first within one process, then between Node
 * and a browser page. The first two tests go through `roundTrip`; the last sends its bytes through
 * the page's `echo`, so each side has to read what the other wrote.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { openTestPage } from "#testing/browser-page.ts";
import { HttpError, SyncTransportError, UserCancelDialogueError } from "../errors.ts";
import { decode, encode } from "./codec.ts";

const roundTrip = (value: unknown) => decode(encode(value));

test("values keep their type, and a missing field stays distinct from null", () => {
  const value = {
    date: new Date(5),
    map: new Map<unknown, unknown>([[1, "a"]]),
    set: new Set(["b"]),
    bytes: new Uint8Array([0, 255]),
    big: 123456789012345678901234567890n,
    empty: null,
    list: [{ a: 1 }, { a: 1, b: undefined }],
  };
  // Strict comparison tells `{ a: 1 }` from `{ a: 1, b: undefined }`, so losing the undefined
  // field would fail here.
  assert.deepStrictEqual(roundTrip(value), value);
});

test("errors come back as their own class with their own fields", () => {
  const http = roundTrip(HttpError.connectionAborted()) as HttpError;
  assert.ok(http instanceof HttpError);
  assert.deepEqual({ ...http }, { ...HttpError.connectionAborted() });

  const transport = roundTrip(new SyncTransportError({ message: "late", payload: { a: 1 } }));
  assert.ok(transport instanceof SyncTransportError && transport instanceof HttpError);
  assert.deepEqual([transport.message, transport.payload, transport.status], ["late", { a: 1 }, 500]);

  const cancelled = roundTrip({ error: new UserCancelDialogueError() }) as { error: unknown };
  assert.ok(UserCancelDialogueError.swallow(cancelled.error));

  // No class is registered under this name, so decoding falls back to a plain `Error` and drops
  // the sent name, while `reason` and `cause` are still restored.
  class Unregistered extends Error {
    override name = "Unregistered";
    reason = "full";
  }
  const plain = roundTrip(new Unregistered("no", { cause: new TypeError("why") })) as Unregistered;
  assert.deepEqual([plain.name, plain.message, plain.reason], ["Error", "no", "full"]);
  assert.ok(plain.cause instanceof TypeError);
});

test("a page and Node read each other's values", async (t) => {
  const page = await openTestPage(t, new URL("codec.page.ts", import.meta.url).pathname);
  // The bytes travel through `evaluate` as an array of plain numbers, the form that `echo` takes
  // and returns.
  const sent = [...encode({ date: new Date(7), none: null, error: new UserCancelDialogueError("x") })];
  const answer = await page.evaluate((bytes) => globalThis.echo(bytes), sent);
  const back = decode(new Uint8Array(answer)) as { date: Date; none: null; error: Error };
  assert.deepEqual(back.date, new Date(7));
  assert.equal(back.none, null);
  assert.ok(back.error instanceof UserCancelDialogueError);
});
