/*
 * Turns each dialog into a call that resolves to a boolean, so a component can await the user's
 * decision without handling a rejection.
 */
import { type DialogRequest, showDialog } from "#shared/actions/dialogs.ts";
import { attemptAsync } from "#shared/result.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { windowId } from "../../base/window/window-identity.ts";

/**
 * Keeps a stray click or Escape from ending a set-up halfway. The deletion dialog goes without
 * these options.
 */
const staysOpen = { closeOnBackdropClick: false, closeOnEscape: false };

/** Opens the tab's dialogs in this window. Each resolves to whether it was not cancelled. */
export function useKeyloomDialogs() {
  const runner = useWorkflows();
  // `target` is filled in here, which is why the request type omits it.
  const show = async (request: Omit<DialogRequest, "target">) =>
    (await attemptAsync(() => showDialog(runner, { ...request, target: windowId() }))).ok;
  return {
    setUp: () => show({ dialog: "KeyloomSetupDialog", options: staysOpen }),
    completeSetup: (shouldAskAboutBiometrics: boolean) =>
      show({ dialog: "KeyloomCompleteSetupDialog", props: { shouldAskAboutBiometrics }, options: staysOpen }),
    addSecurityKey: () => show({ dialog: "KeyloomAddFIDO2DeviceDialog", options: staysOpen }),
    deleteKeyloom: () => show({ dialog: "KeyloomDeleteDialog" }),
  };
}
