/*
 * Connects the vault menus to the store and to the workflow that changes a record's vault. One
 * hook gathers the state that the menus are built from; the builder hook adds the handlers for
 * moving and copying and returns a function that turns a subject into menu entries; a third hook
 * applies it to a single menu. A chosen entry calls its handler, which passes the entities and the
 * target to `requestChangeVault`.
 */
import { createSelector } from "@reduxjs/toolkit";
import { useDispatch, useSelector } from "react-redux";
import type { VaultOperation } from "#shared/actions/vaults.ts";
import type { VaultConfig } from "#shared/records/vault.ts";
import { isUserAuthorizedSelector, teamRoleSelector } from "#shared/state/user.ts";
import {
  editableVaultsSelector,
  newVaultButtonTypeSelector,
  vaultsMembersSelector,
  vaultsSelector,
} from "#shared/state/vaults.ts";
import { canEditVaultData, canUpdate } from "#shared/vaults/permissions.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import type { MenuItemRecord } from "../../kit/menus/menu-item-record.ts";
import { newVaultCommands } from "../new-vault-commands.ts";
import { requestChangeVault } from "../request-change-vault.ts";
import {
  getVaultContextMenuItems,
  isPendingAccessToTeam,
  type MenuEntity,
  type VaultMenuContext,
} from "./vault-menu-items.tsx";

/** The team's vault is listed while the user waits for it, disabled and marked. */
const menuVaultsSelector = createSelector(vaultsSelector, (vaults) =>
  vaults.filter((vault) => canEditVaultData(vault) || isPendingAccessToTeam(vault)),
);

/**
 * Everything is read at render time, so the entries built from this context show the state of that
 * render and have to be built again after a change.
 */
export function useVaultMenuContext(closeMenu: () => void): VaultMenuContext {
  const dispatch = useDispatch();
  return {
    vaults: useSelector(menuVaultsSelector),
    vaultsMembers: useSelector(vaultsMembersSelector),
    teamRole: useSelector(teamRoleSelector),
    isAuthorized: useSelector(isUserAuthorizedSelector),
    newVaultButtonType: useSelector(newVaultButtonTypeSelector),
    dispatch,
    onNewVault: newVaultCommands(dispatch).onNewVault,
    closeMenu,
  };
}

/**
 * "Move to" and "Copy to" for the open menu of `useEntitiesMenu`. Of a view-only vault only snippets can be
 * copied, and nothing can be moved.
 */
export function useVaultContextMenuItems(
  menu: VaultMenuSubject | undefined,
  closeMenu: () => void,
  operations?: readonly VaultOperation[],
): MenuItemRecord[] {
  // The builder is called even when no menu is open, since hooks may not be skipped between
  // renders; the missing menu is dealt with afterwards.
  const build = useVaultMenuItemsBuilder(closeMenu, operations);
  return menu ? build(menu) : [];
}

interface VaultMenuSubject {
  items: readonly MenuEntity[];
  /**
   * The same id goes to the usage event and to `requestChangeVault`, which ties the two together.
   */
  wizardID: string;
}

/** The same for a screen that builds several menus. */
export function useVaultMenuItemsBuilder(
  closeMenu: () => void,
  operations: readonly VaultOperation[] = ["Move", "Copy"],
): (menu: VaultMenuSubject) => MenuItemRecord[] {
  const runner = useWorkflows();
  const context = useVaultMenuContext(closeMenu);
  const editableVaults = useSelector(editableVaultsSelector);

  // Gives undefined for an operation that was not asked for, and an entry without a handler is
  // left out of the menu. With `["Copy"]`, for example, "Move to" does not appear whatever the
  // permissions are.
  const handlerOf = (operation: VaultOperation) =>
    operations.includes(operation)
      ? (entities: MenuEntity[], targetState: VaultConfig, wizardID: string) =>
          requestChangeVault(runner, {
            entities,
            targetState,
            wizardID,
            operation,
            source: "ContextMenu",
            cancelable: true,
          })
      : undefined;
  // "Move" needs `canUpdate` to accept the whole selection, while "Copy" leaves snippets out of
  // the question. For a host and a snippet, moving is asked about both and copying about the host
  // alone.
  return (menu) =>
    getVaultContextMenuItems({
      ...context,
      entities: menu.items,
      wizardID: menu.wizardID,
      onMove: canUpdate(menu.items, editableVaults) ? handlerOf("Move") : undefined,
      onCopy: canUpdate(
        menu.items.filter((item) => item.entityName !== "snippet"),
        editableVaults,
      )
        ? handlerOf("Copy")
        : undefined,
    });
}
