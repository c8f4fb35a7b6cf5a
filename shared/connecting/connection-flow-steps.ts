/** A question or a notice from the connecting code for the user. */
export interface FlowRequest {
  /** The id under which the window keeps what cannot go into the state: arguments and answer functions. */
  requestId?: string;
  name: string;
  data?: Readonly<Record<string, unknown>>;
  doNotShowInProgress?: boolean;
}

type StepStatus = "progress" | "error" | "warning" | "success" | "disabled";

/** One icon in the row that shows how far a connection has come. */
export interface FlowStep {
  name: string;
  icon: string;
  status: StepStatus;
  /** The user has answered, and the answer is being processed. */
  isActive: boolean;
  /** The ring around the icon. */
  animation: "none" | "show" | "hide" | "active" | "finish";
  hidden?: boolean;
  stepProps?: Readonly<Record<string, unknown>>;
}

/** The page under the row of icons. */
export interface CurrentStep {
  name: string;
  requestId?: string;
  stepProps?: Readonly<Record<string, unknown>>;
}

/** The state of one connection's flow. */
export interface FlowRecord {
  /** The last step is always the terminal. */
  steps: readonly FlowStep[];
  currentStep: CurrentStep | null;
  isConnectionError: boolean;
  isConnectionWarning: boolean;
  isConnected: boolean;
  isCurrentStepActive: boolean;
  isConnectedCurrentHostOfChain: boolean;
}

export const defaultFirstStep: FlowStep = {
  name: "connection",
  icon: "connection",
  status: "progress",
  isActive: true,
  animation: "active",
};

export const defaultFinishStep: FlowStep = {
  name: "terminal",
  icon: "terminal",
  status: "disabled",
  isActive: false,
  animation: "none",
};

const initialSteps: readonly FlowStep[] = [defaultFirstStep, defaultFinishStep];

export const initialFlow: FlowRecord = {
  steps: initialSteps,
  currentStep: { name: "connection" },
  isConnectionError: false,
  isConnectionWarning: false,
  isConnected: false,
  isCurrentStepActive: false,
  isConnectedCurrentHostOfChain: false,
};

const keyloomSteps = new Set([
  "connectingWithKeyloom",
  "chooseKeyloomRegularPasskeys",
  "chooseKeyloomSecurityPasskeys",
  "connectedWithKeyloomPasskey",
]);

export const isKeyloomStep = (name: string): boolean => keyloomSteps.has(name);

const pagesWithData = new Set([
  "authInteractive",
  "chooseKey",
  "chooseKeyloomRegularPasskeys",
  "chooseKeyloomSecurityPasskeys",
  "discoverableKeys",
  "fingerprint",
  "keyboardInteractive",
  "requestPassphrase",
  "requestPIN",
  "requestSignature",
  "requestSKPresence",
  "setupShellIntegration",
]);
const pagesWithoutData = new Set([
  "connectingWithKeyloom",
  "multikeySunsetNotice",
  "protocol",
  "serialOptions",
]);

/** The page that a request shows; none for a notice. */
export function convertRequestIntoCurrentStep({ name, data, requestId }: FlowRequest): CurrentStep | null {
  const step = { name, ...(requestId !== undefined && { requestId }) };
  if (pagesWithoutData.has(name)) return step;
  if (name === "identity") return { ...step, stepProps: { onContinueConnection: data?.resolve } };
  if (!pagesWithData.has(name)) return null;
  return { ...step, stepProps: { ...data, ...furtherProps(name, data) } };
}

function furtherProps(name: string, data: FlowRequest["data"]): Record<string, unknown> {
  if (name === "authInteractive") return { onContinue: data?.resolve };
  if (name === "fingerprint") return { isTabActive: true };
  if (name === "requestSKPresence") return { name: null, isBlocked: false };
  return {};
}

/** The icon that a request adds to the row; none for steps that are hidden from the user. */
export function convertRequestIntoStep({ name, doNotShowInProgress }: FlowRequest): FlowStep | null {
  if (name === "hostOSDetected" || name === "updateSKPresence") return null;
  return {
    name: name === "setupShellIntegration" ? "shellIntegration" : name,
    icon: name,
    status: "progress",
    isActive: false,
    animation: "none",
    ...(doNotShowInProgress && { hidden: true }),
  };
}

/** The index of the most recent step. */
export const getConnectionFlowLastStepIndex = (steps: readonly FlowStep[]): number => steps.length - 2;

export const markLastStepAsError = (steps: readonly FlowStep[]): FlowStep[] =>
  steps.with(getConnectionFlowLastStepIndex(steps), {
    ...steps.at(-2)!,
    status: "error",
    isActive: false,
    animation: "none",
  });

/** For passkeys that failed while others are left to try. */
const markStepsAsWarning = (steps: readonly FlowStep[]): FlowStep[] =>
  steps.map((step) => (step.status === "disabled" ? step : { ...step, status: "warning" }));

