import { useEffect } from "react";
import type { MenuItem } from "#native/desktop-shell/menu.ts";
import { shell } from "../../base/desktop/shell.ts";
import { useViewState, ViewState } from "../../base/events/view-state.ts";
import { CheckIcon } from "../../kit/icons/interface-icons.tsx";
import { ContextMenu } from "../../kit/menus/context-menu.tsx";
import type { MenuItemRecord } from "../../kit/menus/menu-item-record.ts";
import { Typography } from "../../kit/text/typography.tsx";
import { isAccelerator } from "./accelerator.ts";
import { isEditingCommand, runEditingCommand, selectAllInTerminal } from "./editing-commands.ts";

interface MenuPosition {
  left: number;
  top: number;
}

interface HeldKeys {
  ctrlKey: boolean;
  shiftKey: boolean;
}

interface MenuState {
  /** The current menu, as the main process has sent it. */
  items: MenuItem[];
  /** Where the menu is open; undefined while it is closed. */
  position?: MenuPosition;
}

export const applicationMenu = new ViewState<MenuState>({ items: [] });

/** The application menu, which opens below its button. */
export function ApplicationMenu() {
  const { items, position } = useViewState(applicationMenu);
  useMenuKeys(items);
  return (
    <ContextMenu
      open={Boolean(position)}
      onClose={() => applicationMenu.change({ position: undefined })}
      anchorReference="anchorPosition"
      anchorPosition={position}
      menuItems={items.flatMap(toRecord)}
      autoClose
    />
  );
}

function toRecord(item: MenuItem, position: number, siblings: MenuItem[]): MenuItemRecord | [] {
  if (item.visible === false) return [];
  if (item.type === "separator") return { name: "", type: "separator" };
  const { id, label = "", accelerator, submenu, checked, enabled } = item;
  return {
    key: id ?? `${position}`,
    name: label,
    // Where one row can have a tick, all leave room for it.
    icon: checked ? (
      <CheckIcon aria-label="Checked" />
    ) : (
      siblings.some(({ type }) => type === "checkbox") && <span />
    ),
    disabled: enabled === false,
    items: submenu?.flatMap(toRecord),
    endAdornment: accelerator && <Typography variant="body2">{nameKeys(accelerator)}</Typography>,
    handler: submenu ? undefined : () => choose(item, lastClick, false),
  };
}

const nameKeys = (accelerator: string): string =>
  accelerator.replace("CmdOrCtrl", navigator.userAgent.includes("Macintosh") ? "Cmd" : "Ctrl");

/** The menu reports the chosen item, but not which modifier keys were held. */
let lastClick: HeldKeys = { ctrlKey: false, shiftKey: false };
addEventListener(
  "click",
  (event) => {
    lastClick = event;
  },
  { capture: true },
);

/** Runs menu items by their accelerators, unless the page has handled the key press. */
function useMenuKeys(items: MenuItem[]): void {
  useEffect(() => {
    const listen = (event: KeyboardEvent) => {
      // Autofill fires a key event without a key.
      if (event.defaultPrevented || !event.key) return;
      const item = allItems(items).find(
        ({ accelerator, enabled, visible }) =>
          accelerator && enabled !== false && visible !== false && isAccelerator(event, accelerator),
      );
      if (item) choose(item, event, true);
    };
    // Every press re-adds the listener after those added since, so that the page's own listeners run first.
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
  if (role === "togglefullscreen") void shell.toggleFullScreen();
  else if (role === "minimize") void shell.setState("minimized");
  else if (isEditingCommand(role) && !byAccelerator) void runEditingCommand(role);
  // The browser itself answers the keys of editing commands, but only in its own fields.
  else if (role === "selectAll") selectAllInTerminal();
}
