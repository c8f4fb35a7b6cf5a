import { useCallback, useState } from "react";
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { themeColors, useTerminalThemeColorsContext } from "../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../kit/define-styles.ts";
import { ContextMenu, type ContextMenuProps } from "../kit/menus/context-menu.tsx";
import type { MenuAnchor } from "../kit/menus/menu-anchor.ts";

interface EntitiesContextMenuProps extends ContextMenuProps {
  /** At the pointer, or under the "more" button of a form. */
  variant?: "entityRightClick" | "editForm";
  /** In the colours of the terminal. */
  isTerminal?: boolean;
}

const useStyles = defineStyles()({
  entityRightClick: { minWidth: 220 },
  editForm: { minWidth: 220, marginTop: 5 },
  terminal: {
    "--menu-bg-color": themeColors.backgroundColor,
    "--menu-item-hover-color": themeColors.uiColorA10,
    "--menu-item-text-color": themeColors.foregroundColor,
    "--menu-item-svg-color": themeColors.uiColor,
    "--menu-item-svg-hover-color": themeColors.foregroundColor,
  },
});

/** The menu of what can be done with records. */
export function EntitiesContextMenu({
  variant = "entityRightClick",
  isTerminal,
  disableBackdrop = false,
  ...menuProps
}: EntitiesContextMenuProps) {
  const { classes, cx } = useStyles();
  const { terminalColors } = useTerminalThemeColorsContext();
  return (
    <ContextMenu
      classesByNestingLevel={[{ nestingLevel: 0, classNames: { root: classes[variant] } }]}
      themedMenuColors={isTerminal ? cx(terminalColors, classes.terminal) : undefined}
      dark={isTerminal}
      disableBackdrop={disableBackdrop}
      {...menuProps}
    />
  );
}

interface OpenMenu<Entity> {
  anchor: MenuAnchor;
  items: Entity[];
  /** Ties together the usage events of all that follows from this menu. */
  wizardID: string;
}

/**
 * The right-click menu of a screen: `openMenu` is the grid's `onMenu`, `menu` tells what to build the entries for
 * while it is open, and `menuProps` go to `EntitiesContextMenu`.
 */
export function useEntitiesMenu<Entity>(screen: string, onScreen: boolean) {
  const dispatch = useDispatch();
  const [menu, setMenu] = useState<OpenMenu<Entity>>();
  // A menu is drawn above the whole window, where it would outlast its screen.
  if (menu && !onScreen) setMenu(undefined);

  const closeMenu = useCallback(() => setMenu(undefined), []);
  const openMenu = (anchor: MenuAnchor, items: Entity[]) => {
    const wizardID = crypto.randomUUID();
    setMenu({ anchor, items, wizardID });
    dispatch(analytics("contextMenuOpened", { screen, openedBy: "Right Click", wizardID }));
  };
  const menuProps = { ...menu?.anchor, open: menu !== undefined, onClose: closeMenu, autoClose: true };
  return { menu, openMenu, closeMenu, menuProps };
}
