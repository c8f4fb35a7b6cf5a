/*
 * Shows one wizard's dialog by reading its state from the Redux store and picking the screen for
 * its current step. Answers travel the other way: a screen calls its callback, and the component
 * dispatches an action that carries the wizard and window ids with the answer as payload. No step
 * is kept locally, so an answer moves the dialog on only once the store holds a new step.
 */
import { useEffect } from "react";
import { useDispatch, useSelector } from "react-redux";
import { changingVaultWizard } from "#shared/actions/vaults.ts";
import { changeVaultWizardSelector } from "#shared/state/change-vault-wizards.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import type { DialogProps } from "../../base/dialogs/dialog.tsx";
import { getKitDialogProps, KitDialog } from "../../kit/index.ts";
import { useVaultByConfig } from "../vault-presenters.tsx";
import { DependencyScreen, PortForwardingScreen } from "./conflict-screens.tsx";
import { CredentialsScreen } from "./credentials-screen.tsx";
import { ProcessingScreen, SuccessScreen } from "./progress-screens.tsx";

interface ChangeVaultProps extends DialogProps {
  wizardID: string;
  operation?: "move" | "copy";
}

/** Asks the questions of one move or copy. The background process decides which step is shown. */
export function ChangeVault({ wizardID, operation = "move", ...dialogProps }: ChangeVaultProps) {
  const dispatch = useDispatch();
  const wizard = useSelector((state: RootState) => changeVaultWizardSelector(state, wizardID));
  const vault = useVaultByConfig(wizard?.targetState);
  // React needs the same hooks on every render, so this exit comes after them and the vault lookup
  // has to accept an undefined target.
  if (!wizard) return null;

  const { step, windowId, backReferences } = wizard;
  const run = { wizardID, windowId };
  // The action reports the wizard as closed, and the second call then ends this dialog as failed.
  // Escape, the screens' cancel and a missing vault all come through here.
  const onCancel = () => {
    dispatch(changingVaultWizard.closed(run));
    dialogProps.closeDialogWithError();
  };
  // Without its vault the dialog has nothing to show, and nobody could answer the waiting workflow.
  if (!vault) return <OnMount run={onCancel} />;

  // The keys are the step names, so a new step needs an entry here. All these elements are created
  // on each render, but only the chosen one is mounted.
  const screens = {
    select_credentials_mode: (
      <CredentialsScreen
        vault={vault}
        wizardID={wizardID}
        operation={operation}
        onCancel={onCancel}
        onSubmit={(payload) => dispatch(changingVaultWizard.select_credentials_mode({ ...run, payload }))}
      />
    ),
    resolve_conflicts: (
      <DependencyScreen
        backReferences={backReferences}
        onCancel={onCancel}
        onResolve={(payload) => dispatch(changingVaultWizard.resolve_conflicts({ ...run, payload }))}
      />
    ),
    resolve_port_forwarding_conflicts: (
      <PortForwardingScreen
        rules={backReferences.portForwarding}
        onCancel={onCancel}
        onResolve={(payload) =>
          dispatch(changingVaultWizard.resolve_port_forwarding_conflicts({ ...run, payload }))
        }
      />
    ),
    process: <ProcessingScreen />,
    success: <SuccessScreen vault={vault} operation={operation} />,
  };
  return (
    <KitDialog
      {...getKitDialogProps(dialogProps)}
      // Once the last answer is given, the transfer can no longer be cancelled.
      dismissOn={step === "process" ? [] : ["escapeKeyDown"]}
      onClose={onCancel}
      hideCloseButton
      ariaLabel="Change vault"
      screenKey={step}
    >
      {screens[step]}
    </KitDialog>
  );
}

/**
 * Cancelling dispatches, which must not happen while React renders, so it waits for an effect. The
 * empty list keeps it to the mount, although onCancel is a new function on each render.
 */
function OnMount({ run }: { run(): void }) {
  useEffect(run, []);
  return null;
}
