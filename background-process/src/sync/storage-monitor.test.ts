import assert from "node:assert/strict";
import { test } from "node:test";
import { analyticsEventName } from "#shared/actions/analytics.ts";
import type { Action } from "#shared/actions/create-action.ts";
import { type StorageMonitorState, watchStorageOnce } from "./storage-monitor.ts";

test("a filling disk is reported once per threshold, and a failed check changes nothing", async () => {
  let state: StorageMonitorState = { hasReportedFirstSnapshot: false, firedThresholdsMb: new Set() };
  const reports: unknown[] = [];
  const dispatch = (action: Action) => {
    const { thresholdMb } = { ...(action as Action<{ thresholdMb?: number }>).payload };
    reports.push([analyticsEventName(action), thresholdMb]);
  };
  for (const freeMb of [2000, 450, null, 700, 299, 100]) {
    const estimate = async () => {
      if (freeMb === null) throw new Error("The disk is gone.");
      return { freeMb, totalMb: 10_000 };
    };
    state = await watchStorageOnce(state, estimate, dispatch);
  }
  assert.deepEqual(reports, [
    ["storageSnapshot", undefined],
    ["lowStorage", 500],
    ["lowStorage", 300],
  ]);
});
