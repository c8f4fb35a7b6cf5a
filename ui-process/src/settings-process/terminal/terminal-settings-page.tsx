import { useDispatch, useSelector } from "react-redux";
import { getFontAnalyticsName } from "#shared/analytics/names.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import {
  changeColorScheme,
  changeFontFamily,
  changePQCKexEnabled,
  fontFamilySelector,
  globalColorSchemeName,
  pqcKexEnabledSelector,
} from "#shared/state/terminal-settings.ts";
import { SettingsRow, SettingsSection, SettingsTabContent } from "../../base/settings/settings-layout.tsx";
import { useReport } from "../../sign-in/use-report.ts";
import { FontAutocomplete } from "../../terminal/fonts/font-autocomplete.tsx";
import { TextSizeStepper } from "../../terminal/fonts/text-size-stepper.tsx";
import { ThemeTable } from "../../terminal/themes/theme-table.tsx";
import { BehaviourSection } from "./behaviour-section.tsx";
import { DetectOsSection } from "./detect-os-section.tsx";
import { KeywordsSection } from "./keywords-section.tsx";
import { LocalShellSection } from "./local-shell-section.tsx";
import { KeepaliveSection, ScrollbackSection } from "./number-sections.tsx";
import { StateSwitch } from "./state-switch.tsx";

export function TerminalSettingsPage() {
  return (
    <SettingsTabContent>
      <BehaviourSection />
      <FontSection />
      <ThemeSection />
      <KeywordsSection />
      <DetectOsSection />
      {!getEnvironment().isSandbox && <LocalShellSection />}
      <KeepaliveSection />
      <ScrollbackSection />
      <SettingsSection>
        <StateSwitch
          isTitle
          label="Post-Quantum Key Exchange"
          description="Turn off if you're experiencing issues with legacy devices"
          selector={pqcKexEnabledSelector}
          toAction={changePQCKexEnabled}
        />
      </SettingsSection>
    </SettingsTabContent>
  );
}

function FontSection() {
  const dispatch = useDispatch();
  const report = useReport();
  const font = useSelector(fontFamilySelector);
  const choose = (family: string) => {
    const [oldFont, newFont] = [font, family].map(getFontAnalyticsName);
    report("terminalFontChanged", { oldFont, newFont, source: "Settings" });
    dispatch(changeFontFamily(family));
  };
  return (
    <SettingsSection>
      <FontAutocomplete font={font} onChange={choose} fullWidth opensAbove />
      <SettingsRow label="Text Size">
        <TextSizeStepper />
      </SettingsRow>
    </SettingsSection>
  );
}

function ThemeSection() {
  const dispatch = useDispatch();
  const report = useReport();
  const source = "App Preferences";
  const choose = (theme: string) => {
    dispatch(changeColorScheme(theme));
    report("terminalThemeChanged", { theme, source, isWorkspace: false });
  };
  return (
    <SettingsSection>
      <ThemeTable
        title="Terminal theme"
        source={source}
        selectedScheme={useSelector(globalColorSchemeName)}
        onChangeScheme={choose}
      />
    </SettingsSection>
  );
}
