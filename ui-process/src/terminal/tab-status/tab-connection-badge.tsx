/*
 * Turns the state of a tab's connections into at most one small dot over the icon it wraps.
 * `getTabBadgeVariant` chooses the variant, and its name then serves both as the class that
 * colours the dot and as the value of `data-badge`.
 */
import type { ReactNode } from "react";
import type { ConnectionProcess } from "#shared/state/terminal-record.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import type { TabConnectionStatus } from "./tab-connection-status.ts";

type BadgeVariant = "primary" | "secondary" | "error";

/** The colour of the dot on a tab's icon; none while the tab needs no attention. */
function getTabBadgeVariant({
  connectionProcess = "connecting",
  hasMultiplayerNotification = false,
  hasUnreadOutput = false,
}: Partial<TabConnectionStatus>): BadgeVariant | undefined {
  // The connection comes first: a notification or unread output counts only once it has succeeded.
  // There a notification hides unread output, so a tab with both gets "secondary".
  const variants: Record<ConnectionProcess, BadgeVariant | undefined> = {
    error: "error",
    blocked: "secondary",
    connecting: undefined,
    succeeded: hasMultiplayerNotification ? "secondary" : hasUnreadOutput ? "primary" : undefined,
  };
  return variants[connectionProcess];
}

/**
 * The dot lets pointer events through, so the icon below stays clickable to its edge. In a
 * `moreButton` it fades while the button is hovered, and `data-badge` is how that rule finds it.
 */
const useStyles = defineStyles()({
  root: { position: "relative", display: "inline-flex", flexShrink: 0 },
  moreButton: {
    width: 30,
    height: 30,
    "&:hover > [data-badge]": { opacity: 0 },
  },
  dot: {
    position: "absolute",
    top: -2,
    right: -2,
    width: 6,
    height: 6,
    borderRadius: "50%",
    pointerEvents: "none",
    transition: "opacity 0.15s",
  },
  moreButtonDot: { top: 4, right: 4 },
  primary: { background: "var(--info-mark-color, var(--universal-informative))" },
  secondary: { background: "var(--warning-mark-color, var(--universal-warning))" },
  error: { background: "var(--critical-mark-color, var(--universal-danger))" },
});

/**
 * Any part of the status may be missing; without a `connectionProcess` the tab counts as
 * connecting and has no dot.
 */
interface TabConnectionBadgeProps extends Partial<TabConnectionStatus> {
  children: ReactNode;
  className?: string;
  variant?: "default" | "moreButton";
}

/** Puts a dot on an icon when something behind its tab wants the user's attention. */
export function TabConnectionBadge({
  children,
  className,
  variant = "default",
  ...status
}: TabConnectionBadgeProps) {
  const { classes, cx } = useStyles();
  const color = getTabBadgeVariant(status);
  const isMoreButton = variant === "moreButton";
  return (
    <span className={cx(classes.root, isMoreButton && classes.moreButton, className)}>
      {children}
      {color && (
        <span
          data-badge={color}
          className={cx(classes.dot, isMoreButton && classes.moreButtonDot, classes[color])}
        />
      )}
    </span>
  );
}
