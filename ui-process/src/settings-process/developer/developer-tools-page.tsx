/*
 * Shows developers a switch for each feature toggle, a select for each experiment toggle and, once
 * the outside services are known, the backend section. Toggle values are not kept in React state:
 * each render reads them with value(). A change therefore goes to the toggle first, and a forced
 * render then reads it back into the control.
 */
import { experimentToggles, featureToggles } from "#shared/feature-toggles.ts";
import {
  SettingsSection,
  SettingsSwitch,
  SettingsTabContent,
  SettingsTitle,
} from "../../base/settings/settings-layout.tsx";
import { useForceUpdate } from "../../kit/hooks/small-hooks.ts";
import { SelectField } from "../../kit/selectors/select-field.tsx";
import { useOutsideServices } from "../../sign-in/use-outside-services.ts";
import { BackendSection } from "./backend-section.tsx";

export function DeveloperToolsPage() {
  const refresh = useForceUpdate();
  const services = useOutsideServices();
  return (
    <SettingsTabContent>
      <SettingsSection>
        <SettingsTitle>Feature Toggles</SettingsTitle>
        {featureToggles.map((toggle) => (
          <SettingsSwitch
            key={toggle.label}
            label={toggle.label}
            checked={toggle.value()}
            onChange={(isOn) => {
              toggle.update(isOn);
              // Must come after the update, since the render it causes reads toggle.value() again;
              // without it the switch would go on showing the old position.
              refresh();
            }}
          />
        ))}
      </SettingsSection>
      <SettingsSection>
        <SettingsTitle>Experiment Toggles</SettingsTitle>
        {experimentToggles.map((toggle) => (
          <SelectField
            key={toggle.name}
            id={`experiment-select-${toggle.name}`}
            title={<span id={`experiment-label-${toggle.name}`}>{toggle.name}</span>}
            items={toggle.availableValues.map((value) => ({ name: value, value }))}
            value={toggle.value()}
            onChange={(value) => {
              toggle.update(value);
              refresh();
            }}
          />
        ))}
      </SettingsSection>
      {services && <BackendSection {...services} />}
    </SettingsTabContent>
  );
}
