import type { SignatureOptions } from "#shared/connecting/connection-delegate.ts";
import type { ConnectionProcess } from "#shared/state/terminal-record.ts";
import type { Question } from "./questions.tsx";

/** One icon in the row that shows how far a connection has come. */
export interface FlowStep {
  /** The name of its question, or of its place in the row. It chooses the icon. */
  name: string;
  status: "progress" | "error" | "warning" | "success" | "disabled";
  /** The ring around the icon. */
  animation: "none" | "hide" | "active" | "finish";
  hidden?: boolean;
}

/** How far a connection has come, and what it asks. */
export interface FlowRecord {
  /** The last step is always the terminal. */
  steps: readonly FlowStep[];
  question: Question | null;
  /** The user has answered, and the answer is being processed. */
  isCurrentStepActive: boolean;
  isConnectionError: boolean;
  isConnectionWarning: boolean;
  isConnected: boolean;
  isConnectedCurrentHostOfChain: boolean;
}

const defaultFirstStep: FlowStep = { name: "connection", status: "progress", animation: "active" };
const defaultFinishStep: FlowStep = { name: "terminal", status: "disabled", animation: "none" };

const initialSteps: readonly FlowStep[] = [defaultFirstStep, defaultFinishStep];

export const initialFlow: FlowRecord = {
  steps: initialSteps,
  question: null,
  isCurrentStepActive: false,
  isConnectionError: false,
  isConnectionWarning: false,
  isConnected: false,
  isConnectedCurrentHostOfChain: false,
};

/** What the tabs show of a connection. */
export function processOf(flow: FlowRecord): ConnectionProcess {
  if (flow.isConnected) return "succeeded";
  if (flow.isConnectionError) return "error";
  return flow.question && !flow.isCurrentStepActive ? "blocked" : "connecting";
}

const keyloomSteps = new Set([
  "connectingWithKeyloom",
  "chooseKeyloomRegularPasskeys",
  "chooseKeyloomSecurityPasskeys",
]);

/** The index of the most recent step. */
const getConnectionFlowLastStepIndex = (steps: readonly FlowStep[]): number => steps.length - 2;

/** Adjacent steps of the identity service are shown as one: the latest. */
function mergeConsecutiveVisibleKeyloomSteps(steps: readonly FlowStep[]): FlowStep[] {
  const isVisibleKeyloomStep = (step: FlowStep | undefined) =>
    step !== undefined && !step.hidden && keyloomSteps.has(step.name);
  return steps.filter(
    (step, index) => !(isVisibleKeyloomStep(step) && isVisibleKeyloomStep(steps[index + 1])),
  );
}

/** Marks the steps of a completed connection; a warning stays. */
const finishSteps = (steps: readonly FlowStep[]): FlowStep[] =>
  steps.map((step) => ({
    ...step,
    status: step.status === "warning" ? "warning" : "success",
    animation: step.animation === "none" ? "none" : "finish",
  }));

/** Signatures for passkeys of the identity service are part of one step, which shows the progress. */
export const isKeyloomFlow = ({ flow }: SignatureOptions): boolean => flow.startsWith("keyloom");

/** Whether a question is part of a step that is shown already. */
const isHiddenStep = (question: Question): boolean =>
  question.name === "chooseKeyloomRegularPasskeys" ||
  (question.name === "requestSignature" && isKeyloomFlow(question.data.options));

function appendNewStep(steps: readonly FlowStep[], question: Question): readonly FlowStep[] {
  const { name } = question;
  if (name === "requestSKPresence" && !question.data.isTouchRequired) return steps;
  const step: FlowStep = { name, status: "progress", animation: "hide", hidden: isHiddenStep(question) };
  if (name === "identity" && steps.length === 2) return [{ ...step, animation: "none" }, defaultFinishStep];
  const isKeyloom = keyloomSteps.has(name);
  const others = isKeyloom ? steps.filter((each) => each.name !== name) : [...steps];
  const last = getConnectionFlowLastStepIndex(others);
  const lastStep = others[last];
  if (lastStep) others[last] = { ...lastStep, animation: "none" };
  others.splice(last + 1, 0, step);
  return isKeyloom ? mergeConsecutiveVisibleKeyloomSteps(others) : others;
}

/** Passkeys have failed, while others are left to try. */
const havePasskeysFailed = ({ name, data }: Question): boolean =>
  name === "chooseKeyloomRegularPasskeys" ||
  (name === "chooseKeyloomSecurityPasskeys" && data.error !== null);

/** Shows a question or a notice to the user. */
export function showQuestion(flow: FlowRecord, question: Question): FlowRecord {
  const next = { ...flow, steps: appendNewStep(flow.steps, question), question, isCurrentStepActive: false };
  if (!havePasskeysFailed(question)) return next;
  const steps = next.steps.map(
    (step): FlowStep => (step.status === "disabled" ? step : { ...step, status: "warning" }),
  );
  return { ...next, steps, isConnectionWarning: true };
}

/** The security key is busy with the connection of this name; `null` once it is free. */
export function showBlockingConnection(flow: FlowRecord, name: string | null): FlowRecord {
  const { question } = flow;
  if (question?.name !== "requestSKPresence") return flow;
  const isBlocked = question.data.isBlocked || name !== null;
  return { ...flow, question: { ...question, data: { ...question.data, name, isBlocked } } };
}

/** The user has answered, and the answer is being processed. */
export function continueFlow(flow: FlowRecord, markCurrentStepAsActive = true): FlowRecord {
  const last = getConnectionFlowLastStepIndex(flow.steps);
  const { name, ...step } = flow.steps[last]!;
  const answered: FlowStep = {
    ...step,
    name: name === "identity" ? "connection" : name,
    animation: "active",
  };
  return {
    ...flow,
    steps: flow.steps.with(last, answered),
    isCurrentStepActive: flow.isCurrentStepActive || markCurrentStepAsActive,
  };
}

export const failFlow = (flow: FlowRecord): FlowRecord => ({
  ...flow,
  steps: flow.steps.with(-2, { ...flow.steps.at(-2)!, status: "error", animation: "none" }),
  question: null,
  isConnectionError: true,
});

export const finishFlow = (flow: FlowRecord): FlowRecord => ({
  ...flow,
  steps: finishSteps(flow.steps),
  question: null,
  isConnected: true,
});

/** The next host of a chain is being connected. */
export const startHop = (flow: FlowRecord): FlowRecord => ({
  ...flow,
  steps: initialSteps,
  question: null,
  isCurrentStepActive: false,
  isConnectedCurrentHostOfChain: false,
});

export const finishHop = (flow: FlowRecord): FlowRecord => ({
  ...flow,
  steps: finishSteps(flow.steps),
  question: null,
  isConnectedCurrentHostOfChain: true,
});
