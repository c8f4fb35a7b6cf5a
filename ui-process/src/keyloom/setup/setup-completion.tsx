/*
 * Takes a set-up through its closing steps and provides two hooks that the set-up dialogs share.
 * `step` drives the component: entering "completing" makes the effect send the requests, and their
 * outcome leads to "finish" or to "completing-failed", from which a retry enters "completing"
 * again. One hook reports a postponement before it closes the dialog, the other closes it when the
 * username disappears.
 */
import { useEffect, useRef, useState } from "react";
import { useSelector } from "react-redux";
import { changeKeyloomDefaultPasskeysType, markKeyloomSetupAsCompleted } from "#shared/actions/keyloom.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { attemptAsync } from "#shared/result.ts";
import { keyloomUsernameSelector } from "#shared/state/keyloom.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { useKeyloomAnalytics } from "../use-keyloom-analytics.ts";
import {
  KeyloomAskBiometricsScreen,
  KeyloomCreatingScreen,
  KeyloomCreationFailedScreen,
  KeyloomReadyScreen,
} from "./setup-screens.tsx";

type Step = "ask-biometrics" | "completing" | "completing-failed" | "finish";

interface SetupCompletionProps {
  /** Read when the completion begins. */
  asksAboutBiometrics: boolean;
  /** The last screen then says that this device was added. */
  isKeyloomSetupCompleted?: boolean;
  onClose: () => void;
}

/** The last steps of every set-up dialog. Without the question about biometrics, it completes the set-up at once. */
export function SetupCompletion({
  asksAboutBiometrics,
  isKeyloomSetupCompleted,
  onClose,
}: SetupCompletionProps) {
  const runner = useWorkflows();
  const { wizard_id, sendRetryKeyloomCreationButtonPressed } = useKeyloomAnalytics();
  const finishLater = useFinishLater(onClose);
  const [step, goTo] = useState<Step>(asksAboutBiometrics ? "ask-biometrics" : "completing");
  const [usesBiometrics, setUsesBiometrics] = useState(false);

  useEffect(() => {
    if (step !== "completing") return;
    // The type is changed only after the set-up is marked as completed. If the second request
    // fails, the retry sends both again, beginning with the mark.
    void attemptAsync(async () => {
      await dispatchRequest(runner, markKeyloomSetupAsCompleted, { wizard_id });
      if (usesBiometrics)
        await dispatchRequest(runner, changeKeyloomDefaultPasskeysType, { type: "ECDSA-SK", wizard_id });
    }).then(({ ok }) => goTo(ok ? "finish" : "completing-failed"));
  }, [step]);

  // React applies both updates in one render, so the effect that "completing" sets off already
  // sees the answer. The answer also outlasts a failure, and a retry doesn't ask again.
  const answer = (isYes: boolean) => () => {
    setUsesBiometrics(isYes);
    goTo("completing");
  };
  const tryAgain = () => {
    sendRetryKeyloomCreationButtonPressed();
    goTo("completing");
  };
  switch (step) {
    case "ask-biometrics":
      return <KeyloomAskBiometricsScreen onUse={answer(true)} onDoNotUse={answer(false)} />;
    case "completing":
      return <KeyloomCreatingScreen />;
    case "completing-failed":
      return <KeyloomCreationFailedScreen onTryAgain={tryAgain} onLater={finishLater} />;
    case "finish":
      return <KeyloomReadyScreen isKeyloomSetupCompleted={isKeyloomSetupCompleted} onDone={onClose} />;
  }
}

export function useFinishLater(close: () => void): () => void {
  const { sendPostponeKeyloomSetupButtonPressed } = useKeyloomAnalytics();
  return () => {
    sendPostponeKeyloomSetupButtonPressed();
    close();
  };
}

/** A set-up dialog has no way out of its own once the identity is deleted elsewhere, or the user has logged out. */
export function useCloseWhenIdentityEnds(close: () => void): void {
  const hasIdentity = useSelector(keyloomUsernameSelector) !== "";
  // Only a change from a name to none closes the dialog. The first wizard may open with an empty
  // username: empty, then a name, leaves it open, and empty again closes it.
  const hadIdentity = useRef(hasIdentity);
  useEffect(() => {
    if (hadIdentity.current && !hasIdentity) close();
    hadIdentity.current = hasIdentity;
  }, [hasIdentity]);
}
