import { useEffect } from "react";
import type { MenuItem, MenuRole } from "#native/desktop-shell/menu.ts";
import { shell } from "../../base/desktop/shell.ts";
import { ContextMenu } from "../../kit/menus/context-menu.tsx";
import type { MenuItemRecord } from "../../kit/menus/menu-item-record.ts";
import { Typography } from "../../kit/text/typography.tsx";
import { isAccelerator } from "./accelerator.ts";
import { ShownValue } from "./shown-value.ts";

interface MenuPosition {
  left: number;
  top: number;
}

interface HeldKeys {
  ctrlKey: boolean;
  shiftKey: boolean;
}

/** What the menu holds now, as main has sent it. */
export const menuItems = new ShownValue<MenuItem[]>([]);
/** Where the menu is open; nowhere when it is closed. */
export const menuPosition = new ShownValue<MenuPosition | undefined>(undefined);

/** The application menu, which opens where its button was clicked. */
export function ApplicationMenu() {
  const items = menuItems.use();
  const position = menuPosition.use();
  useMenuKeys(items);
  return (
    <ContextMenu
      open={Boolean(position)}
      onClose={() => menuPosition.set(undefined)}
      anchorReference="anchorPosition"
      anchorPosition={position}
      menuItems={items.flatMap(toRecord)}
      autoClose
    />
  );
}

function toRecord(item: MenuItem, position: number): MenuItemRecord | [] {
  if (item.visible === false) return [];
  if (item.type === "separator") return { name: "", type: "separator" };
  const { id, label = "", accelerator, submenu, checked, enabled } = item;
  return {
    key: id ?? `${position}`,
    name: checked ? `✓ ${label}` : label,
    disabled: enabled === false,
    items: submenu?.flatMap(toRecord),
    endAdornment: accelerator && <Typography variant="body2">{nameKeys(accelerator)}</Typography>,
    handler: submenu ? undefined : () => choose(item, lastClick, false),
  };
}

const nameKeys = (accelerator: string): string =>
  accelerator.replace("CmdOrCtrl", navigator.userAgent.includes("Macintosh") ? "Cmd" : "Ctrl");

/** The menu tells that an item was chosen, but not which keys were held meanwhile. */
let lastClick: HeldKeys = { ctrlKey: false, shiftKey: false };
addEventListener(
  "click",
  (event) => {
    lastClick = event;
  },
  { capture: true },
);

/** Runs the menu's items by their keys, where nothing on the page has taken the key press. */
function useMenuKeys(items: MenuItem[]): void {
  useEffect(() => {
    const listen = (event: KeyboardEvent) => {
      // Filling in a saved text looks like a key press without a key.
      if (event.defaultPrevented || !event.key) return;
      const item = allItems(items).find(
        ({ accelerator, enabled, visible }) =>
          accelerator && enabled !== false && visible !== false && isAccelerator(event, accelerator),
      );
      if (item) choose(item, event, true);
    };
    // Every press moves the listener behind those that were added since: the page itself comes first.
    const moveBack = () => {
      removeEventListener("keydown", listen);
      addEventListener("keydown", listen);
    };
    addEventListener("keydown", moveBack, { capture: true });
    return () => {
      removeEventListener("keydown", moveBack, { capture: true });
      removeEventListener("keydown", listen);
    };
  }, [items]);
}

const allItems = (items: MenuItem[]): MenuItem[] =>
  items.flatMap((item) => [item, ...allItems(item.submenu ?? [])]);

function choose({ id, role }: MenuItem, { ctrlKey, shiftKey }: HeldKeys, byAccelerator: boolean): void {
  if (id) void shell.menuChosen({ itemId: id, byAccelerator, ctrl: ctrlKey, shift: shiftKey });
  // A terminal keeps a selection of its own, which the browser knows nothing of.
  if (role === "selectAll") dispatchEvent(new Event("vellmar:selectAll"));
  if (!role || (byAccelerator && isEditingRole(role))) return;
  // The field that had the focus gets it back when the menu has closed.
  setTimeout(() => playRole(role));
}

const editingRoles: MenuRole[] = ["undo", "redo", "cut", "copy", "paste", "delete", "selectAll"];

const isEditingRole = (role: MenuRole | undefined): boolean => editingRoles.includes(role!);

async function playRole(role: MenuRole): Promise<void> {
  switch (role) {
    case "paste":
      document.execCommand("insertText", false, await navigator.clipboard.readText());
      break;
    case "togglefullscreen":
      await shell.toggleFullScreen();
      break;
    case "minimize":
      await shell.setState("minimized");
      break;
    default:
      // Where nothing has the focus this does nothing, as the system's own menu would.
      if (isEditingRole(role)) document.execCommand(role);
  }
}
