/*
 * Gives testers buttons that put the program into states which are slow to reach by hand. One
 * moves the stored first launch date back, and the others open dialogs from ready-made requests.
 * Both kinds dispatch ordinary store actions, so what follows runs through the same actions as any
 * other dispatch of them.
 */
import { millisecondsInDay } from "date-fns/constants";
import { useDispatch } from "react-redux";
import { type DialogRequest, showDialogImpl } from "#shared/actions/dialogs.ts";
import {
  type InAppMessage,
  MESSAGE_ACTION_MIGRATE_TO_NEW_CRYPTO,
  MIGRATION_DIALOG,
} from "#shared/state/in-app-messages.ts";
import { setFirstLaunchDate } from "#shared/state/stats.ts";
import { settingsWindowId } from "#shared/window-ids.ts";
import {
  SettingsRow,
  SettingsSection,
  SettingsTabContent,
  SettingsTitle,
} from "../../base/settings/settings-layout.tsx";
import { Button } from "../../kit/buttons/button.tsx";

/**
 * A made-up message that the encryption dialog takes as its props. It is built once, when the
 * module loads, so created_at is that moment and not the time of the click.
 */
const inAppMessage: InAppMessage = {
  id: 999_999,
  title: "New Encryption (QA)",
  body: "Enable new encryption to protect your data.",
  button_name: "Enable",
  action: MESSAGE_ACTION_MIGRATE_TO_NEW_CRYPTO,
  type: "critical",
  created_at: new Date(),
  message_attributes: {},
  force_to_do_action: false,
  source: "server",
  is_dismissible: true,
  is_seen: false,
};

/**
 * Each key is both the row's label and its React key, and the rows follow the order written here.
 * A new entry needs nothing more to get its own button.
 */
const dialogs: Record<string, DialogRequest> = {
  "Enable group sharing": {
    dialog: "EnableSharingDialog",
    target: settingsWindowId,
    options: { backdrop: false },
  },
  "Enable new encryption": { dialog: MIGRATION_DIALOG, target: settingsWindowId, props: { inAppMessage } },
  "Block access": {
    dialog: "BlockAccess",
    target: "all-windows",
    props: { logout: false, hasUnsyncedEntities: false },
  },
};

export function QaHelpersPage() {
  const dispatch = useDispatch();
  return (
    <SettingsTabContent>
      <SettingsSection>
        <SettingsTitle>Snippets panel</SettingsTitle>
        <SettingsRow label="Set first launch day to yesterday">
          <Button size="medium" onClick={() => dispatch(setFirstLaunchDate(Date.now() - millisecondsInDay))}>
            -24 hours
          </Button>
        </SettingsRow>
      </SettingsSection>
      <SettingsSection>
        <SettingsTitle>Dialogs</SettingsTitle>
        {Object.entries(dialogs).map(([label, request]) => (
          <SettingsRow key={label} label={label}>
            <Button size="medium" onClick={() => dispatch(showDialogImpl.request(request))}>
              Show
            </Button>
          </SettingsRow>
        ))}
      </SettingsSection>
    </SettingsTabContent>
  );
}
