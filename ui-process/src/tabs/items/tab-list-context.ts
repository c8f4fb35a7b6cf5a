import { createContext } from "react";
import type { ThemeColorsState } from "../../kit/colors/adaptive-colors.ts";
import type { MenuAnchor } from "../../kit/menus/menu-anchor.ts";

/** The ids are those of tabs in the strip, and those of terminals in a workspace's list. */
export interface TabHandlers {
  onActiveTabChange(id: string): void;
  onClose(id: string): void;
  onTitleChange(id: string, title: string): void;
  onContextMenu(id: string, anchor: MenuAnchor): void;
  onRetry(id: string): void;
}

/** What the items of one strip or list share. */
interface TabList {
  handlers: TabHandlers;
  themeColorsState: ThemeColorsState;
  isScrolling: boolean;
}

/** The preview under a dragging pointer belongs to no list. */
export const TabListContext = createContext<TabList | undefined>(undefined);
