/*
 * Gives the panel beside a terminal its own set of CSS variables, all derived from the terminal's
 * colour scheme. One table drives both sides: the tokens that components read and the class that
 * declares the values. The hook joins that class with the current terminal's colours, which the
 * values depend on.
 */
import { cx, defineStyles } from "../define-styles.ts";
import { buildColor, type ColorToken } from "./build-color.ts";
import { themeColors, useTerminalThemeColorsContext } from "./terminal-theme-colors.tsx";

const { foregroundColor, foregroundColorA10, foregroundColorA20 } = themeColors;
const { uiColor, uiColorA05, uiColorA10, uiColorA15, uiColorA50 } = themeColors;

/** Each colour of the panel beside a terminal, and what it is taken from in the terminal's scheme. */
const sources = {
  progressSpinnerColor: foregroundColor,
  dividerColor: uiColorA10,
  iconColor: uiColor,
  iconColorActive: foregroundColor,
  iconColorHover: foregroundColor,
  iconBackgroundColor: "transparent",
  iconBackgroundColorActive: foregroundColorA20,
  iconBackgroundColorHover: foregroundColorA10,
  buttonColor: uiColor,
  buttonBackgroundColor: uiColorA10,
  buttonColorDisabled: uiColorA10,
  buttonBackgroundColorDisabled: uiColorA10,
  buttonColorHover: foregroundColor,
  buttonBackgroundColorHover: uiColorA10,
  searchColor: foregroundColor,
  searchBackgroundColor: uiColorA10,
  searchIconColor: uiColor,
  searchPlaceholderColor: uiColor,
  listItemPlaceholderColor: uiColor,
  listItemBackgroundColor: "transparent",
  listItemColorActive: foregroundColor,
  listItemColor: uiColor,
  listItemSubtitleColorActive: foregroundColor,
  listItemSubtitleColor: uiColor,
  listItemBackgroundColorHover: uiColorA10,
  listItemColorHover: foregroundColor,
  listItemSubtitleColorHover: foregroundColor,
  listItemBackgroundColorActive: uiColorA05,
  listSectionBackgroundColor: uiColorA10,
  listSectionColor: uiColor,
  listSectionSubtitleColor: uiColor,
  listSectionColorHover: foregroundColor,
  listSectionSubtitleColorHover: foregroundColor,
  inputTextColor: uiColor,
  inputActiveTextColor: foregroundColor,
  inputBorderColor: uiColorA15,
  inputHoverColor: uiColorA50,
};

/**
 * Puts a hyphen before each capital and lowers it: `iconColorHover` becomes `--icon-color-hover`.
 * Names must therefore start with a small letter and differ in more than case.
 */
const propertyOf = (name: string) => `--${name.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)}`;

/**
 * Built from the keys of `sources`, so a colour added there gets its token and its declaration
 * together. The cast brings back the key names for type checking.
 */
export const sidePanelTokens = Object.fromEntries(
  Object.keys(sources).map((name) => [name, buildColor(propertyOf(name))]),
) as Record<keyof typeof sources, ColorToken>;

/**
 * Uses `propertyOf` as the tokens do, which keeps declared and read names equal.
 * `--progress-spinner-color` is also declared in `adaptive-colors.ts`; inside the panel, this
 * nearer value applies.
 */
const useStyles = defineStyles()({
  main: Object.fromEntries(Object.entries(sources).map(([name, value]) => [propertyOf(name), value])),
});

/** The classes that colour a side panel; use them inside a terminal's colours. */
export const sidePanelTerminalClasses = useStyles().classes;

/** The class for a panel beside the terminal that the window shows. */
export function useSidePanelColors(): string {
  const { terminalColors } = useTerminalThemeColorsContext();
  // Both classes go on one element, because `main` only refers to the terminal's variables and
  // sets none of them.
  return cx(terminalColors, sidePanelTerminalClasses.main);
}
