/*
 * Shows the closing steps of the set-up by themselves, and gives one close function both to those
 * steps and to the hook that watches for the identity's end.
 */
import type { DialogProps } from "../../base/dialogs/dialog.tsx";
import { SetupCompletion, useCloseWhenIdentityEnds } from "./setup-completion.tsx";

interface KeyloomCompleteSetupDialogProps extends DialogProps<void> {
  shouldAskAboutBiometrics?: boolean;
}

/** Finishes a set-up that was put off. */
export function KeyloomCompleteSetupDialog({
  shouldAskAboutBiometrics = false,
  closeDialog,
}: KeyloomCompleteSetupDialogProps) {
  const close = () => closeDialog();
  useCloseWhenIdentityEnds(close);
  return <SetupCompletion asksAboutBiometrics={shouldAskAboutBiometrics} onClose={close} />;
}
