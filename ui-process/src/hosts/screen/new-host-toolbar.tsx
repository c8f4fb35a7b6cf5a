import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import type { Group } from "#shared/records/group.ts";
import {
  openCreateNewGroupForm,
  openHostForm,
  openLocalTerminal,
  openSerialConnection,
} from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { canEditVaultDataSelector, defaultVaultToSaveSelector } from "#shared/state/vaults.ts";
import { windowId } from "../../base/window/window-identity.ts";
import { Button, PlusIcon, ToolbarButtonWithMenu } from "../../kit/index.ts";
import { NewGroupIcon } from "../forms/form-icons.ts";
import { withoutChildren } from "../hosts-and-groups.ts";
import { SerialIcon, TerminalIcon } from "./hosts-icons.ts";

const origin = "Hosts Screen";

/** What the user can begin from the Hosts screen: a new record in the opened group, or a terminal without a host. */
export function NewHostToolbar({ openedGroup }: { openedGroup: Group | undefined }) {
  const dispatch = useDispatch();
  const canAddHost = useSelector((state: RootState) =>
    canEditVaultDataSelector(state, openedGroup ?? defaultVaultToSaveSelector(state)),
  );
  const { isSandbox, isSerialAvailable } = getEnvironment();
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
        ]}
      >
        <PlusIcon /> New host
      </ToolbarButtonWithMenu>
      {!isSandbox && (
        <Button
          size="medium"
          variant="ghost"
          leftIcon={<TerminalIcon />}
          onClick={() => dispatch(openLocalTerminal({ windowId: windowId(), connectionOrigin: origin }))}
        >
          Terminal
        </Button>
      )}
      {isSerialAvailable && (
        <Button
          size="medium"
          variant="ghost"
          leftIcon={<SerialIcon />}
          onClick={() => dispatch(openSerialConnection({ windowId: windowId(), source: origin }))}
        >
          Serial
        </Button>
      )}
    </>
  );
}
