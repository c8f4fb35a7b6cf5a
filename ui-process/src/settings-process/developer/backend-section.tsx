import { useState } from "react";
import { useSelector } from "react-redux";
import type { OutsideServices } from "#shared/bridge-modules.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { LOCAL_CLOUD_SERVICE } from "#shared/endpoints.ts";
import { isUserAuthorizedSelector } from "#shared/state/user.ts";
import {
  SettingsControls,
  SettingsSection,
  SettingsSwitch,
  SettingsText,
  SettingsTitle,
} from "../../base/settings/settings-layout.tsx";
import { Button } from "../../kit/buttons/button.tsx";
import { TextField } from "../../kit/forms/small-fields.tsx";

/** The empty text stands for the program's own service. */
const isServiceAddress = (text: string) => text === "" || /^https?:$/.test(URL.parse(text)?.protocol ?? "");

/** Points the program at another cloud service. */
export function BackendSection({ namedCloudService: production, developmentService }: OutsideServices) {
  const isSignedIn = useSelector(isUserAuthorizedSelector);
  const [stored, setStored] = useState(LocalStorage.getDeprecatedCustomBackendApiUrl);
  const [text, setText] = useState(stored ?? production);
  const [isRefused, setRefused] = useState(false);
  const lockReason =
    (production && "BACKEND_URL names the service, and overrules this setting.") ||
    (isSignedIn && "Log out first: your session and your records belong to the current service.");
  const isEditable = stored !== null && !lockReason;

  const store = (address: string | null) => {
    setRefused(!isServiceAddress(address ?? ""));
    if (!isServiceAddress(address ?? "")) return;
    if (address === null) LocalStorage.resetDeprecatedCustomBackendApiUrl();
    else LocalStorage.setDeprecatedCustomBackendApiUrl(address);
    setStored(address);
    setText(address ?? production);
  };
  return (
    <SettingsSection>
      <SettingsTitle>API Settings</SettingsTitle>
      {lockReason && <SettingsText>{lockReason}</SettingsText>}
      <SettingsSwitch
        label="Enable custom backend API (restart required)"
        checked={stored !== null}
        disabled={Boolean(lockReason)}
        onChange={(isOn) => store(isOn ? text : null)}
      />
      <TextField
        label="Backend URL"
        placeholder="The program's own service"
        value={text}
        disabled={!isEditable}
        error={isRefused && { message: "The address must begin with http:// or https://" }}
        onChange={({ target }) => setText(target.value)}
        onBlur={() => isEditable && store(text.trim() || production)}
      />
      <SettingsControls>
        <Button
          size="small"
          disabled={!isEditable || !developmentService}
          onClick={() => store(developmentService)}
        >
          Development
        </Button>
        <Button size="small" disabled={!isEditable} onClick={() => store(production)}>
          Production
        </Button>
        <Button size="small" disabled={!isEditable} onClick={() => store(LOCAL_CLOUD_SERVICE)}>
          Local
        </Button>
      </SettingsControls>
    </SettingsSection>
  );
}
