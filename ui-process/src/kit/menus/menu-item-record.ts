import type { ReactNode } from "react";

/** An entry of a menu, as screens describe it. */
export interface MenuItemRecord {
  /** Identifies the item within its menu. */
  key?: string;
  name: string;
  handler?: () => void;
  /** 14 by 14 pixels. */
  icon?: ReactNode;
  endAdornment?: ReactNode;
  /** Shown right after the name. */
  additionalSection?: ReactNode;
  /** Items of a sub-menu. */
  items?: MenuItemRecord[];
  /** The height in pixels beyond which the sub-menu scrolls. */
  maxHeight?: number;
  /** The item is only hidden if this is `false`. */
  visible?: boolean;
  disabled?: boolean;
  /** A text that explains the item. */
  info?: string;
  type?: "footer" | "customizedEndAdornment" | "separator";
}

const isShown = ({ type, visible }: MenuItemRecord) => type !== "footer" && visible !== false;

export function splitMenuItems(menuItems: MenuItemRecord[]) {
  return { items: menuItems.filter(isShown), footerItems: menuItems.filter(({ type }) => type === "footer") };
}

/** A menu that has only hidden or footer items doesn't open: its button can be disabled. */
export const menuHasNothingToShow = (menuItems: MenuItemRecord[]): boolean => !menuItems.some(isShown);

/** Unique among the rows of one menu, also where names repeat. */
export const getMenuItemId = ({ key, name }: MenuItemRecord, position: number): string =>
  key ?? `${position} ${name}`;
