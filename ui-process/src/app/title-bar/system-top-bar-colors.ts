/*
 * Sets the colours of the window's own buttons through two CSS variables, which the buttons read
 * by their tokens. One hook picks the class for what the tabs context says is on show; the other
 * returns the plain theme colours while a dialog is open, for the caller to add on top.
 */
import { hasOpenedDialogsSelector } from "#shared/state/dialogs.ts";
import { useSelectorWithWindowId } from "../../base/window/use-selector-with-window-id.ts";
import type { ThemeColorsState } from "../../kit/colors/adaptive-colors.ts";
import { buildColor } from "../../kit/colors/build-color.ts";
import { themeColors, useTerminalThemeColorsContext } from "../../kit/colors/terminal-theme-colors.tsx";
import { cx, defineStyles } from "../../kit/define-styles.ts";
import { inDark } from "../../kit/shared-rules.ts";
import { useTerminalTabsContext } from "./terminal-tabs-context.ts";

/** Colours of the window's own buttons. */
export const adaptiveSystemTopBarColorTokens = {
  systemButtonIconColor: buildColor("--system-button-icon-color"),
  systemButtonIconColorHover: buildColor("--system-button-icon-color-hover"),
};

/**
 * Uses the variable names as property keys, so applying the class defines the variables for the
 * elements inside it.
 */
const colors = (icon: string, hover: string) => ({
  [adaptiveSystemTopBarColorTokens.systemButtonIconColor.name]: icon,
  [adaptiveSystemTopBarColorTokens.systemButtonIconColorHover.name]: hover,
});
const ofTheme = colors("var(--text-secondary)", "var(--text-primary)");
const ofTerminal = colors(themeColors.uiColor, themeColors.foregroundColor);

/**
 * `satisfies` demands a rule for each theme state, as the hook below looks the class up by that
 * state. The terminal repeats its colours for dark mode, so they are the same in both modes.
 */
const useStyles = defineStyles<void>()({
  root: ofTheme,
  terminal: { ...ofTerminal, [inDark]: ofTerminal },
  vaultTab: ofTheme,
  connectionFlow: ofTheme,
} satisfies Record<ThemeColorsState, object>);

/** The class that gives the window's buttons the colours of what the window shows. */
export function useAdaptiveSystemTopBarColor(): string {
  const { classes } = useStyles();
  const { terminalColors } = useTerminalThemeColorsContext();
  return cx(terminalColors, classes[useTerminalTabsContext().themeColorsState]);
}

/** Overrides those colours while a dialog is open; undefined otherwise. */
export function useSystemTopBarColorOverDialog(): string | undefined {
  const { classes } = useStyles();
  return useSelectorWithWindowId(hasOpenedDialogsSelector) ? classes.root : undefined;
}
