import assert from "node:assert/strict";
import { test } from "node:test";
import { HealthCheckService, SilenceWatch } from "./health-check.ts";

const cases: [
  name: string,
  answeredPings: number[],
  triggerAt: number | undefined,
  endsAt: number | undefined,
][] = [
  ["a guest that answers stays", [1, 2, 3, 4, 5, 6, 7], undefined, undefined],
  ["three unanswered pings end a connection", [1], undefined, 51],
  ["an answer in between starts the count again", [3], undefined, 71],
  ["trouble on the way does not put the end off", [1], 45, 51],
  ["trouble on the way does not end a guest that answers", [1, 2, 3, 4, 5, 6, 7], 25, undefined],
];

for (const [name, answeredPings, triggerAt, endsAt] of cases) {
  test(name, (t) => {
    t.mock.timers.enable({ apis: ["setTimeout", "Date"] });
    let pings = 0;
    let endedAt: number | undefined;
    const check: HealthCheckService = new HealthCheckService({
      send: () => answeredPings.includes(++pings) && check.takePong(),
      onUnhealthy() {
        endedAt = Date.now() / 1000;
      },
    });
    for (let second = 1; second <= 75; second++) {
      t.mock.timers.tick(1000);
      if (second === triggerAt) check.triggerHealthCheck();
    }
    assert.equal(endedAt, endsAt);
  });
}

test("a guest gives up a host that says nothing for 40 seconds, and knows after 30 that the host has done so", (t) => {
  t.mock.timers.enable({ apis: ["setInterval"] });
  let hasEnded = false;
  const watch = new SilenceWatch(() => {
    hasEnded = true;
  });
  for (let round = 0; round < 3; round++) {
    t.mock.timers.tick(19_000);
    assert.equal(watch.isLong, false);
    t.mock.timers.tick(10_000);
    watch.takeSignOfLife();
  }
  t.mock.timers.tick(30_000);
  assert.deepEqual([watch.isLong, hasEnded], [true, false]);
  t.mock.timers.tick(10_000);
  assert.equal(hasEnded, true);
  watch.stop();
});
