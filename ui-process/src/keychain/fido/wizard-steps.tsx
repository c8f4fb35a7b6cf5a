/*
 * Draws the wizard's current step and its footer buttons from the machine's state. The views keep
 * no state of their own: they read the machine's context and answer input with events, after which
 * the machine decides what is shown next. The label is the exception, as it is edited through the
 * form and reaches the machine from there. Which buttons appear depends on the `meta` flags of the
 * active states, and whether they can be pressed depends on the machine's guards.
 */
import type { ReactNode } from "react";
import type { Fido2Device } from "#shared/fido/devices.ts";
import { FIDO2UserPresence } from "../../connection-flow/pages/fido2-user-presence.tsx";
import { EntityListItem } from "../../forms/index.ts";
import {
  Button,
  CircularProgress,
  defineStyles,
  EmptyScreenCard,
  EmptyScreenIcon,
  FormCard,
  FormInputField,
  pluralize,
  Switcher,
  Typography,
} from "../../kit/index.ts";
import { PassphraseSection } from "../generation/passphrase-section.tsx";
import { SecurityKeyIcon } from "../keychain-icons.tsx";
import { EntityRow } from "../parts/entity-row.tsx";
import { FieldsCard } from "../parts/fields-card.tsx";
import { LabelField } from "../parts/label-field.tsx";
import { FailureHint, FormCardKeyProgress } from "../parts/status-cards.tsx";
import { SubmitOnEnter } from "../parts/submit-on-enter.tsx";
import { supportsPin, u2fDevicePresenter } from "./device-presenter.ts";
import type { Fido2Wizard } from "./use-fido2-wizard.ts";

const useStyles = defineStyles()({
  empty: { padding: "30px 15px" },
  devices: { display: "flex", flexDirection: "column", gap: 5 },
  device: { padding: 5, background: "var(--surface-hover-basic)", "& > *": { flex: 1 } },
});

interface StepProps {
  wizard: Fido2Wizard;
}

/** The cards of the step that the wizard is at. */
export function WizardStep({ wizard }: StepProps) {
  // Matching a parent name covers its nested states, so the touch prompt stays up while the tries
  // are being counted. Enter sends "ADVANCE" from any step; where the machine has no use for it,
  // nothing happens.
  const { state, send } = wizard;
  return (
    <SubmitOnEnter onSubmit={() => send({ type: "ADVANCE" })}>
      {state.matches("selectFido2Device") && <DeviceStep wizard={wizard} />}
      {state.matches("keygenOptions") && <OptionsStep wizard={wizard} />}
      {state.matches("enterPin") && <PinStep wizard={wizard} />}
      {state.matches("confirmUserPresence") && (
        <FormCard>
          <FIDO2UserPresence intro="Please confirm user presence by touching the device:" isTouchRequired />
        </FormCard>
      )}
      {state.matches("generateKey") && <FormCardKeyProgress message="Generating the key..." />}
      {state.matches("failure") && <FailureHint message={state.context.error} />}
    </SubmitOnEnter>
  );
}

/** The buttons of the wizard's footer; nothing for a step that has none. */
export function getWizardButtons({ state, send }: Fido2Wizard): ReactNode {
  // `can` evaluates the guards of the current state, so "Continue" on the PIN step stays disabled
  // while the PIN is empty. The event type doubles as the React key, which works because no type
  // occurs twice in one row of buttons.
  const button = (name: string, type: "ADVANCE" | "BACK" | "CANCEL" | "RETRY") => (
    <Button
      key={type}
      color={type === "ADVANCE" || type === "RETRY" ? "accent" : "regular"}
      disabled={!state.can({ type })}
      onClick={() => send({ type })}
    >
      {name}
    </Button>
  );
  if (state.matches("failure")) return [button("Cancel", "CANCEL"), button("Retry", "RETRY")];
  // The result is keyed by state and includes active parents, so a flag set on
  // `confirmUserPresence` is found while its child `asking` runs.
  const flags = Object.values(state.getMeta());
  // Device selection needs no footer, since choosing a row moves the wizard on. The touch and
  // writing steps offer no button either, as they go on by themselves.
  if (state.matches("selectFido2Device") || flags.some((meta) => meta?.continueIsNotPossible)) return null;
  return [
    flags.some((meta) => meta?.backIsPossible) && button("Back", "BACK"),
    button(state.matches("keygenOptions") ? "Generate" : "Continue", "ADVANCE"),
  ];
}

