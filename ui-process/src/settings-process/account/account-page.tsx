import { useSelector } from "react-redux";
import { usernameSelector } from "#shared/state/user.ts";
import {
  SettingsSection,
  SettingsTabContent,
  SettingsText,
  SettingsTitle,
} from "../../base/settings/settings-layout.tsx";

export function AccountPage() {
  return (
    <SettingsTabContent>
      <SettingsSection>
        <SettingsTitle>Account</SettingsTitle>
        <SettingsText>{useSelector(usernameSelector) || "You are working without an account."}</SettingsText>
      </SettingsSection>
    </SettingsTabContent>
  );
}
