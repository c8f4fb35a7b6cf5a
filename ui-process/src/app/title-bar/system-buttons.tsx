/*
 * Draws the window's own control buttons from a list of actions, each of which pairs a type with
 * its event handlers. The type picks the label and the icon; what a button does is left to the
 * handlers that come with it. Whether the window is maximized is read by CSS from a class on the
 * body, so no component has to render again when that changes.
 */
import type { ButtonHTMLAttributes, ReactNode } from "react";
import { IconButton } from "../../kit/buttons/icon-button.tsx";
import { adaptiveTerminalColorsTokens } from "../../kit/colors/adaptive-colors.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { createIcon } from "../../kit/icons/create-icon.tsx";
import { CloseIcon } from "../../kit/icons/interface-icons.tsx";
import { MenuIcon } from "../navigation/navigation-icons.tsx";
import { adaptiveSystemTopBarColorTokens } from "./system-top-bar-colors.ts";

export type SystemActionType = "context-menu" | "minimize" | "maximize" | "unmaximize" | "close";

export interface TopBarAction {
  actionType: SystemActionType;
  /**
   * Limited to four handlers, so spreading them onto the button can't replace its label or class.
   */
  buttonCallbacks: Pick<
    ButtonHTMLAttributes<HTMLButtonElement>,
    "onClick" | "onMouseDown" | "onFocus" | "onDoubleClick"
  >;
}

/** The stroke is as thin as that of the close icon. */
const createWindowIcon = (name: string, path: string) =>
  createIcon(
    name,
    { width: 10, height: 10, stroke: "currentColor", strokeWidth: 1.5, strokeLinecap: "round" },
    <path d={path} strokeLinejoin="round" />,
  );

const MinimizeIcon = createWindowIcon("MinimizeIcon", "M1 5.25h8");
/**
 * The square runs from 0.75 to 9.25. Half of the 1.5 stroke lies outside the path, so the drawing
 * fills the box of 10 exactly, with nothing cut off.
 */
const MaximizeIcon = createWindowIcon("MaximizeIcon", "M.75.75h8.5v8.5H.75z");
/**
 * A whole square in front, and the two visible edges of one behind it.
 */
const RestoreIcon = createWindowIcon("RestoreIcon", "M.75 3.25h6v6h-6zM3.25.75h6v6");

const { systemButtonIconColor, systemButtonIconColorHover } = adaptiveSystemTopBarColorTokens;

const useStyles = defineStyles()({
  controls: { display: "flex", alignItems: "center", gap: 5 },
  button: {
    color: systemButtonIconColor.value,
    "&:hover, &:focus-visible": {
      background: adaptiveTerminalColorsTokens.tabButtonIconBackgroundHover.value,
      color: systemButtonIconColorHover.value,
    },
  },
  menu: { width: 16, height: 16 },
  mark: { width: 10, height: 10 },
  maximize: { ".full-screen &": { display: "none" } },
  restore: { "body:not(.full-screen) &": { display: "none" } },
});

/**
 * "maximize" and "unmaximize" share a label, so the button's accessible name stays the same when
 * the window changes state.
 */
const labels: Record<SystemActionType, string> = {
  "context-menu": "Menu",
  minimize: "Minimize",
  maximize: "Maximize",
  unmaximize: "Maximize",
  close: "Close window",
};

interface SystemButtonProps extends TopBarAction {
  className?: string;
}

/** A window control button, for windows without a system frame. */
function SystemButton({ actionType, buttonCallbacks, className }: SystemButtonProps) {
  const { classes, cx } = useStyles();
  // Both marks are rendered and the `full-screen` class hides one of them, which is why the two
  // action types can share this element.
  const toggle = (
    <>
      <MaximizeIcon className={classes.maximize} />
      <RestoreIcon className={classes.restore} />
    </>
  );
  const icons: Record<SystemActionType, ReactNode> = {
    "context-menu": <MenuIcon className={classes.menu} />,
    minimize: <MinimizeIcon className={classes.mark} />,
    maximize: toggle,
    unmaximize: toggle,
    close: <CloseIcon className={classes.mark} />,
  };
  return (
    <IconButton
      aria-label={labels[actionType]}
      size="medium"
      disableRipple
      disableHover
      className={cx(classes.button, className)}
      {...buttonCallbacks}
    >
      {icons[actionType]}
    </IconButton>
  );
}

/**
 * The action type is the key, so a list may hold each type only once.
 */
export function SystemControls({ actions, className }: { actions: TopBarAction[]; className?: string }) {
  const { classes, cx } = useStyles();
  return (
    <div className={cx(classes.controls, className)}>
      {actions.map((action) => (
        <SystemButton key={action.actionType} {...action} />
      ))}
    </div>
  );
}
