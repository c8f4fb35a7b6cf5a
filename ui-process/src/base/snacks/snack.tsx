import { type ComponentPropsWithRef, type ReactNode, useEffect, useMemo } from "react";
import { CloseButton } from "../../kit/buttons/close-button.tsx";
import { themeColors } from "../../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { floatingShadow } from "../../kit/shared-rules.ts";

/** A screen that has buttons in the notices' corner gives them this `anchor-name`, and the notices stand above them. */
export const NOTICES_ANCHOR = "--below-notices";

/** "adaptive" takes the colours of the terminal that the window shows. */
export type SnackColorMode = "main" | "adaptive";

interface SnackProps extends ComponentPropsWithRef<"div"> {
  /** Milliseconds after which it closes itself; without this it stays open. */
  remaining?: number;
  /** Called when the close button is pressed or the time is up. */
  onClose: (reason: "button" | "timeout") => void;
  colorMode?: SnackColorMode;
  /** An icon or a countdown before the text. */
  start?: ReactNode;
  /** Buttons below the text. */
  actions?: ReactNode;
}

const useStyles = defineStyles()({
  snack: {
    display: "flex",
    alignItems: "flex-start",
    gap: 12,
    width: 360,
    padding: 15,
    borderRadius: "var(--corner-radius-large)",
    background: "var(--card-c)",
    boxShadow: floatingShadow,
    color: "var(--text-primary)",
    fontSize: 14,
    lineHeight: "21px",
  },
  adaptive: {
    background: `color-mix(in srgb, ${themeColors.backgroundColor}, ${themeColors.foregroundColor} 8%)`,
    boxShadow: `0 0 0 1px ${themeColors.uiColorA20}, 0 5px 20px rgb(0 0 0 / 15%)`,
    color: themeColors.foregroundColor,
    // For the buttons in it.
    "--text-primary": themeColors.foregroundColor,
    "--button-regular-light": themeColors.uiColorA20,
  },
  start: {
    display: "flex",
    flexShrink: 0,
    alignItems: "center",
    justifyContent: "center",
    width: 24,
    minHeight: 21,
  },
  text: { flex: 1, minWidth: 0, overflowWrap: "anywhere" },
  actions: { display: "flex", flexWrap: "wrap", gap: 10, marginTop: 10 },
  // Centres the close icon on the first line.
  close: { flexShrink: 0, margin: "-1px -4px -2px 0" },
});

/** A notice in the corner. */
export function Snack({
  remaining,
  onClose,
  colorMode = "main",
  start,
  actions,
  className,
  children,
  ...frameProps
}: SnackProps) {
  const { classes, cx } = useStyles();
  useEffect(() => {
    if (remaining === undefined) return;
    const timer = setTimeout(() => onClose("timeout"), remaining);
    return () => clearTimeout(timer);
  }, [remaining]);
  return (
    <div
      role="status"
      {...frameProps}
      className={cx(classes.snack, colorMode === "adaptive" && classes.adaptive, className)}
    >
      {start && <span className={classes.start}>{start}</span>}
      <div className={classes.text}>
        {children}
        {actions && <div className={classes.actions}>{actions}</div>}
      </div>
      <CloseButton size="small" className={classes.close} onClick={() => onClose("button")} />
    </div>
  );
}

/** The time that a notice has left when it is rendered, which may be long after it was created. */
export function useRemainingTime({ createdAt, timer }: { createdAt: Date; timer?: number }) {
  return useMemo(
    () => timer && Math.min(Math.max(createdAt.getTime() + timer - Date.now(), 1), timer),
    [createdAt, timer],
  );
}
