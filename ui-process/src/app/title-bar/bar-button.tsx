/*
 * Gives the tab bar its icon buttons and the thin line that separates them, in colours that follow
 * the adaptive tokens. The button is a `TabControl` whose size comes from the same constant as the
 * bar's width calculations.
 */
import type { ComponentProps } from "react";
import { adaptiveTerminalColorsTokens, terminalTabTokens } from "../../kit/colors/adaptive-colors.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { TabControl } from "../../tabs/tab-control.tsx";
import { END_BUTTON_SIZE } from "./tab-widths.ts";

const { tabButtonIcon, tabButtonIconHover, tabButtonIconBackgroundHover } = adaptiveTerminalColorsTokens;

const useStyles = defineStyles()({
  button: {
    "--tab-control-size": `${END_BUTTON_SIZE}px`,
    borderRadius: "var(--corner-radius-small-medium)",
    color: tabButtonIcon.value,
    "&:hover": { background: tabButtonIconBackgroundHover.value, color: tabButtonIconHover.value },
  },
  divider: {
    flexShrink: 0,
    width: 1,
    height: 20,
    background: terminalTabTokens.backgroundColorSelected.value,
  },
});

/** An icon button of the tab bar. */
export function BarButton(props: Omit<ComponentProps<typeof TabControl>, "className">) {
  // The class comes after the spread, and the props type leaves `className` out, so a caller can't
  // replace these styles.
  return <TabControl {...props} className={useStyles().classes.button} />;
}

export const BarDivider = () => <span className={useStyles().classes.divider} />;
