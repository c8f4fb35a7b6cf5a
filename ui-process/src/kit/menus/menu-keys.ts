import type { KeyboardEvent } from "react";
import { findTypedName } from "../lists/find-typed-name.ts";

/** The items of a menu that can be chosen, without those of menus inside it. */
const itemsOf = (menu: Element): HTMLElement[] =>
  [...menu.querySelectorAll<HTMLElement>('[role^="menuitem"]:not([aria-disabled="true"])')].filter(
    (item) => item.closest('[role="menu"]') === menu,
  );

/** A menu that holds only text takes the keys itself. */
export const focusFirstItem = (menu: HTMLElement) => (itemsOf(menu)[0] ?? menu).focus();

/** Arrows, Home and End move through a menu; letters go to the next item that begins with them. */
export function moveMenuFocus(event: KeyboardEvent, menu: Element): void {
  const items = itemsOf(menu);
  const current = items.indexOf(document.activeElement as HTMLElement);
  const next = nextItem(event.key, items, current);
  if (!next) return;
  event.preventDefault();
  next.focus();
}

function nextItem(key: string, items: HTMLElement[], current: number): HTMLElement | undefined {
  switch (key) {
    case "ArrowDown":
      return items[(current + 1) % items.length];
    case "ArrowUp":
      return items.at(current > 0 ? current - 1 : -1);
    case "Home":
      return items[0];
    case "End":
      return items.at(-1);
  }
  if (key.length !== 1 || key === " ") return undefined;
  const names = items.map((item) => item.textContent.trim());
  return items[findTypedName(names, current, key)];
}
