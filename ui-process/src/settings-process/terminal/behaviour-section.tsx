/*
 * Shows the general terminal settings, most of them switches bound straight to the store.
 * `StateSwitch` takes a selector for the value and a function that turns the new value into an
 * action; where a setting has separate actions for on and off, `either` joins the two.
 * Autocomplete differs, because its state can also be a point in time. The Option key switch
 * appears on a Mac and the local connections switch in a sandboxed build.
 */
import { useEffect } from "react";
import { useDispatch, useSelector } from "react-redux";
import { getEnvironment } from "#shared/environment/environment.ts";
import { localhostSelector, refreshLocalhost, removeLocalhost } from "#shared/state/localhost.ts";
import * as settings from "#shared/state/terminal-settings.ts";
import { SettingsSection, SettingsSwitch, SettingsTitle } from "../../base/settings/settings-layout.tsx";
import { SelectField } from "../../kit/selectors/select-field.tsx";
import { useReport } from "../../sign-in/use-report.ts";
import { either, StateSwitch } from "./state-switch.tsx";

/**
 * Both are stored in the same field as the timestamp, so they can be dispatched in its place.
 */
const { ENABLED, DISABLED } = settings.AUTOCOMPLETE_ACTIVATION_STATE;

const autocompleteStates = [
  { name: "Enabled", value: ENABLED },
  { name: "Disabled", value: DISABLED },
];
/**
 * The name of a type is also the value that is stored.
 */
const emulationTypes = ["xterm-256color", "xterm", "vt100", "linux"].map((name) => ({ name, value: name }));

export function BehaviourSection() {
  const dispatch = useDispatch();
  const report = useReport();
  const { platform, isSandbox } = getEnvironment();
  // Holds either one of the two constants or the time until which autocomplete is paused. The list
  // below has two choices, so a pause is reduced to one of them at each render: a time one hour
  // ahead shows "Disabled", and a time one hour ago shows "Enabled".
  const disabledUntil = useSelector(settings.selectAutocompleteDisabledUntilTimestamp);
  return (
    <SettingsSection>
      <SettingsTitle>Terminal settings</SettingsTitle>
      <SelectField
        title="Autocomplete"
        items={autocompleteStates}
        value={disabledUntil === DISABLED || disabledUntil > Date.now() ? DISABLED : ENABLED}
        onChange={(state) => {
          // Writes a constant over whatever was stored, so choosing "Enabled" also ends a pause
          // that is still running.
          dispatch(settings.setAutocompleteDisabledUntilTimestamp(state));
          // Reports a word rather than the stored constant.
          report("autocompleteSettingChanged", {
            autocompleteState: state === ENABLED ? "enabled" : "disabled",
          });
        }}
      />
      <StateSwitch
        label="Autoreconnect"
        selector={settings.autoreconnectSelector}
        toAction={either(settings.enableAutoreconnect, settings.disableAutoreconnect)}
      />
      <StateSwitch
        label="Import shell history"
        selector={settings.selectShellHistoryImportEnabled}
        toAction={settings.setShellHistoryImportEnabled}
      />
      <StateSwitch
        label="Select text to copy & Right click to paste"
        selector={settings.rightClickToPasteSelector}
        toAction={either(settings.enableRightClickToPaste, settings.disableRightClickToPaste)}
      />
      <StateSwitch
        label="Bell sound"
        selector={settings.bellSoundSelector}
        toAction={either(settings.enableBellSound, settings.disableBellSound)}
      />
      {platform === "mac" && (
        <StateSwitch
          label="Use Option as Meta key"
          selector={settings.optionIsMetaSelector}
          toAction={either(settings.enableOptionIsMeta, settings.disableOptionIsMeta)}
        />
      )}
      {isSandbox && <LocalhostSwitch />}
      <StateSwitch
        label="Use bright colours for bold text"
        selector={settings.brightenBoldTextSelector}
        toAction={either(settings.enableBrightenBoldText, settings.disableBrightenBoldText)}
      />
      <SelectField
        title="Terminal emulation type"
        items={emulationTypes}
        value={useSelector(settings.terminalEmulationTypeSelector)}
        onChange={(type) => dispatch(settings.changeTerminalEmulationType(type))}
      />
    </SettingsSection>
  );
}

/** It can only be turned off: the login is asked for when a local terminal is opened. */
function LocalhostSwitch() {
  // The switch is drawn when the store has a localhost entry and is always checked. Turning it off
  // requests the entry's removal, and once the entry is gone the switch disappears.
  const dispatch = useDispatch();
  // Asks for the current entry once, on mount. `void` drops the result of `dispatch`, since an
  // effect may return nothing but a cleanup function.
  useEffect(() => void dispatch(refreshLocalhost.request()), []);
  if (!useSelector(localhostSelector)) return null;
  return (
    <SettingsSwitch
      checked
      label="Allow local SSH/SFTP connections"
      description="Affects this device only, saved credentials will not be synced"
      onChange={() => dispatch(removeLocalhost.request())}
    />
  );
}
