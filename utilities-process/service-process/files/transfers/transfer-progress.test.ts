import assert from "node:assert/strict";
import { test } from "node:test";
import type { ProgressReport } from "#shared/files/transfer.ts";
import { TransferProgress } from "./transfer-progress.ts";

test("progress is reported once a second, with the speed of the last five", (t) => {
  t.mock.timers.enable({ apis: ["setTimeout", "Date"] });
  const reports: ProgressReport[] = [];
  const progress = new TransferProgress(200_000, (report) => reports.push(report));
  for (const bytes of [...Array(60).fill(100), ...Array(60).fill(1000)]) {
    progress.transferred(bytes);
    t.mock.timers.tick(100);
  }
  assert.equal(reports.length, 13);
  assert.deepEqual(reports.at(-1), {
    percentage: 33,
    transferred: 66_000,
    length: 200_000,
    speed: 9800,
    remaining: 13_673,
  });

  new TransferProgress(0, (report) => reports.push(report)).transferred(0);
  assert.deepEqual(reports.at(-1), { percentage: 100, transferred: 0, length: 0, speed: 0, remaining: null });
});
