/*
 * Exercises `takeInstanceLock` with real lock files and sockets in a temporary folder. The first
 * test follows one lock from simultaneous launches through a malformed message to its exit and its
 * successor, so each step builds on the `heard` list left by the steps before. The second starts
 * from an unreadable lock file.
 */
import assert from "node:assert/strict";
import { once } from "node:events";
import { writeFileSync } from "node:fs";
import { connect } from "node:net";
import { join } from "node:path";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { takeInstanceLock } from "./single-instance.ts";

test("of many simultaneous launches one runs, and receives the arguments of all others", async (t) => {
  const folder = temporaryFolder(t);
  const starts = Array.from({ length: 8 }, (_, number) => takeInstanceLock(folder, [`${number}`]));
  const locks = (await Promise.all(starts)).filter((lock) => lock !== undefined);
  assert.equal(locks.length, 1);
  const [lock] = locks;
  const heard: string[] = [];
  // The seven losers were answered before anyone listened, so their arguments were queued and
  // arrive synchronously within this call.
  lock!.onSecondInstance(([arg]) => heard.push(arg!));
  assert.equal(heard.length, 7);

  const stranger = connect(join(folder, "instance"));
  stranger.on("error", () => {});
  // Valid JSON but no array: the server drops the connection, and `heard` must not grow.
  stranger.end('{"not": "arguments"}');
  await once(stranger, "close");
  assert.equal(await takeInstanceLock(folder, ["last"]), undefined);
  assert.deepEqual([heard.length, heard.at(-1)], [8, "last"]);

  // An instance that is exiting would not act on the arguments. It may still be sending files, for more than a minute.
  lock!.takesArguments = false;
  let now = Date.now();
  const end = now + 60_000;
  // Each reading of the clock adds 5 s, so the 15 s of patience would end at the third reading if
  // no "exiting" answer renewed it.
  t.mock.method(Date, "now", () => (now += 5000));
  const restart = takeInstanceLock(folder, ["lost"]);
  while (now < end) await Promise.race([restart, setImmediate()]);
  const refused = connect(join(folder, "instance")).end("[]");
  await once(
    refused.resume().on("error", () => {}),
    "close",
  );
  lock!.release();
  const next = await restart;
  assert.ok(next);
  assert.equal(heard.length, 8);
  next.release();
});

test("a garbled lock is taken over, by one start alone", async (t) => {
  const folder = temporaryFolder(t);
  writeFileSync(join(folder, "instance.lock"), "rubbish ".repeat(1000));
  const locks = await Promise.all([takeInstanceLock(folder, []), takeInstanceLock(folder, [])]);
  for (const lock of locks) lock?.release();
  assert.equal(locks.filter(Boolean).length, 1);
});
