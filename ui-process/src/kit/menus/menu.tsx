import Fade from "@mui/material/Fade";
import {
  type AriaAttributes,
  type ComponentPropsWithoutRef,
  type CSSProperties,
  cloneElement,
  isValidElement,
  type KeyboardEvent,
  type ReactElement,
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { defineStyles } from "../define-styles.ts";
import { ignoreHeldEnter } from "../ignore-held-enter.ts";
import { useOutsidePress } from "../popups/open-layers.ts";
import { PositionedLayer } from "../popups/positioned-layer.tsx";
import { floatingShadow } from "../shared-rules.ts";
import { type MenuAnchor, placementOf, useAnchorPoint } from "./menu-anchor.ts";
import { focusFirstItem, moveMenuFocus } from "./menu-keys.ts";

interface ListProps {
  className?: string;
  style?: CSSProperties;
  /** Leaves the rest of the window usable while the menu is open; a press there still closes it. */
  disableBackdrop?: boolean;
  disableRestoreFocus?: boolean;
  listProps?: ComponentPropsWithoutRef<"div">;
  /** A sub-menu closes with the menu around it, and takes the focus only when the keyboard opened it. */
  nesting?: "pointer" | "keyboard";
}

interface SurfaceProps extends MenuAnchor, ListProps {
  dark?: boolean;
  disablePortal?: boolean;
  /** Milliseconds. */
  transitionDuration?: { enter: number; exit: number };
}

export interface MenuProps extends SurfaceProps {
  open?: boolean;
  onClose?: () => void;
  /** An element that opens the menu on a click; the menu then manages its own open state. */
  toggler?: ReactElement | ((open: boolean) => ReactElement);
  onOpen?: () => void;
  /** The edge of the toggler with which the menu lines up. */
  position?: "left" | "right";
  children: MenuContent;
}

type MenuContent = ReactNode | ((menu: { closeMenu: () => void }) => ReactNode);

const useStyles = defineStyles()({
  toggler: { display: "contents" },
  list: {
    minWidth: 180,
    maxWidth: 360,
    maxHeight: "calc(100vh - 16px)",
    padding: 5,
    overflowY: "auto",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--menu-bg-color, var(--card-c))",
    boxShadow: floatingShadow,
    color: "var(--text-primary)",
  },
});

/** A list of choices, anchored to an element or a point in the window. */
export function Menu({
  open,
  onClose,
  toggler,
  onOpen,
  position = "left",
  children,
  ...surfaceProps
}: MenuProps) {
  const { classes } = useStyles();
  const [togglerFrame, setTogglerFrame] = useState<HTMLElement | null>(null);
  const [isToggled, setToggled] = useState(false);
  const isOpen = open ?? isToggled;

  const closeMenu = () => {
    setToggled(false);
    onClose?.();
  };
  const toggle = () => {
    if (isOpen) return closeMenu();
    setToggled(true);
    onOpen?.();
  };

  return (
    <>
      {toggler && (
        // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: the button in it has both
        <span ref={setTogglerFrame} className={classes.toggler} onClick={toggle}>
          {drawToggler(toggler, isOpen)}
        </span>
      )}
      <MenuSurface
        anchorEl={togglerFrame?.firstElementChild}
        anchorOrigin={{ vertical: "bottom", horizontal: position }}
        transformOrigin={{ vertical: "top", horizontal: position }}
        {...surfaceProps}
        isOpen={isOpen}
        onClose={closeMenu}
      >
        {children}
      </MenuSurface>
    </>
  );
}

function drawToggler(toggler: NonNullable<MenuProps["toggler"]>, isOpen: boolean): ReactNode {
  const element = typeof toggler === "function" ? toggler(isOpen) : toggler;
  if (!isValidElement(element)) return element;
  return cloneElement(element as ReactElement<AriaAttributes>, {
    "aria-haspopup": "menu",
    "aria-expanded": isOpen,
  });
}

interface OpenState {
  isOpen: boolean;
  onClose: () => void;
  children: MenuContent;
}

