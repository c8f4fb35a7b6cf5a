/*
 * Guides this device from an optional new CA key, through its passkeys, to the shared closing
 * steps. The effect does the work that belongs to the current `step`, and the switch below picks
 * the screen for it. The CA step moves on by itself when its requests succeed, whereas the
 * passkeys step waits for the user to continue.
 */
import { useEffect, useState } from "react";
import { useSelector } from "react-redux";
import { encryptKeyloomCAKey, generateKeyloomCAKey, updateKeyloomCAKey } from "#shared/actions/keyloom.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { attemptAsync } from "#shared/result.ts";
import { combinedKeyloomDataSelector } from "#shared/state/keyloom-devices.ts";
import type { DialogProps } from "../../base/dialogs/dialog.tsx";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { useRegenerateDevicePasskeys } from "../devices/use-device-actions.ts";
import { useKeyloomAnalytics } from "../use-keyloom-analytics.ts";
import { SetupCompletion, useCloseWhenIdentityEnds, useFinishLater } from "./setup-completion.tsx";
import { KeyloomCreatingScreen, KeyloomCreationFailedScreen, SettingUpKeyloom } from "./setup-screens.tsx";

type Step = "generate-ca" | "generate-ca-failed" | "generate-passkeys" | "completing";

interface KeyloomSetupDeviceDialogProps extends DialogProps<void> {
  /**
   * Affects only whether the closing steps ask about biometrics.
   */
  isCurrentDeviceLast: boolean;
  /**
   * Read once, for the first step. A later change of the property doesn't move the dialog.
   */
  needToGenerateCA: boolean;
}

/** Gives this device its passkeys in an identity that exists. */
export function KeyloomSetupDeviceDialog({
  isCurrentDeviceLast,
  needToGenerateCA,
  closeDialog,
}: KeyloomSetupDeviceDialogProps) {
  const runner = useWorkflows();
  const { isSetupCompleted, skPasskeysEnabled } = useSelector(combinedKeyloomDataSelector);
  const { wizard_id } = useKeyloomAnalytics();
  const regenerate = useRegenerateDevicePasskeys();
  const [step, goTo] = useState<Step>(needToGenerateCA ? "generate-ca" : "generate-passkeys");
  const close = () => closeDialog();
  const finishLater = useFinishLater(close);
  useCloseWhenIdentityEnds(close);

  useEffect(() => {
    // Nothing waits for the result here. The screen follows the progress through the store and
    // enables its button from there.
    if (step === "generate-passkeys") regenerate();
    if (step !== "generate-ca") return;
    // Each request needs the result of the one before, and the update receives what the encryption
    // returned, not the generated key. An error in any of the three leads to the failure screen,
    // and trying again generates another key.
    void attemptAsync(async () => {
      const key = await dispatchRequest(runner, generateKeyloomCAKey, undefined);
      const ca_key = await dispatchRequest(runner, encryptKeyloomCAKey, key);
      await dispatchRequest(runner, updateKeyloomCAKey, { ca_key, wizard_id });
    }).then(({ ok }) => goTo(ok ? "generate-passkeys" : "generate-ca-failed"));
  }, [step]);

  switch (step) {
    case "generate-ca":
      return <KeyloomCreatingScreen />;
    case "generate-ca-failed":
      return <KeyloomCreationFailedScreen onTryAgain={() => goTo("generate-ca")} onLater={close} />;
    case "generate-passkeys":
      return <SettingUpKeyloom onLater={finishLater} onContinue={() => goTo("completing")} />;
    case "completing":
      return (
        <SetupCompletion
          asksAboutBiometrics={!isSetupCompleted && skPasskeysEnabled && isCurrentDeviceLast}
          isKeyloomSetupCompleted={isSetupCompleted}
          onClose={close}
        />
      );
  }
}
