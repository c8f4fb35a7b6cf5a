/*
 * Turns the state of a security key enrolment into the screen to show. One component picks the
 * screen from the token, the state machine and the publication; the screens send events back to
 * the machine, whose next state picks the next screen. Device, label and PIN live in the context
 * of the machine, so they outlast a change of screen, while the encryption password stays within
 * its own screen.
 */
import { useState } from "react";
import type { Fido2Device } from "#shared/fido/devices.ts";
import { EntityListItem } from "../../forms/index.ts";
import { u2fDevicePresenter } from "../../keychain/fido/device-presenter.ts";
import { EntityRow } from "../../keychain/parts/entity-row.tsx";
import { Button, defineStyles } from "../../kit/index.ts";
import { CancelButton, DialogField, KeyloomDialog, waitingButtonProps } from "../parts/keyloom-dialog.tsx";
import { FailureEmblem, PadlockEmblem, SecurityKeyEmblem } from "../parts/keyloom-icons.tsx";
import { PulsingSecurityKey } from "./pulsing-security-key.tsx";
import type { Enrolment } from "./use-fido2-enrolment.ts";

const MAX_LABEL_LENGTH = 200;

interface ScreenProps {
  enrolment: Enrolment;
  onCancel: () => void;
}

/**
 * Cancelling means different things by step: the caller decides separately for the password, for a
 * failure and for the remaining steps.
 */
interface ProcessingFIDO2PasskeyProps extends ScreenProps {
  onCancelPassword: () => void;
  onCancelFailure: () => void;
}

const useStyles = defineStyles()({
  devices: {
    display: "flex",
    flexDirection: "column",
    gap: 10,
    width: 370,
    maxWidth: "100%",
    overflowY: "auto",
  },
  device: { flexShrink: 0, padding: 5, background: "var(--surface-hover-basic)", "& > *": { flex: 1 } },
});

/** The screen of the step that an enrolment is at. */
export function ProcessingFIDO2Passkey({
  onCancelPassword,
  onCancelFailure,
  ...props
}: ProcessingFIDO2PasskeyProps) {
  const { state, token, publication } = props.enrolment;
  // The order of these checks matters. A token that needs refreshing comes before whatever step
  // the machine is at, so the password is asked for first and the step reappears afterwards.
  if (token.shouldRefresh) return <EncryptionPasswordScreen {...props} onCancel={onCancelPassword} />;
  if (state.matches("selectFido2Device")) return <SelectFIDO2DeviceScreen {...props} />;
  if (state.matches("enterPin")) return <FIDO2PinScreen {...props} />;
  if (state.matches("keygenOptions")) return <FIDO2LabelScreen {...props} />;
  // Covers a failure of the machine as well as one in publishing. It has to precede the progress
  // screens, since "failed" is also a set `publication` and would otherwise end up as "Uploading
  // passkey...".
  if (state.matches("failure") || publication === "failed")
    return <FIDO2FailureScreen {...props} onCancel={onCancelFailure} />;
  if (state.matches("confirmUserPresence")) return <FIDO2ProgressScreen title="Confirming presence..." />;
  // No publication yet means that the key is still being made; after that, "certifying" gives the
  // certificate title and the other values give the upload title.
  if (!publication) return <FIDO2ProgressScreen title="Generating passkey..." />;
  return (
    <FIDO2ProgressScreen
      title={publication === "certifying" ? "Generating certificate..." : "Uploading passkey..."}
    />
  );
}

/**
 * While the token is refreshed, the field is disabled and the button shows progress. Afterwards
 * the field takes the focus again, so a refused password can be corrected right away: the typed
 * text is kept and `token.error` appears with it.
 */
function EncryptionPasswordScreen({ enrolment: { token }, onCancel }: ScreenProps) {
  const [password, setPassword] = useState("");
  return (
    <KeyloomDialog
      icon={<PadlockEmblem />}
      title="Enter your encryption password"
      text="This is needed to protect your Keyloom from unauthorized access."
      start={<CancelButton onClick={onCancel} />}
      end={
        <Button type="submit" color="accent" disabled={!password} progress={token.refreshing}>
          Continue
        </Button>
      }
      onSubmit={() => token.refresh(password)}
    >
      <DialogField
        type="password"
        placeholder="Encryption password"
        value={password}
        disabled={token.refreshing}
        error={token.error}
        onChange={setPassword}
      />
    </KeyloomDialog>
  );
}

