/*
 * Builds the right-click menu for a selection of known hosts and hands it to the shared context
 * menu. Each entry gets a different part of the selection: converting and removing act on all of
 * it, while sharing and moving get only stored entries that the user may update.
 */
import type { ComponentProps } from "react";
import { useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import type { KnownHost } from "#shared/records/known-host.ts";
import { addressOfKnownHost } from "#shared/records/known-host-names.ts";
import { editableVaultsSelector } from "#shared/state/vaults.ts";
import { canDelete, canUpdate } from "#shared/vaults/permissions.ts";
import { useWindowStore } from "../forms/saving/use-window-store.ts";
import { HostsIcon, type MenuItemRecord, TrashIcon } from "../kit/index.ts";
import { EntitiesContextMenu } from "../lists/index.ts";
import { useCollaborateItem } from "../team/use-collaborate-item.tsx";
import { useVaultContextMenuItems } from "../vaults/index.ts";
import { isStored, removeKnownHosts, saveAsHost } from "./known-host-actions.ts";

interface KnownHostsMenuProps extends Omit<ComponentProps<typeof EntitiesContextMenu>, "menuItems"> {
  items: KnownHost[];
  wizardID: string;
  onClose: () => void;
}

/**
 * Only `wizardID` is taken out of the menu's props. `onClose` stays among them because the menu
 * needs it as well as the vault items.
 */
export function KnownHostsMenu({ items, wizardID, ...menuProps }: KnownHostsMenuProps) {
  const windowStore = useWindowStore();
  const { dispatch } = windowStore.store;
  const editableVaults = useSelector(editableVaultsSelector);
  // An older entry is no record, so it lies in no vault from which it could move.
  const movable = items.filter((item) => isStored(item) && canUpdate(item, editableVaults));
  // The hook below has to run on every render, so a selection with nothing to move is passed as
  // undefined instead of skipping the call.
  const vaultMenu = movable.length > 0 ? { items: movable, wizardID } : undefined;
  const vaultItems = useVaultContextMenuItems(vaultMenu, menuProps.onClose, ["Move"]);
  const collaborateItem = useCollaborateItem();
  const menuItems: MenuItemRecord[] = [
    {
      name: "Convert to Host",
      icon: <HostsIcon />,
      disabled: !items.some(addressOfKnownHost),
      // One entry that names a machine is enough to enable this, yet the whole selection is
      // counted and passed on.
      handler() {
        dispatch(analytics("knownHostsConverted", { wizardID, count: items.length }));
        void saveAsHost(windowStore, items);
      },
    },
    collaborateItem({
      entitiesToShare: { knownHosts: movable },
      hasSharingSelector: false,
      entryPointForAnalytics: items.length === 1 ? "Context Known Hosts" : "Context Multiselect Known Hosts",
    }),
    ...vaultItems,
    {
      name: "Remove",
      icon: <TrashIcon />,
      visible: canDelete(items, editableVaults),
      // Older entries go along with the stored ones here, unlike in `movable`.
      handler: () => void removeKnownHosts(dispatch, items),
    },
  ];
  return <EntitiesContextMenu {...menuProps} menuItems={menuItems} />;
}
