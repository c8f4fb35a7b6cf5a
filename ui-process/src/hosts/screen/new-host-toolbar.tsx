/*
 * Shows a "New host" button with a menu of other things to create, followed by the terminal and
 * serial actions where the environment offers them. Nothing is created here: clicks dispatch
 * navigation actions or open the import dialog, and the forms take over from there. A single
 * permission flag governs the button and its menu entries, while the terminal and serial actions
 * do not depend on it.
 */
import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { createCloudConfig } from "#shared/records/cloud-config.ts";
import { formattedCloudTypes } from "#shared/records/cloud-names.ts";
import type { Group } from "#shared/records/group.ts";
import { withoutChildren } from "#shared/records/group.ts";
import {
  openCreateNewGroupForm,
  openHostForm,
  openLocalTerminal,
  openSerialConnection,
} from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { canEditVaultDataSelector, defaultVaultToSaveSelector } from "#shared/state/vaults.ts";
import { windowId } from "../../base/window/window-identity.ts";
import { openImportDialog } from "../../import/open-import-dialog.ts";
import { ImportIcon, PlusIcon, ToolbarAction, ToolbarButtonWithMenu } from "../../kit/index.ts";
import { NewGroupIcon } from "../forms/form-icons.ts";
import { AwsIcon, AzureIcon, DigitalOceanIcon, SerialIcon, TerminalIcon } from "./hosts-icons.ts";

/**
 * Shared by analytics and by both connection actions, so changing the text changes what all of
 * them report.
 */
const origin = "Hosts Screen";

/**
 * The label becomes the name that the new group's form starts with. The menu entry takes its text
 * from formattedCloudTypes instead, so the two may differ.
 */
const integrations = [
  { cloudType: "aws", label: "AWS", icon: AwsIcon },
  { cloudType: "DigitalOcean", label: "Digital Ocean", icon: DigitalOceanIcon },
  { cloudType: "azure", label: "Azure", icon: AzureIcon },
] as const;

/** What the user can begin from the Hosts screen: a new record in the opened group, or a terminal without a host. */
export function NewHostToolbar({ openedGroup }: { openedGroup: Group | undefined }) {
  const dispatch = useDispatch();
  // Asks about the opened group, since new records land in it, and at the top level about the
  // vault that is the default for saving.
  const canAddHost = useSelector((state: RootState) =>
    canEditVaultDataSelector(state, openedGroup ?? defaultVaultToSaveSelector(state)),
  );
  const { isSandbox, isSerialAvailable } = getEnvironment();
  // Gives undefined at the top level, where new records get no parent. The children are stripped
  // because the form needs a reference to the group and not its contents.
  const parent = () => openedGroup && withoutChildren(openedGroup);

  return (
    <>
      <ToolbarButtonWithMenu
        disabled={!canAddHost}
        onClick={() => {
          dispatch(analytics("newHostButtonPressed", { origin }));
          dispatch(openHostForm({ group: parent() }));
        }}
        onMenuOpen={() => dispatch(analytics("newHostChevronPressed"))}
        menuItems={() => [
          {
            name: "New Group",
            icon: <NewGroupIcon />,
            disabled: !canAddHost,
            handler: () => dispatch(openCreateNewGroupForm({ parent_group: parent() })),
          },
          {
            name: "Import",
            icon: <ImportIcon />,
            disabled: !canAddHost,
            handler: () => void openImportDialog(),
          },
          ...integrations.map(({ cloudType, label, icon: CloudIcon }) => ({
            name: `${formattedCloudTypes[cloudType]} Integration`,
            icon: <CloudIcon />,
            disabled: !canAddHost,
            handler() {
              // A fresh config is made per click, so two integrations begun one after the other
              // never share one object.
              const cloud_config = createCloudConfig({ cloudType });
              dispatch(openCreateNewGroupForm({ label, cloud_config, parent_group: parent() }));
            },
          })),
        ]}
      >
        <PlusIcon /> New host
      </ToolbarButtonWithMenu>
      {!isSandbox && (
        <ToolbarAction
          icon={<TerminalIcon />}
          name="Terminal"
          onClick={() => dispatch(openLocalTerminal({ windowId: windowId(), connectionOrigin: origin }))}
        />
      )}
      {isSerialAvailable && (
        <ToolbarAction
          icon={<SerialIcon />}
          name="Serial"
          onClick={() => dispatch(openSerialConnection({ windowId: windowId(), source: origin }))}
        />
      )}
    </>
  );
}