function SelectFIDO2DeviceScreen({ enrolment: { state, send }, onCancel }: ScreenProps) {
  const { classes } = useStyles();
  const { u2fDevices } = state.context;
  const cancel = <CancelButton onClick={onCancel} />;
  // The devices come from the machine's context, so this waiting screen gives way to the list as
  // soon as a key is reported there.
  if (u2fDevices.length === 0) {
    return (
      <KeyloomDialog
        title="Connect your security key"
        start={cancel}
        end={<Button {...waitingButtonProps}>Waiting for a device</Button>}
      >
        <PulsingSecurityKey />
      </KeyloomDialog>
    );
  }
  // The device has to be selected before the machine advances, because the later steps work with
  // the selected one. A click and the Enter or Space key both end up here, so choosing needs no
  // separate button to confirm.
  const choose = (u2fDevice: Fido2Device) => {
    send({ type: "SELECT_FIDO2_DEVICE", data: { u2fDevice } });
    send({ type: "ADVANCE" });
  };
  return (
    <KeyloomDialog
      icon={<SecurityKeyEmblem />}
      title="Select your FIDO2 device"
      text="Multiple devices were detected. Choose the one you want to add to Keyloom."
      start={cancel}
    >
      <div role="listbox" aria-label="Devices" className={classes.devices}>
        {u2fDevices.map((device) => (
          <EntityListItem
            key={device.path}
            className={classes.device}
            onFocus={() => {}}
            onSelect={() => choose(device)}
            onKeyDown={({ key }) => (key === "Enter" || key === " ") && choose(device)}
          >
            <EntityRow entity={device} presenter={u2fDevicePresenter} />
          </EntityListItem>
        ))}
      </div>
    </KeyloomDialog>
  );
}

/** What the screens for the label and the PIN have in common. */
function stepPropsOf({ enrolment: { state, send }, onCancel }: ScreenProps, canAdvance: boolean) {
  // "Back" appears with two or more devices, where there is a choice to return to; with a single
  // one it is left out.
  return {
    icon: <SecurityKeyEmblem />,
    start: <CancelButton onClick={onCancel} />,
    end: (
      <>
        {state.context.u2fDevices.length > 1 && <Button onClick={() => send({ type: "BACK" })}>Back</Button>}
        <Button type="submit" color="accent" disabled={!canAdvance}>
          Continue
        </Button>
      </>
    ),
    // Enter in the field and the "Continue" button share this path, and the form holds Enter back
    // while that button is disabled.
    onSubmit: () => send({ type: "ADVANCE" }),
  };
}

/**
 * The label is written to the machine at each keystroke, and an empty one blocks "Continue". A
 * label of blanks alone counts as filled, as nothing is trimmed here.
 */
function FIDO2LabelScreen(props: ScreenProps) {
  const { state, send } = props.enrolment;
  const { label } = state.context;
  return (
    <KeyloomDialog
      {...stepPropsOf(props, label !== "")}
      title="Set a label for this device"
      text="This will help you to recognize the key when connecting with Keyloom."
    >
      <DialogField
        placeholder="Label"
        value={label}
        maxLength={MAX_LABEL_LENGTH}
        onChange={(data) => send({ type: "SET_LABEL", data })}
      />
    </KeyloomDialog>
  );
}

/**
 * Leaves it to the machine whether the PIN will do: `can` asks if "ADVANCE" would be accepted now,
 * so the rule isn't repeated here.
 */
function FIDO2PinScreen(props: ScreenProps) {
  const { state, send } = props.enrolment;
  const { error, keygenOptions, u2fDevice } = state.context;
  // With an error "Wrong PIN" and 7 attempts the field shows both, on two lines. With an empty
  // error and 0 attempts, `trim` removes the leading line break and "0 attempts left" remains. A
  // device that is missing or reports no number counts as 0.
  const attempts = u2fDevice?.pinAttempts ?? 0;
  return (
    <KeyloomDialog
      {...stepPropsOf(props, state.can({ type: "ADVANCE" }))}
      title="Enter PIN code"
      text="Enter the PIN for your FIDO2 device to confirm this action."
    >
      <DialogField
        type="password"
        placeholder="PIN"
        value={keygenOptions.pin}
        error={error || attempts === 0 ? `${error}\n${attempts} attempts left`.trim() : undefined}
        onChange={(pin) => send({ type: "SAVE_PIN", data: { pin } })}
      />
    </KeyloomDialog>
  );
}

/**
 * Shows the error held by the machine. Its one button runs the caller's `onCancelFailure`, which
 * may start the enrolment over instead of closing the dialog.
 */
function FIDO2FailureScreen({ enrolment, onCancel }: ScreenProps) {
  return (
    <KeyloomDialog
      icon={<FailureEmblem />}
      title="Something went wrong"
      text={enrolment.state.context.error}
      start={<CancelButton onClick={onCancel} />}
    />
  );
}

/**
 * Has no buttons, so these steps can't be cancelled from the screen; it is replaced when the
 * enrolment moves on.
 */
function FIDO2ProgressScreen({ title }: { title: string }) {
  return (
    <KeyloomDialog title={title}>
      <PulsingSecurityKey />
    </KeyloomDialog>
  );
}
