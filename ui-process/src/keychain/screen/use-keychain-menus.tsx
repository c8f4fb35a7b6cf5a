/*
 * Builds the menu items for keychain records, once for a selection in the grid and once for the
 * header of a panel. Small builders each make one item or group of items and decide by the kind of
 * record and the user's vault rights whether it appears. Their handlers pass the work on to the
 * commands.
 */
import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { canEditDefaultTeamVaultDataSelector, editableVaultsSelector } from "#shared/state/vaults.ts";
import { canDelete, canUpdate } from "#shared/vaults/permissions.ts";
import { EyeIcon, KeyExportIcon, type MenuItemRecord, PencilIcon, TrashIcon } from "../../kit/index.ts";
import { useCollaborateItem } from "../../team/use-collaborate-item.tsx";
import { useVaultMenuItemsBuilder } from "../../vaults/index.ts";
import { type KeychainEntity, splitByKind } from "./keychain-entities.ts";
import type { KeychainCommands } from "./use-keychain-commands.ts";

/** Builds the menus of the screen's records: at the pointer, and in the header of a panel. */
export function useKeychainMenus(commands: KeychainCommands, closeMenu: () => void) {
  const dispatch = useDispatch();
  const editableVaults = useSelector(editableVaultsSelector);
  const canEditMultiKey = useSelector(canEditDefaultTeamVaultDataSelector);

  // The multi key has an edit right of its own, and a hardware key is offered as "View" even to a
  // user who may update it. Only the name and icon differ, as both variants run `commands.edit`.
  function editItem(entity: KeychainEntity): MenuItemRecord {
    const isEditable =
      entity.entityName === "multikey" ? canEditMultiKey : entity.entityName !== "hardwareKey";
    return {
      name: isEditable ? "Edit" : "View",
      icon: isEditable ? <PencilIcon /> : <EyeIcon />,
      endAdornment: "E",
      visible: entity.entityName === "multikey" || canUpdate(entity, editableVaults),
      handler: () => commands.edit(entity),
    };
  }

  function exportItems(entity: KeychainEntity, exportButtonLocation: string): MenuItemRecord[] {
    // An identity has no key to export. Returning early also narrows the type to what
    // `exportToHost` accepts.
    if (entity.entityName === "identity") return [];
    const handler = () => {
      dispatch(analytics("exportKeyButtonPressed", { exportButtonLocation }));
      commands.exportToHost(entity);
    };
    return [{ name: "Export to host", icon: <KeyExportIcon />, handler }];
  }

  function removeItem(entities: readonly KeychainEntity[]): MenuItemRecord {
    // Flattened again after the split, so that the records checked for the right to delete are
    // exactly those handed to the removal. If none are left, the item is hidden.
    const removable = Object.values(splitByKind(entities)).flat();
    return {
      name: "Remove",
      icon: <TrashIcon />,
      visible: removable.length > 0 && canDelete(removable, editableVaults),
      handler: () => void commands.remove(removable),
    };
  }

  const collaborateItem = useCollaborateItem();
  function shareItem(entities: readonly KeychainEntity[]): MenuItemRecord {
    // Hardware keys are left out here and in `transferItems`, so neither sharing nor moving covers
    // them.
    const { sshKeys, identities } = splitByKind(entities);
    return collaborateItem({
      entitiesToShare: { sshKeys, identities },
      // These are the credentials: "Members use their own" would promise that they stay personal, and share them.
      hasSharingSelector: false,
      entryPointForAnalytics: entities.length === 1 ? "Context Keychain" : "Context Multiselect Keychain",
    });
  }

  const vaultItems = useVaultMenuItemsBuilder(closeMenu);
  function transferItems(entities: readonly KeychainEntity[], wizardID: string): MenuItemRecord[] {
    const { sshKeys, identities } = splitByKind(entities);
    // A record that the user may not update is dropped without holding up the rest: of three keys
    // with one in a read-only vault, two are passed on.
    const items = [...sshKeys, ...identities].filter((entity) => canUpdate(entity, editableVaults));
    return vaultItems({ items, wizardID });
  }

  return {
    ofSelection({ items, wizardID }: { items: KeychainEntity[]; wizardID: string }): MenuItemRecord[] {
      // The card of a record that is still being made may be in the selection. With it dropped
      // first, one stored key and that card still count as a single record, which gets "Edit" and
      // "Export to host".
      const entities = items.filter(({ local_id }) => local_id !== null);
      const single = entities.length === 1 ? entities[0] : undefined;
      const own = single ? [editItem(single), ...exportItems(single, "Context Menu")] : [];
      // The multi key gets no sharing, transfer or removal. Reversing puts the export before the
      // edit item.
      if (single?.entityName === "multikey") return own.reverse();
      return [...own, shareItem(entities), ...transferItems(entities, wizardID), removeItem(entities)];
    },
    /** What works on the stored record waits until the form's changes are stored. */
    ofPanel(entity: KeychainEntity, isUnsaved = false): MenuItemRecord[] {
      if (entity.local_id === null) return [];
      const items = [
        ...exportItems(entity, "Form Menu"),
        ...transferItems([entity], crypto.randomUUID()),
        removeItem([entity]),
      ];
      // An item that is disabled for its own reasons stays so after the changes are stored.
      return items.map((item) => ({ ...item, disabled: item.disabled || isUnsaved }));
    },
  };
}
