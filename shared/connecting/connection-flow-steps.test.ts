/*
 * Checks the pure functions that turn requests into the row of steps and the current page. Each
 * test builds a flow by replaying requests from `initialFlow`, then compares step names, statuses
 * or page props. Records are never mutated, so earlier ones can still be compared later.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import {
  continueFlow,
  type FlowRecord,
  type FlowRequest,
  finishFlow,
  initialFlow,
  showRequest,
} from "./connection-flow-steps.ts";

/**
 * A bare string is short for a request without data; the record that one request yields is the
 * input for the next.
 */
const after = (...requests: (string | FlowRequest)[]): FlowRecord =>
  requests
    .map((request) => (typeof request === "string" ? { name: request } : request))
    .reduce(showRequest, initialFlow);

const namesOf = ({ steps }: FlowRecord) => steps.map(({ name }) => name).join(" ");

test("each kind of question adds its step before the last one", () => {
  // "identity" replaces the first step while the row has two steps, and is appended otherwise. A
  // repeated passkey step moves to the end, and adjacent ones merge into the latest.
  const rows: [(string | FlowRequest)[], string][] = [
    [["identity"], "identity terminal"],
    [["fingerprint", "identity"], "connection fingerprint identity terminal"],
    [["fingerprint", "hostOSDetected"], "connection fingerprint terminal"],
    [[{ name: "requestSKPresence", data: { isTouchRequired: false } }], "connection terminal"],
    [["requestSKPresence"], "connection requestSKPresence terminal"],
    [["fingerprint", "error", "hostChainConnection"], "connection terminal"],
    [["setupShellIntegration"], "connection shellIntegration terminal"],
    [
      ["chooseKeyloomSecurityPasskeys", "fingerprint", "chooseKeyloomSecurityPasskeys"],
      "connection fingerprint chooseKeyloomSecurityPasskeys terminal",
    ],
    [
      ["connectingWithKeyloom", "chooseKeyloomRegularPasskeys"],
      "connection chooseKeyloomRegularPasskeys terminal",
    ],
  ];
  for (const [requests, names] of rows) assert.equal(namesOf(after(...requests)), names);
});

test("a page for a security key stays blocked once another connection has had the device", () => {
  const update = (blockingConnectName: string | null) => ({
    name: "updateSKPresence",
    data: { blockingConnectName },
  });
  const { currentStep } = after("requestSKPresence", update("backup"), update(null));
  // `name` follows the latest update, but `isBlocked` is sticky: "backup" sets it and null does
  // not clear it.
  assert.deepEqual(currentStep?.stepProps, { name: null, isBlocked: true });
  assert.deepEqual(after("fingerprint", update("backup")), after("fingerprint"));
});

test("an answered step stays active until the next question, and finishing marks every step", () => {
  const asked = after("identity");
  const answered = continueFlow(asked, true);
  // Answering renames "identity" back to "connection".
  assert.deepEqual([answered.isCurrentStepActive, answered.steps[0]?.name], [true, "connection"]);
  assert.equal(showRequest(answered, { name: "fingerprint" }).isCurrentStepActive, false);
  assert.equal(asked.isCurrentStepActive, false);

  const failed = after("fingerprint", "error");
  assert.deepEqual(
    [failed.steps[1]?.status, failed.currentStep, failed.isConnectionError],
    ["error", null, true],
  );
  // The passkey request turns "connection" and itself to "warning"; "fingerprint" comes later, so
  // it ends as "success" like the terminal.
  const finished = finishFlow(after("chooseKeyloomRegularPasskeys", "fingerprint"));
  assert.deepEqual(
    finished.steps.map(({ status }) => status),
    ["warning", "warning", "success", "success"],
  );
});
