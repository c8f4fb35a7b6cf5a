import { useEffect, useState } from "react";
import { ContextMenu } from "../../kit/menus/context-menu.tsx";
import type { MenuItemRecord } from "../../kit/menus/menu-item-record.ts";
import { type EditingCommand, runEditingCommand } from "./editing-commands.ts";

type Field = HTMLInputElement | HTMLTextAreaElement;

interface OpenMenu {
  position: { left: number; top: number };
  items: MenuItemRecord[];
}

const textTypes = ["text", "textarea", "password", "search", "email", "url", "tel", "number"];

/** A terminal takes its keys through a hidden field, and has its own use for a right click. */
const isTextField = (target: EventTarget | null): target is Field =>
  (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement) &&
  textTypes.includes(target.type) &&
  !target.disabled &&
  !target.closest(".xterm");

/** What a right click opens in any text field of the page. */
export function FieldMenu() {
  const [menu, setMenu] = useState<OpenMenu>();
  useEffect(() => {
    let field: Field | undefined;
    const open = (event: MouseEvent) => {
      if (!isTextField(event.target)) return;
      event.preventDefault();
      // The row around the field may have a menu, too.
      event.stopPropagation();
      field = event.target;
      field.focus();
      setMenu({ position: { left: event.clientX, top: event.clientY }, items: itemsFor(field) });
    };
    // The menu only borrows the focus: a field that saves or closes when it is left must not do so now.
    const hideBlur = (event: FocusEvent) => {
      const isForMenu = (event.relatedTarget as Element | null)?.closest('[role="menu"]');
      if (event.target === field && isForMenu) event.stopPropagation();
    };
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    addEventListener("contextmenu", open, options);
    addEventListener("focusout", hideBlur, options);
    return () => listening.abort();
  }, []);
  return (
    <ContextMenu
      open={Boolean(menu)}
      onClose={() => setMenu(undefined)}
      anchorReference="anchorPosition"
      anchorPosition={menu?.position}
      menuItems={menu?.items ?? []}
      autoClose
    />
  );
}

function itemsFor({ type, readOnly, value }: Field): MenuItemRecord[] {
  const canCopy = type !== "password" && Boolean(getSelection()?.toString());
  const item = (name: string, command: EditingCommand, isEnabled: boolean): MenuItemRecord => ({
    name,
    disabled: !isEnabled,
    handler: () => void runEditingCommand(command),
  });
  return [
    item("Cut", "cut", canCopy && !readOnly),
    item("Copy", "copy", canCopy),
    item("Paste", "paste", !readOnly),
    item("Select All", "selectAll", value !== ""),
  ];
}
