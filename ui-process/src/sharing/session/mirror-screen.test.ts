import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { MirrorScreen } from "./mirror-screen.ts";

/** A terminal that draws nothing until it is released. */
function mirrorOnHeldTerminal() {
  const { promise: released, resolve: release } = Promise.withResolvers<void>();
  const steps: unknown[] = [];
  const screen = new MirrorScreen(
    { keepSize: (...size) => void steps.push(size) },
    (text) => {
      steps.push(text);
      return released;
    },
    new AbortController().signal,
  );
  return { screen, steps, release };
}

test("a resize waits for the output before it, holds back the output after it, and is bounded", async () => {
  const { screen, steps, release } = mirrorOnHeldTerminal();
  screen.write("one");
  screen.write("two");
  screen.resize([1e9, -5]);
  screen.write("three");
  await setImmediate();
  assert.deepEqual(steps, ["one", "two"]);
  release();
  await screen.untilDrawn();
  assert.deepEqual(steps, ["one", "two", [2000, 1], "three"]);
});

test("a host that ignores how far behind its guest is cannot fill the guest's memory", async () => {
  const { screen, release } = mirrorOnHeldTerminal();
  const megabyte = "x".repeat(1024 * 1024);
  const taken = Array.from({ length: 40 }, () => screen.write(megabyte));
  assert.equal(taken.indexOf(false), 33);
  release();
  await screen.untilDrawn();
  assert.ok(screen.write(megabyte));
});
