import assert from "node:assert/strict";
import { test } from "node:test";
import {
  continueFlow,
  type FlowRecord,
  failFlow,
  finishFlow,
  finishHop,
  initialFlow,
  processOf,
  showBlockingConnection,
  showQuestion,
  startHop,
} from "./flow-steps.ts";
import type { Question, QuestionName } from "./questions.tsx";

type Step = QuestionName | ((flow: FlowRecord) => FlowRecord);

/** A question with as much of its data as the steps depend on. */
const question = (name: QuestionName, data: object = {}) =>
  ({
    id: name,
    name,
    data: { isTouchRequired: true, name: null, isBlocked: false, error: null, ...data },
  }) as unknown as Question;

const after = (...steps: Step[]): FlowRecord =>
  steps.reduce<FlowRecord>(
    (flow, step) => (typeof step === "string" ? showQuestion(flow, question(step)) : step(flow)),
    initialFlow,
  );

const namesOf = ({ steps }: FlowRecord) => steps.map(({ name }) => name).join(" ");

test("each kind of question adds its step before the last one", () => {
  const askForNoTouch = (flow: FlowRecord) =>
    showQuestion(flow, question("requestSKPresence", { isTouchRequired: false }));
  const rows: [Step[], string][] = [
    [["identity"], "identity terminal"],
    [["fingerprint", "identity"], "connection fingerprint identity terminal"],
    [[askForNoTouch], "connection terminal"],
    [["requestSKPresence"], "connection requestSKPresence terminal"],
    [["fingerprint", startHop], "connection terminal"],
    [
      ["chooseKeyloomSecurityPasskeys", "fingerprint", "chooseKeyloomSecurityPasskeys"],
      "connection fingerprint chooseKeyloomSecurityPasskeys terminal",
    ],
    [
      ["connectingWithKeyloom", "chooseKeyloomSecurityPasskeys"],
      "connection chooseKeyloomSecurityPasskeys terminal",
    ],
  ];
  for (const [steps, names] of rows) assert.equal(namesOf(after(...steps)), names);
});

test("a page for a security key stays blocked once another connection has had the device", () => {
  const update = (name: string | null) => (flow: FlowRecord) => showBlockingConnection(flow, name);
  const { question: shown } = after("requestSKPresence", update("backup"), update(null));
  assert.partialDeepStrictEqual(shown?.data, { name: null, isBlocked: true });
  assert.deepEqual(after("fingerprint", update("backup")), after("fingerprint"));
});

test("an answered step stays active until the next question, and finishing marks every step", () => {
  const asked = after("identity");
  const answered = continueFlow(asked);
  assert.deepEqual([answered.isCurrentStepActive, answered.steps[0]?.name], [true, "connection"]);
  assert.equal(showQuestion(answered, question("fingerprint")).isCurrentStepActive, false);
  assert.equal(asked.isCurrentStepActive, false);

  const failed = after("fingerprint", failFlow);
  assert.deepEqual(
    [failed.steps[1]?.status, failed.question, failed.isConnectionError],
    ["error", null, true],
  );
  const finished = finishFlow(after("chooseKeyloomRegularPasskeys", "fingerprint"));
  assert.deepEqual(
    finished.steps.map(({ status }) => status),
    ["warning", "warning", "success", "success"],
  );
});

test("the questions of a connection decide what its tab shows", () => {
  const shown = (...steps: Step[]) => {
    const flow = after(...steps);
    const icons = flow.steps.map(({ name, status }) => `${name} ${status}`);
    return [processOf(flow), flow.question?.name, icons.join(", ")];
  };
  const table: [Step[], unknown[]][] = [
    [["identity"], ["blocked", "identity", "identity progress, terminal disabled"]],
    [
      ["identity", continueFlow, "fingerprint"],
      ["blocked", "fingerprint", "connection progress, fingerprint progress, terminal disabled"],
    ],
    [
      ["identity", continueFlow],
      ["connecting", "identity", "connection progress, terminal disabled"],
    ],
    [
      ["requestPassphrase", failFlow],
      ["error", undefined, "connection progress, requestPassphrase error, terminal disabled"],
    ],
    [
      ["chooseKeyloomRegularPasskeys"],
      [
        "blocked",
        "chooseKeyloomRegularPasskeys",
        "connection warning, chooseKeyloomRegularPasskeys warning, terminal disabled",
      ],
    ],
    [[finishHop], ["connecting", undefined, "connection success, terminal success"]],
    [[finishFlow], ["succeeded", undefined, "connection success, terminal success"]],
  ];
  for (const [steps, expected] of table) assert.deepEqual(shown(...steps), expected);
});
