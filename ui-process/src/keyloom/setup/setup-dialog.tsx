/*
 * Leads from the username form, through the list of devices, to the closing steps, and `step` only
 * moves forward. `PasskeysStep` switches between the list and the enrolment of a security key. It
 * holds the enrolment itself, so the state of the enrolment outlasts a return to the list and ends
 * with that step.
 */
import { useState } from "react";
import { useSelector } from "react-redux";
import { combinedKeyloomDataSelector } from "#shared/state/keyloom-devices.ts";
import type { DialogProps } from "../../base/dialogs/dialog.tsx";
import { useRegenerateDevicePasskeys } from "../devices/use-device-actions.ts";
import { ProcessingFIDO2Passkey } from "../security-keys/enrolment-screens.tsx";
import { useKeyloomFIDO2Enrolment } from "../security-keys/use-fido2-enrolment.ts";
import { useKeyloomAnalytics } from "../use-keyloom-analytics.ts";
import { SetupCompletion, useCloseWhenIdentityEnds, useFinishLater } from "./setup-completion.tsx";
import { SettingUpKeyloom } from "./setup-screens.tsx";
import { KeyloomUsernameStep } from "./username-step.tsx";

/** The first wizard, from a name to a finished identity. */
export function KeyloomSetupDialog({ closeDialog }: DialogProps<void>) {
  const { isSetupCompleted, skPasskeysEnabled, isDefaultPasskeysTypeBiometric } =
    useSelector(combinedKeyloomDataSelector);
  const regenerate = useRegenerateDevicePasskeys();
  const [step, goTo] = useState<"creating" | "setting-up" | "completing">("creating");
  const close = () => closeDialog();
  useCloseWhenIdentityEnds(close);

  switch (step) {
    case "creating":
      return (
        <KeyloomUsernameStep
          onCancel={close}
          onCreated={() => {
            // Started from the event rather than from an effect, so it runs once for each
            // creation, before the list that shows its progress appears.
            regenerate();
            goTo("setting-up");
          }}
        />
      );
    case "setting-up":
      return <PasskeysStep onClose={close} onContinue={() => goTo("completing")} />;
    case "completing":
      // The question is left out when the set-up is already completed, when such passkeys are not
      // enabled, or when the default type is biometric already.
      return (
        <SetupCompletion
          asksAboutBiometrics={!isSetupCompleted && skPasskeysEnabled && !isDefaultPasskeysTypeBiometric}
          onClose={close}
        />
      );
  }
}

/** The list of devices, and the enrolment of security keys. A cancelled enrolment goes on where it stood. */
function PasskeysStep({ onClose, onContinue }: { onClose: () => void; onContinue: () => void }) {
  const { sendAddFIDO2DeviceButtonPressed } = useKeyloomAnalytics();
  const finishLater = useFinishLater(onClose);
  const [isAddingKey, setAddingKey] = useState(false);
  // `endEnrolment` is hoisted, so it can be passed before `enrolment` has a value. It reads
  // `enrolment` only when it is called, after this line.
  const enrolment = useKeyloomFIDO2Enrolment(endEnrolment);
  const backToList = () => setAddingKey(false);

  // The reset makes the next click on the add button begin afresh. `backToList` alone only hides
  // the screens, and the machine stays where it was.
  function endEnrolment(): void {
    enrolment.restart();
    backToList();
  }

  if (isAddingKey) {
    return (
      <ProcessingFIDO2Passkey
        enrolment={enrolment}
        onCancel={backToList}
        onCancelPassword={backToList}
        onCancelFailure={endEnrolment}
      />
    );
  }
  const addKey = () => {
    sendAddFIDO2DeviceButtonPressed("Setup Flow");
    setAddingKey(true);
  };
  return <SettingUpKeyloom onLater={finishLater} onContinue={onContinue} onAddFIDO2Device={addKey} />;
}
