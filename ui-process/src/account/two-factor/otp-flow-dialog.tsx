/*
 * Hosts the two-factor flow in a single dialog: it runs the state machine, looks up the screen for
 * the current state and renders it with the machine's context and `send`. Several states can share
 * a screen, so a form stays visible while its request runs and is merely told that it is busy.
 * Closing comes from the machine through a callback, from the Done button or from the dialog
 * itself, though a forced setup shuts off the last way.
 */
import { useActor } from "@xstate/react";
import { type ComponentType, useRef, useState } from "react";
import type { DialogProps } from "../../base/dialogs/dialog.tsx";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { BackButton } from "../../kit/buttons/back-button.tsx";
import { Button } from "../../kit/buttons/button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { DialogFooter } from "../../kit/dialogs/dialog-panel.tsx";
import { getKitDialogProps, KitDialog } from "../../kit/dialogs/kit-dialog.tsx";
import { ChooseProvider } from "./choose-provider.tsx";
import { TotpScanCode } from "./totp-scan-code.tsx";
import { type TwoFactorContext, twoFactorMachine } from "./two-factor-machine.ts";
import * as screens from "./two-factor-screens.tsx";

interface Screen {
  View: ComponentType<screens.ScreenProps>;
  /** The machine's states that show it: first the one that waits for the user, then those that do not. */
  states: string[];
  /**
   * Has an effect in the "enable" flow alone; with another action the button is left out even
   * here.
   */
  hasBack?: boolean;
  /** It has a footer of its own, and fills the frame. */
  isFramed?: boolean;
}

/**
 * Every state the machine can rest in must be listed, because the lookup below takes a match for
 * granted and would throw without one. The first entry that contains the state wins, so a state
 * belongs in one entry.
 */
const screensByKey: Record<string, Screen> = {
  chooseProvider: { View: ChooseProvider, states: ["chooseProvider"] },
  passwordScreen: {
    View: screens.Password,
    states: ["passwordScreen", "checkPasswordRequest"],
    hasBack: true,
  },
  totpScanCode: { View: TotpScanCode, states: ["totpScanCode"], hasBack: true },
  otpToken: {
    View: screens.Code,
    states: ["otpToken", "otpSubmitRequest", "disabled2FaSuccess"],
    hasBack: true,
  },
  authyInfo: { View: screens.AuthyInfo, states: ["authyInfo"], hasBack: true },
  authyPhone: { View: screens.AuthyPhone, states: ["authyPhone", "checkAuthyPhoneRequest"], hasBack: true },
  mainLogoutScreen: {
    View: screens.ConfirmLogout,
    states: ["mainLogoutScreen", "logoutRequest", "logoutSuccess"],
    isFramed: true,
  },
  keepBiometricKeys: { View: screens.KeepKeys, states: ["keepBiometricKeys"], isFramed: true },
  success: { View: screens.Success, states: ["otpSubmitSuccess", "closeFlow"] },
};

const useStyles = defineStyles()({
  dialog: { width: "100%", height: "100%" },
  screen: { display: "flex", flex: 1, minHeight: "100%" },
  padded: { padding: "30px 60px" },
  back: { position: "absolute", top: 14, left: 14 },
});

interface OTPFlowDialogProps extends DialogProps<void> {
  action?: TwoFactorContext["flowAction"];
  entryPoint?: "settings" | "forced2FA";
}

export function OTPFlowDialog({ action = "enable", entryPoint = "settings", ...props }: OTPFlowDialogProps) {
  const { classes, cx } = useStyles();
  const runner = useWorkflows();
  // The machine is created once and keeps its callback for good, while `closeDialog` may be a new
  // function on each render. Going through the ref makes the machine call the latest one.
  const close = useRef(props.closeDialog);
  close.current = props.closeDialog;
  const [machine] = useState(() => twoFactorMachine(runner, () => close.current()));
  // The input is read when the actor starts, so a later change of `action` does not restart the
  // flow.
  const [{ value, context }, send] = useActor(machine, { input: { flowAction: action } });

  // The states are nested one level deep, so `value` is an object with one key, and { outer:
  // "passwordScreen" } gives "passwordScreen". A plain string would yield just its first letter
  // and match no screen.
  const state = Object.values(value)[0] as string;
  const [screenKey, screen] = Object.entries(screensByKey).find(([, { states }]) => states.includes(state))!;
  // In "checkPasswordRequest" the password screen is found, but its first state is
  // "passwordScreen", so it is busy and the back button is disabled.
  const isBusy = state !== screen.states[0];
  const isForced = entryPoint === "forced2FA";
  const done = (
    <Button color="accent" autoFocus onClick={() => props.closeDialog()}>
      Done
    </Button>
  );
  // The empty `dismissOn` must come after the spread props in order to override them. On the
  // success screen the footer's Done button takes the place of the close button.
  return (
    <KitDialog
      {...getKitDialogProps(props)}
      {...(isForced && { dismissOn: [] })}
      ariaLabel="Two-factor authentication"
      className={classes.dialog}
      layout={{ type: "centered", maxWidth: 720, maxHeight: 540 }}
      hideCloseButton={isForced || screenKey === "success"}
      screenKey={screenKey}
      footer={screenKey === "success" && <DialogFooter right={done} />}
    >
      <div className={cx(classes.screen, !screen.isFramed && classes.padded)}>
        <screen.View {...{ context, send, isBusy, isForced }} />
        {screen.hasBack && action === "enable" && (
          <BackButton
            aria-label="Back button"
            color="regular"
            disabled={isBusy}
            className={classes.back}
            onClick={() => send({ type: "BACK" })}
          >
            Back
          </BackButton>
        )}
      </div>
    </KitDialog>
  );
}
