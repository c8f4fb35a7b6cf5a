import type { SignatureOptions } from "#shared/connecting/connection-delegate.ts";
import {
  type CurrentStep,
  convertRequestIntoCurrentStep,
  type FlowRecord,
} from "#shared/connecting/connection-flow-steps.ts";
import { type ConnectionFlowRequest, isKeyloomFlow } from "./connection-flow-requests.ts";

/** By step: the functions that carry the user's answer back to the connecting code. */
const answersOfSteps: Record<string, string[]> = {
  authInteractive: ["onContinue"],
  fingerprint: ["callback"],
  requestPassphrase: ["onHandlePassphrase"],
  requestPIN: ["onHandlePIN"],
  identity: ["onContinueConnection"],
  chooseKey: ["onSelectKey"],
  discoverableKeys: ["onSelectKey"],
  keyboardInteractive: ["onContinue"],
  requestSignature: ["onResolve", "onReject"],
};

type Answer = (...args: unknown[]) => unknown;
type OnAnswer = (options: { markCurrentStepAsActive: boolean }) => void;

/**
 * The step that the user has to answer, completed with the data that only this window holds. Each question is
 * answered once, and `onAnswer` is called just before the connecting code continues.
 */
export function resolveCurrentStep(
  { currentStep }: Pick<FlowRecord, "currentStep">,
  request: ConnectionFlowRequest | undefined,
  onAnswer: OnAnswer,
): CurrentStep | null {
  if (!currentStep || !request) return currentStep;
  const { name } = currentStep;
  const stepProps: Record<string, unknown> = {
    ...convertRequestIntoCurrentStep(request)?.stepProps,
    ...(name === "requestSKPresence" && currentStep.stepProps),
  };
  const markCurrentStepAsActive = !(
    name === "requestSignature" && isKeyloomFlow(stepProps.options as SignatureOptions)
  );
  let isAnswered = false;
  for (const answer of answersOfSteps[name] ?? []) {
    const resume = stepProps[answer] as Answer | undefined;
    if (!resume) continue;
    stepProps[answer] = (...args: unknown[]) => {
      if (isAnswered) return;
      isAnswered = true;
      onAnswer({ markCurrentStepAsActive });
      resume(...args);
    };
  }
  return { ...currentStep, stepProps };
}
