/*
 * Checks on a mocked clock that early typing reaches a terminal whole or not at all.
 */
import assert from "node:assert/strict";
import { test } from "node:test";

// A page's modules read their window's identity from its address.
Object.assign(globalThis, { location: new URL("http://localhost/?type=primary&id=3") });
/**
 * A static import would be evaluated before the address above is set.
 */
const { earlyTyping } = await import("./early-typing.ts");

test("a terminal that opens too late gets nothing of a line whose rest has gone elsewhere", (t) => {
  let now = 0;
  t.mock.method(performance, "now", () => now);
  for (const [openedAt, expected] of [
    [1000, ["cd old;"]],
    [6000, []],
  ] as const) {
    now = 0;
    earlyTyping.expect("one");
    for (const key of "cd old;") earlyTyping.add({ key, timeStamp: 0 } as KeyboardEvent);
    // 1000 is within the wait of 5000 ms; at 6000 it is over, and all seven keys are dropped.
    now = openedAt;
    const typed: string[] = [];
    earlyTyping.deliver("one", (text) => typed.push(text));
    assert.deepEqual(typed, expected);
  }
});