/** Marks the steps of a completed connection; a warning stays. */
const finishSteps = (steps: readonly FlowStep[]): FlowStep[] =>
  steps.map((step) => ({
    ...step,
    status: step.status === "warning" ? "warning" : "success",
    isActive: false,
    animation: step.animation === "none" ? "none" : "finish",
  }));

/** Adjacent steps of the identity service are shown as one: the latest. */
export const mergeConsecutiveVisibleKeyloomSteps = (steps: readonly FlowStep[]): FlowStep[] => {
  const isVisibleKeyloomStep = (step: FlowStep | undefined) =>
    step !== undefined && !step.hidden && isKeyloomStep(step.name);
  return steps.filter(
    (step, index) => !(isVisibleKeyloomStep(step) && isVisibleKeyloomStep(steps[index + 1])),
  );
};

export function getStepFromRequest(flow: FlowRecord, request: FlowRequest): FlowRecord {
  const { currentStep } = flow;
  if (request.name === "hostChainConnection") {
    return {
      ...flow,
      steps: initialSteps,
      currentStep: null,
      isCurrentStepActive: false,
      isConnectionError: false,
    };
  }
  if (request.name === "identity" && flow.steps.length === 2) {
    return {
      ...flow,
      steps: [convertRequestIntoStep(request)!, defaultFinishStep],
      currentStep: convertRequestIntoCurrentStep(request),
      isCurrentStepActive: false,
    };
  }
  if (request.name === "error") {
    return {
      ...flow,
      steps: markLastStepAsError(flow.steps),
      currentStep: null,
      isConnectionError: true,
    };
  }
  if (request.name === "updateSKPresence") {
    if (currentStep?.name !== "requestSKPresence") return { ...flow };
    const name = request.data?.blockingConnectName ?? null;
    const isBlocked = Boolean(currentStep.stepProps?.isBlocked) || name !== null;
    return {
      ...flow,
      currentStep: { ...currentStep, stepProps: { ...currentStep.stepProps, name, isBlocked } },
    };
  }
  return appendNewStep(flow, request);
}

export function appendNewStep(flow: FlowRecord, request: FlowRequest): FlowRecord {
  const step = convertRequestIntoStep(request);
  const currentStep = convertRequestIntoCurrentStep(request);
  if (!step) return { ...flow, currentStep };
  if (request.name === "requestSKPresence" && request.data?.isTouchRequired === false) {
    return { ...flow, currentStep, isCurrentStepActive: false };
  }

  const isKeyloom = isKeyloomStep(request.name);
  const earlier = isKeyloom ? flow.steps.findIndex(({ name }) => name === request.name) : -1;
  const steps = earlier === -1 ? [...flow.steps] : flow.steps.toSpliced(earlier, 1);
  const last = getConnectionFlowLastStepIndex(steps);
  const lastStep = steps[last];
  if (lastStep) steps[last] = { ...lastStep, isActive: false, animation: "none" };
  steps.splice(last + 1, 0, {
    ...step,
    animation: request.name === "setupShellIntegration" ? "show" : "hide",
  });
  return {
    ...flow,
    steps: isKeyloom ? mergeConsecutiveVisibleKeyloomSteps(steps) : steps,
    currentStep,
    isCurrentStepActive: false,
  };
}

/** Shows a question or a notice to the user. */
export function showRequest(flow: FlowRecord, request: FlowRequest): FlowRecord {
  const next = getStepFromRequest(flow, request);
  return havePasskeysFailed(request)
    ? { ...next, steps: markStepsAsWarning(next.steps), isConnectionWarning: true }
    : next;
}

const havePasskeysFailed = ({ name, data }: FlowRequest): boolean =>
  name === "chooseKeyloomRegularPasskeys" ||
  (name === "chooseKeyloomSecurityPasskeys" && Boolean(data?.error));

/** The user has answered, and the answer is being processed. */
export function continueFlow(flow: FlowRecord, markCurrentStepAsActive = false): FlowRecord {
  const last = getConnectionFlowLastStepIndex(flow.steps);
  const step = flow.steps[last]!;
  const answered = step.name === "identity" ? { ...step, name: "connection", icon: "connection" } : step;
  return {
    ...flow,
    steps: flow.steps.with(last, { ...answered, isActive: true, animation: "active" }),
    isCurrentStepActive: flow.isCurrentStepActive || markCurrentStepAsActive,
  };
}

export const finishFlow = (flow: FlowRecord): FlowRecord => ({
  ...flow,
  steps: finishSteps(flow.steps),
  isConnected: true,
});

/** The next host of a chain is being connected. */
export const startHop = (flow: FlowRecord): FlowRecord => ({
  ...flow,
  steps: initialSteps,
  isConnectedCurrentHostOfChain: false,
});

export const finishHop = (flow: FlowRecord): FlowRecord => ({
  ...flow,
  steps: finishSteps(flow.steps),
  isConnectedCurrentHostOfChain: true,
});

/** Only a warning, because the shell works without integration. */
export const warnOfShellIntegration = (flow: FlowRecord): FlowRecord => ({
  ...flow,
  steps: flow.steps.map((step) => (step.name === "shellIntegration" ? { ...step, status: "warning" } : step)),
});