function DeviceStep({ wizard: { state, send } }: StepProps) {
  const { classes } = useStyles();
  const { u2fDevices, u2fDevice: chosen, isChoiceConfirmed } = state.context;
  // Also the case before the first listing has finished, and after a retry has emptied the list.
  if (u2fDevices.length === 0) {
    const icon = (
      <EmptyScreenIcon>
        <SecurityKeyIcon />
      </EmptyScreenIcon>
    );
    return (
      <FormCard className={classes.empty}>
        <EmptyScreenCard
          isCompactView
          icon={icon}
          title="Insert FIDO2 device"
          text="Connect your FIDO2 device to show here."
        />
      </FormCard>
    );
  }
  // Marks a row without confirming it. The machine lists the devices again at once and drops an
  // earlier confirmation, so moving the focus to another row stops the reading of the first one's
  // details.
  const select = (u2fDevice: Fido2Device) => send({ type: "SELECT_FIDO2_DEVICE", data: { u2fDevice } });
  // The order matters: "ADVANCE" is refused unless a device is set, and "SELECT_FIDO2_DEVICE" sets
  // it. The machine handles the first event before the second, so no render is needed in between.
  // The spinner then shows until the details are read or another row is selected.
  const choose = (device: Fido2Device) => {
    select(device);
    send({ type: "ADVANCE" });
  };
  return (
    <FormCard>
      <Typography color="primary">Please select the hardware key:</Typography>
      <div role="listbox" aria-label="Devices" className={classes.devices}>
        {u2fDevices.map((device) => (
          <EntityListItem
            key={device.path}
            className={classes.device}
            selected={device.path === chosen?.path}
            onFocus={() => select(device)}
            onSelect={() => choose(device)}
            onKeyDown={({ key }) => (key === "Enter" || key === " ") && choose(device)}
          >
            <EntityRow
              entity={device}
              presenter={u2fDevicePresenter}
              endAdornment={
                isChoiceConfirmed && device.path === chosen?.path && <CircularProgress size={16} />
              }
            />
          </EntityListItem>
        ))}
      </div>
    </FormCard>
  );
}

function OptionsStep({ wizard: { form, state, send } }: StepProps) {
  // The device is set by the time this step is shown, which the assertion below relies on. If it
  // does not support a PIN, the switch is disabled, and the machine has already turned `isPIN`
  // off.
  const { u2fDevice, keygenOptions, encryptionOptions } = state.context;
  return (
    <>
      <FormCard>
        <LabelField {...form.field("label")} icon="hardware_key" autoFocus />
        <Switcher
          fullWidth
          label="Require User Presence"
          checked={keygenOptions.isUserPresence}
          onChange={(isUserPresence) => send({ type: "SET_OPTIONS", data: { isUserPresence } })}
        />
        <Switcher
          fullWidth
          label="Require Pin Code"
          checked={keygenOptions.isPIN}
          disabled={!supportsPin(u2fDevice!)}
          onChange={(isPIN) => send({ type: "SET_OPTIONS", data: { isPIN } })}
        />
      </FormCard>
      <PassphraseSection
        showRounds
        options={encryptionOptions}
        onChange={(data) => send({ type: "SET_ENCODING_OPTIONS", data })}
      />
    </>
  );
}

function PinStep({ wizard: { state, send } }: StepProps) {
  const { u2fDevice, keygenOptions, error } = state.context;
  // An unknown count is treated as 0, which disables the field, in line with the guard that then
  // refuses "ADVANCE".
  const tries = u2fDevice?.pinAttempts ?? 0;
  // Shown below the error after a wrong PIN, or alone when no tries are left. On a first visit
  // with tries remaining, the field shows no message.
  const triesLeft = `${tries} ${pluralize("attempt", tries)} left`;
  return (
    <FieldsCard>
      <Typography color="primary">Please enter the PIN code to unlock the device</Typography>
      <FormInputField
        label="Pin"
        type="password"
        autoFocus
        value={keygenOptions.pin}
        disabled={tries === 0}
        error={error ? { message: `${error}\n${triesLeft}` } : tries === 0 && { message: triesLeft }}
        onChange={({ target }) => send({ type: "SAVE_PIN", data: { pin: target.value } })}
      />
    </FieldsCard>
  );
}
