/*
 * Puts a function on the global object of a browser page that builds the "Move to" menu for given
 * records and returns it as one line of text. Each entry's handler is run at once, and the
 * callbacks passed in write what they were asked to do into one shared variable.
 */
import type { Placed, VaultRecord } from "#shared/vaults/vault-record.ts";
import type { MenuItemRecord } from "../../kit/menus/menu-item-record.ts";
import { getVaultContextMenuItems } from "./vault-menu-items.tsx";

/** The "Move to" menu as text, with what each entry does when it is chosen. */
function describeMoveMenu(given: { entities: Placed[]; vaults: VaultRecord[]; canAdd: boolean }): string {
  let effect = "";
  // The effect is reset before each handler runs, so no entry shows the result of the one before
  // it.
  const describe = ({ name, items, disabled, handler }: MenuItemRecord): string => {
    if (items) return `${name}: ${items.map(describe).join(", ")}`;
    effect = disabled ? "disabled" : "nothing";
    handler?.();
    return `${name} (${effect})`;
  };
  const items = getVaultContextMenuItems({
    ...given,
    vaultsMembers: [],
    isAuthorized: true,
    newVaultButtonType: given.canAdd ? "newVault" : undefined,
    wizardID: "wizard",
    dispatch: (action) => action,
    closeMenu() {},
    onNewVault(source) {
      effect = source;
    },
    onMove(entities, { encrypted_with }) {
      effect = `${entities.length} to key ${encrypted_with}`;
    },
  });
  return items.map(describe).join("; ");
}

/**
 * It has to be `var`: a `let` or `const` would not become a property of `globalThis` for
 * TypeScript.
 */
declare global {
  var moveMenuOf: typeof describeMoveMenu;
}
globalThis.moveMenuOf = describeMoveMenu;
