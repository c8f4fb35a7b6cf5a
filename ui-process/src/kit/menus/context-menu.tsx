/*
 * Renders a menu from item records, including nested sub-menus. `ContextMenu` splits the records
 * into rows and a footer; `MenuRows` draws the rows and holds the one open sub-menu in state;
 * `SubMenu` renders that as another `ContextMenu`, one level deeper, inside the row it belongs to.
 * Pointer, arrow keys and clicks all work by changing that state. Closing runs the other way: with
 * `autoClose`, each level hands down the same `onClose`, so a choice deep inside closes the
 * outermost menu.
 */
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from "react";
import { defineStyles } from "../define-styles.ts";
import { DownArrowIcon } from "../icons/interface-icons.tsx";
import { FooterMenu } from "./footer-menu.tsx";
import { Menu, type MenuProps } from "./menu.tsx";
import { MenuItem, MenuItemWithInfo, MenuSeparator } from "./menu-item.tsx";
import { getMenuItemId, type MenuItemRecord, splitMenuItems } from "./menu-item-record.ts";
import { shortcutEvents } from "./shortcut-events.ts";

interface LevelClasses {
  nestingLevel: number;
  classNames: Partial<
    Record<"root" | "itemsList" | "menuItem" | "content" | "customizedEndAdornment", string>
  >;
}

interface SharedProps {
  /** Choosing an item closes the menu first. */
  autoClose?: boolean;
  /** Classes for the parts of each level, 0 for the menu itself. */
  classesByNestingLevel?: LevelClasses[];
  /** A class that colours the menu and its rows, as a terminal does. */
  themedMenuColors?: string;
  disablePortal?: boolean;
}

export interface ContextMenuProps extends Omit<MenuProps, "children" | "toggler">, SharedProps {
  menuItems: MenuItemRecord[];
  open: boolean;
  header?: ReactNode;
  children?: ReactNode;
  /**
   * Selects the entry of `classesByNestingLevel`; each sub-menu passes on its own level plus one.
   */
  nestingLevel?: number;
}

/** Closer than this to the right edge of the window, a sub-menu opens to the left. */
const SUB_MENU_ROOM = 250;
const noTransition = { enter: 0, exit: 0 };

const useStyles = defineStyles()({
  content: { display: "flex", alignItems: "center", gap: 8, minWidth: 0 },
  name: { overflow: "hidden", textOverflow: "ellipsis" },
  arrow: { transform: "rotate(-90deg)" },
  // The first row of a sub-menu lines up with the row that it belongs to.
  subMenu: { marginTop: -5 },
});

/** The menu of actions for records, "more" buttons and toolbar buttons. */
export function ContextMenu({
  menuItems,
  header,
  children,
  nestingLevel = 0,
  autoClose,
  classesByNestingLevel,
  themedMenuColors,
  className,
  onClose = doNothing,
  ...menuProps
}: ContextMenuProps) {
  const { cx } = useStyles();
  const { items, footerItems } = splitMenuItems(menuItems);
  // Without rows nothing is drawn, not even the header, the children or the footer. The style hook
  // has to stay above this return, since React needs the same hooks on every render.
  if (items.length === 0) return null;

  const levelClasses = classesOf(classesByNestingLevel, nestingLevel);
  // These settings go down unchanged: the rows spread them into a sub-menu, which hands them to
  // its own `ContextMenu`.
  const shared = {
    autoClose,
    classesByNestingLevel,
    themedMenuColors,
    disablePortal: menuProps.disablePortal,
  };
  // The backdrop and transition settings come before the spread, so a caller can override them;
  // `onClose` and the class name cannot be overridden that way.
  return (
    <Menu
      disableBackdrop
      transitionDuration={noTransition}
      {...menuProps}
      onClose={onClose}
      className={cx(className, levelClasses.root, themedMenuColors)}
    >
      {header}
      <MenuRows {...shared} items={items} onClose={onClose} nestingLevel={nestingLevel} />
      {children}
      <FooterMenu items={footerItems} className={themedMenuColors} />
    </Menu>
  );
}

/**
 * Also serves sub-menus without `autoClose`: they pass `undefined`, for which the default
 * parameter steps in.
 */
const doNothing = () => {};

/**
 * A level without an entry gets an empty object, so its class names can be read without a check.
 * If a level is listed twice, the first entry counts.
 */
const classesOf = (levels: LevelClasses[] | undefined, level: number): LevelClasses["classNames"] =>
  levels?.find(({ nestingLevel }) => nestingLevel === level)?.classNames ?? {};

interface MenuRowsProps extends SharedProps {
  items: MenuItemRecord[];
  onClose: () => void;
  nestingLevel: number;
}

/**
 * `row` is the element that the sub-menu is anchored to and that gets the focus back; `nesting`
 * records what opened it.
 */
interface OpenSubMenu {
  id: string;
  row: HTMLElement;
  nesting: "pointer" | "keyboard";
}