function MenuSurface({
  isOpen,
  dark,
  disablePortal,
  transitionDuration = { enter: 100, exit: 75 },
  anchorEl,
  anchorReference,
  anchorPosition,
  anchorOrigin,
  transformOrigin = { vertical: "top", horizontal: "left" },
  ...listProps
}: SurfaceProps & OpenState) {
  const anchor = useAnchorPoint({ anchorEl, anchorReference, anchorPosition, anchorOrigin });
  if (!anchor) return null;

  const layer = (
    <PositionedLayer
      anchor={anchor}
      position={{ placement: placementOf(transformOrigin), windowMargin: 8 }}
      disablePortal={disablePortal}
      className={dark ? "vellmar-dark-theme" : undefined}
    >
      <MenuList {...listProps} isOpen={isOpen} anchorEl={anchorEl} />
    </PositionedLayer>
  );
  if (!transitionDuration.enter && !transitionDuration.exit) return isOpen && layer;
  return (
    <Fade in={isOpen} timeout={transitionDuration} mountOnEnter unmountOnExit>
      {layer}
    </Fade>
  );
}

/** Events in a menu must not reach the parent row of a sub-menu, or the dialog around a menu. */
const stopHere = (event: { stopPropagation(): void }) => event.stopPropagation();

function MenuList({
  isOpen,
  onClose,
  anchorEl,
  className,
  style,
  disableBackdrop,
  disableRestoreFocus,
  listProps,
  nesting,
  children,
}: ListProps & OpenState & Pick<MenuAnchor, "anchorEl">) {
  const { classes, cx } = useStyles();
  const list = useRef<HTMLDivElement>(null);
  useMenuFocus(list, { isOpen, nesting, disableRestoreFocus });
  useOutsidePress(list, {
    isActive: isOpen && !nesting,
    onPress: onClose,
    // A press on the anchor closes the menu, and the resulting click must not open it again.
    letsThrough: (target) => Boolean(disableBackdrop) && !anchorEl?.contains(target),
  });

  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation();
    if (event.key === "Escape" || event.key === "Tab") {
      event.preventDefault();
      onClose();
    } else {
      moveMenuFocus(event, list.current!);
    }
  };

  return (
    <div
      tabIndex={-1}
      role="menu"
      // The key that has opened the menu must not choose its first item, too.
      onKeyDownCapture={ignoreHeldEnter}
      {...listProps}
      ref={list}
      style={style}
      className={cx(classes.list, className, listProps?.className)}
      onKeyDown={onKeyDown}
      onClick={stopHere}
      onMouseDown={stopHere}
      onContextMenu={stopHere}
      onFocus={stopHere}
      onBlur={stopHere}
      // The pointer takes over from the keyboard, so that only one row is highlighted.
      onMouseMove={() => {
        if (list.current !== document.activeElement && list.current?.contains(document.activeElement)) {
          list.current.focus({ preventScroll: true });
        }
      }}
    >
      {typeof children === "function" ? children({ closeMenu: onClose }) : children}
    </div>
  );
}

function useMenuFocus(
  list: RefObject<HTMLElement | null>,
  {
    isOpen,
    nesting,
    disableRestoreFocus,
  }: Pick<ListProps, "nesting" | "disableRestoreFocus"> & { isOpen: boolean },
): void {
  const opener = useRef<HTMLElement | null>(null);
  useLayoutEffect(() => {
    const menu = list.current;
    if (!isOpen || !menu || nesting === "pointer") return;
    opener.current = document.activeElement as HTMLElement | null;
    const isKeyboardUsed =
      opener.current?.matches(":focus-visible") && opener.current.matches("button, [role]");
    if (isKeyboardUsed || nesting === "keyboard") focusFirstItem(menu);
    else menu.focus({ preventScroll: true });
  }, [list, isOpen, nesting]);

  // Not in a layout effect: React ends its update by giving the focus back to the menu that fades out.
  useEffect(() => {
    if (!isOpen || nesting || disableRestoreFocus) return;
    return () => {
      // Do not restore the focus if another element has taken it meanwhile.
      const { activeElement } = document;
      if (activeElement === document.body || activeElement?.closest('[role="menu"]')) {
        opener.current?.focus({ preventScroll: true });
      }
    };
  }, [isOpen, nesting, disableRestoreFocus]);
}
