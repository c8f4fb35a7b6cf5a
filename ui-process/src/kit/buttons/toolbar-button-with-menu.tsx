/*
 * Joins two buttons into one control: the wide one runs the main action, the narrow one opens a
 * menu anchored to itself. The open state and the anchor come from `useContextMenu`, and each menu
 * entry is wrapped so that choosing it closes the menu before its handler runs.
 */
import type { ReactNode } from "react";
import { defineStyles } from "../define-styles.ts";
import { DownArrowIcon } from "../icons/interface-icons.tsx";
import { ContextMenu } from "../menus/context-menu.tsx";
import type { MenuItemRecord } from "../menus/menu-item-record.ts";
import { useContextMenu } from "../menus/use-context-menu.ts";
import { Button } from "./button.tsx";

interface ToolbarButtonWithMenuProps {
  /** An icon of 14 by 14 pixels and a label. */
  children: ReactNode;
  onClick?: () => void;
  /**
   * Called on every render, open or not, so it should be cheap and free of side effects.
   */
  menuItems: () => MenuItemRecord[];
  onMenuOpen?: () => void;
  /** Disables the main button only. */
  disabled?: boolean;
  /**
   * Goes to both buttons, not to the element around them.
   */
  className?: string;
}

/**
 * The inner corners are nearly square and the gap is 2 pixels, so the two buttons read as one.
 */
const useStyles = defineStyles()({
  buttons: { display: "inline-flex", gap: 2 },
  main: { borderRadius: "var(--corner-radius-small-medium) 2px 2px var(--corner-radius-small-medium)" },
  content: { display: "flex", alignItems: "center", gap: 5, whiteSpace: "pre" },
  toggler: { borderRadius: "2px var(--corner-radius-small-medium) var(--corner-radius-small-medium) 2px" },
  arrow: { width: 10, height: 6, color: "var(--text-primary)", transition: "transform 0.2s" },
  turned: { transform: "rotate(180deg)" },
  menu: { marginTop: 8 },
});

/** A main action and, beside it, an arrow that opens a menu of related ones. */
export function ToolbarButtonWithMenu({
  children,
  onClick,
  menuItems,
  onMenuOpen,
  disabled,
  className,
}: ToolbarButtonWithMenuProps) {
  const { classes, cx } = useStyles();
  const { triggerRef, isOpened, openMenu, closeMenu } = useContextMenu();

  // Works on copies, so the caller's records stay unchanged. An entry with a `type` passes through
  // as it is, and one with `items` has its children wrapped at any depth but gets no handler
  // itself. An entry without a handler still closes the menu.
  const closingFirst = (item: MenuItemRecord): MenuItemRecord => {
    if (item.type) return item;
    if (item.items) return { ...item, items: item.items.map(closingFirst) };
    const handler = () => {
      closeMenu();
      item.handler?.();
    };
    return { ...item, handler };
  };

  return (
    <span className={classes.buttons}>
      <Button size="medium" disabled={disabled} onClick={onClick} className={cx(classes.main, className)}>
        <span className={classes.content}>{children}</span>
      </Button>
      <Button
        ref={triggerRef}
        size="medium"
        iconOnly
        data-testid="menu-button"
        aria-label="More"
        aria-haspopup="menu"
        aria-expanded={isOpened}
        className={cx(classes.toggler, className)}
        onClick={() => {
          // The menu is asked to open before the caller is told.
          openMenu();
          onMenuOpen?.();
        }}
      >
        <DownArrowIcon className={cx(classes.arrow, isOpened && classes.turned)} />
      </Button>
      <ContextMenu
        open={isOpened}
        onClose={closeMenu}
        menuItems={menuItems().map(closingFirst)}
        anchorEl={triggerRef.current}
        anchorOrigin={{ vertical: "bottom", horizontal: "left" }}
        transformOrigin={{ vertical: "top", horizontal: "left" }}
        classesByNestingLevel={[{ nestingLevel: 0, classNames: { root: classes.menu } }]}
      />
    </span>
  );
}