/** Only mounted while its menu is open, so the open sub-menu is forgotten when the menu closes. */
function MenuRows({ items, onClose, nestingLevel, ...shared }: MenuRowsProps) {
  const { classes, cx } = useStyles();
  const { autoClose, classesByNestingLevel, themedMenuColors } = shared;
  const levelClasses = classesOf(classesByNestingLevel, nestingLevel);
  // There is room for one sub-menu only, so opening another replaces it.
  const [subMenu, setSubMenu] = useState<OpenSubMenu>();
  const latestOnClose = useRef(onClose);
  latestOnClose.current = onClose;
  // The subscription is made once per mount and reads the callback through the ref; otherwise it
  // would go on calling the `onClose` of the first render. What `subscribe` returns serves as the
  // effect's cleanup.
  useEffect(() => shortcutEvents.subscribe(() => latestOnClose.current()), []);

  // `onClose` is called before the handler, so whatever the handler opens or focuses comes after
  // it. An item without a handler can still close the menu.
  const choose = (item: MenuItemRecord) => {
    if (autoClose) onClose();
    item.handler?.();
  };

  return (
    <ul className={levelClasses.itemsList} role="presentation">
      {items.map((item, position) => {
        // Serves both as the React key and to recognise the row whose sub-menu is open, so it has
        // to be unique within the list.
        const id = getMenuItemId(item, position);
        if (item.type === "separator") return <MenuSeparator key={id} />;
        if (item.info) {
          return (
            <MenuItemWithInfo
              key={id}
              icon={item.icon}
              name={item.name}
              disabled={item.disabled}
              info={item.info}
              onClick={() => choose(item)}
            />
          );
        }
        // A disabled item keeps its arrow but cannot open its sub-menu.
        const hasSubMenu = Boolean(item.items) && !item.disabled;
        // For a row without a sub-menu this stores `undefined`, so pointing at it closes one that
        // a neighbouring row has opened.
        const openSubMenu = (row: HTMLElement, nesting: OpenSubMenu["nesting"]) =>
          setSubMenu(hasSubMenu ? { id, row, nesting } : undefined);
        // The sub-menu is rendered as a child of its row. React follows the component tree even
        // through a portal, so a pointer that moves from the row into the sub-menu has not left
        // the row, and `onMouseLeave` does not close it.
        return (
          <MenuItem
            key={id}
            icon={item.icon}
            disabled={item.disabled}
            selected={subMenu?.id === id}
            disableRipple={Boolean(item.items)}
            aria-haspopup={item.items && "menu"}
            aria-expanded={item.items && subMenu?.id === id}
            className={cx(levelClasses.menuItem, themedMenuColors)}
            endAdornment={<EndOfRow item={item} className={levelClasses.customizedEndAdornment} />}
            onMouseEnter={({ currentTarget }) => openSubMenu(currentTarget, "pointer")}
            onMouseLeave={() => setSubMenu(undefined)}
            onKeyDown={(event) => {
              if (event.key === "ArrowRight") openSubMenu(event.currentTarget, "keyboard");
            }}
            onClick={(event) => {
              // A row that has a sub-menu and no handler only opens the sub-menu.
              if (hasSubMenu && !item.handler) return openSubMenu(event.currentTarget, "keyboard");
              // An item with both a handler and a sub-menu runs the handler and leaves the
              // sub-menu's state alone. A plain item also clears any sub-menu that is still open.
              choose(item);
              if (!item.items) setSubMenu(undefined);
            }}
          >
            <span className={cx(classes.content, levelClasses.content)}>
              <span className={classes.name}>{item.name}</span>
              {item.additionalSection}
            </span>
            {hasSubMenu && subMenu?.id === id && (
              <SubMenu
                {...shared}
                subMenu={subMenu}
                menuItems={item.items!}
                style={{ maxHeight: item.maxHeight }}
                onClose={autoClose ? onClose : undefined}
                onLeave={() => setSubMenu(undefined)}
                nestingLevel={nestingLevel + 1}
              />
            )}
          </MenuItem>
        );
      })}
    </ul>
  );
}

function EndOfRow({ item, className }: { item: MenuItemRecord; className?: string }) {
  const { classes } = useStyles();
  // The arrow takes precedence over the item's own adornment. The icon points down, and the turn
  // by -90 degrees makes it point right.
  if (item.items) return <DownArrowIcon className={classes.arrow} />;
  if (!item.endAdornment) return null;
  return (
    <span className={item.type === "customizedEndAdornment" ? className : undefined}>
      {item.endAdornment}
    </span>
  );
}

interface SubMenuProps extends Omit<ContextMenuProps, "open"> {
  subMenu: OpenSubMenu;
  onLeave: () => void;
}

function SubMenu({ subMenu: { row, nesting }, onLeave, ...menuProps }: SubMenuProps) {
  const { classes } = useStyles();
  // In a window 1200 pixels wide the limit is 950, so a row whose right edge is at 980 opens its
  // sub-menu to the left.
  const opensLeft = row.getBoundingClientRect().right > window.innerWidth - SUB_MENU_ROOM;
  // The sub-menu's far edge touches the row's near edge: when it opens to the right, its left side
  // meets the row's right side.
  const [near, far] = opensLeft ? (["left", "right"] as const) : (["right", "left"] as const);

  // Stops the key in the capture phase, so React handlers later in its path do not act on it as
  // well. The focus then returns to the row, because the sub-menu that held it is about to
  // unmount.
  const leaveByKey = (event: KeyboardEvent) => {
    if (event.key !== "ArrowLeft" && event.key !== "Escape") return;
    event.stopPropagation();
    onLeave();
    row.focus();
  };

  // `open` is constant because the sub-menu is mounted only while it is open; clearing the state
  // in `MenuRows` is what closes it.
  return (
    <ContextMenu
      {...menuProps}
      open
      nesting={nesting}
      anchorEl={row}
      anchorOrigin={{ vertical: "top", horizontal: near }}
      transformOrigin={{ vertical: "top", horizontal: far }}
      className={classes.subMenu}
      listProps={{ onKeyDownCapture: leaveByKey }}
    />
  );
}
