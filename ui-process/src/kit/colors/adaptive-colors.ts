/*
 * Defines the CSS variables that colour the tabs and the window's buttons, and the classes that
 * give them values for each surface. Consumers read a token's `value`, while the classes here
 * declare its `name`, so both come from one table. `root` supplies a full set of defaults, and a
 * surface class replaces only what differs. Many values refer to the tab variables, so they follow
 * whichever tab colours the surface has put on the same element.
 */
import { defineStyles } from "../define-styles.ts";
import { inDark } from "../shared-rules.ts";
import { buildColor, type ColorToken } from "./build-color.ts";
import { themeColors } from "./terminal-theme-colors.tsx";

/** The surfaces that can be behind the tab strip and the window's buttons. */
export type ThemeColorsState = "root" | "terminal" | "vaultTab" | "connectionFlow";

/** Colours of the tabs, by surface. */
const tabColors = {
  textColor: "--tab-text-color",
  textColorSelected: "--tab-text-color-selected",
  backgroundColorHover: "--tab-background-color-hover",
  backgroundColorSelected: "--tab-background-color-selected",
};

/**
 * `textColor`, for example, becomes the name `--tab-text-color` with the value
 * `var(--tab-text-color)`.
 */
export const terminalTabTokens = toTokens(tabColors);

/**
 * Shared by the three surfaces that take their colours from the app's theme.
 */
const appTab = {
  textColor: "var(--text-secondary)",
  textColorSelected: "var(--text-primary)",
  backgroundColorHover: "var(--surface-hover-basic)",
  backgroundColorSelected: "var(--surface-additional-basic)",
};

/**
 * The record type demands an entry for each surface, so a new one cannot be added without its tab
 * colours.
 */
const tabColorsBySurface: Record<ThemeColorsState, typeof tabColors> = {
  root: appTab,
  vaultTab: appTab,
  connectionFlow: appTab,
  terminal: {
    textColor: themeColors.uiColor,
    textColorSelected: themeColors.foregroundColor,
    backgroundColorHover: themeColors.uiColorA10,
    backgroundColorSelected: themeColors.uiColorA20,
  },
};

/** Colours for elements on a surface whose colour does not come from the theme. */
export const adaptiveTerminalColorsTokens = toTokens({
  systemIconColor: "--system-icon-color",
  macButtonBackground: "--mac-button-background",
  closeButtonText: "--close-button-text",
  closeButtonTextHover: "--close-button-text-hover",
  closeButtonTextSelected: "--close-button-text-selected",
  closeButtonBackground: "--close-button-background",
  closeButtonBackgroundSelected: "--close-button-background-selected",
  progressSpinnerColor: "--progress-spinner-color",
  tabButtonIcon: "--tab-button-icon",
  tabButtonIconHover: "--tab-button-icon-hover",
  tabButtonIconBackgroundHover: "--tab-button-icon-background-hover",
});

/**
 * A function declaration, so that the constants above can call it while the module loads. The cast
 * restores the key names, which `Object.fromEntries` loses.
 */
function toTokens<Name extends string>(properties: Record<Name, string>) {
  return Object.fromEntries(
    Object.entries<string>(properties).map(([name, property]) => [name, buildColor(property)]),
  ) as Record<Name, ColorToken>;
}

/**
 * Partial, because a surface states only the values it changes.
 */
type TokenValues = Partial<Record<keyof typeof adaptiveTerminalColorsTokens, string>>;

/**
 * Turns token names into the properties to declare: `closeButtonText` becomes the key
 * `--close-button-text`. Names left out are not declared, so the value from `root` stays in force.
 */
const declare = (values: TokenValues) =>
  Object.fromEntries(
    Object.entries(values).map(([name, value]) => [
      adaptiveTerminalColorsTokens[name as keyof TokenValues].name,
      value,
    ]),
  );

/**
 * Does for the tab colours what `declare` does for the others, but always writes all four, so no
 * tab colour of another surface remains.
 */
const convertAllToCSSVariables = (surface: ThemeColorsState) =>
  Object.fromEntries(
    Object.entries(tabColorsBySurface[surface]).map(([name, value]) => [
      terminalTabTokens[name as keyof typeof tabColors].name,
      value,
    ]),
  );

/**
 * Gives neutral tints one name for light and dark surroundings. With "white", `--monochrome-a15`
 * is `var(--white-a15)`; the `light` class points the same four names at black.
 */
const monochrome = (color: "black" | "white") =>
  Object.fromEntries(
    ["a05", "a10", "a15", "a20"].map((step) => [`--monochrome-${step}`, `var(--${color}-${step})`]),
  );

/**
 * Kept as a constant because both theme branches of the `terminal` class declare it.
 */
const terminal = {
  closeButtonBackground: themeColors.uiColorA10,
  progressSpinnerColor: themeColors.foregroundColor,
  tabButtonIcon: terminalTabTokens.textColor.value,
  tabButtonIconHover: terminalTabTokens.textColorSelected.value,
  tabButtonIconBackgroundHover: themeColors.uiColorA20,
};

/**
 * The part that is the same in both themes; only the spinner's colour differs. The background here
 * follows `light` through `--monochrome-a15`, and a selected close button keeps the background it
 * has unselected.
 */
const connectionFlow = {
  macButtonBackground: "var(--monochrome-a15)",
  closeButtonTextSelected: terminalTabTokens.textColorSelected.value,
  closeButtonBackgroundSelected: adaptiveTerminalColorsTokens.closeButtonBackground.value,
};

/**
 * Only two values of `root` change in the dark theme. The rest either adapt through the variables
 * they refer to or are the same in both.
 */
const useStyles = defineStyles()({
  root: {
    ...convertAllToCSSVariables("root"),
    ...monochrome("white"),
    ...declare({
      systemIconColor: terminalTabTokens.textColor.value,
      macButtonBackground: terminalTabTokens.backgroundColorHover.value,
      closeButtonText: terminalTabTokens.textColor.value,
      closeButtonTextHover: terminalTabTokens.textColorSelected.value,
      closeButtonTextSelected: terminalTabTokens.textColorSelected.value,
      closeButtonBackground: "var(--dark-grey-1-a20)",
      closeButtonBackgroundSelected: themeColors.foregroundColorA10,
      progressSpinnerColor: "var(--button-accent)",
      tabButtonIcon: "var(--text-secondary)",
      tabButtonIconHover: "var(--text-primary)",
      tabButtonIconBackgroundHover: "var(--black-a05)",
    }),
    [inDark]: declare({
      closeButtonBackground: "var(--white-a15)",
      tabButtonIconBackgroundHover: "var(--white-a05)",
    }),
  },
  light: monochrome("black"),
  // Repeated for the dark theme, or the dark values of "root" would win as the more specific ones.
  terminal: {
    ...convertAllToCSSVariables("terminal"),
    ...declare(terminal),
    [inDark]: declare(terminal),
  },
  vaultTab: convertAllToCSSVariables("vaultTab"),
  connectionFlow: {
    ...convertAllToCSSVariables("connectionFlow"),
    ...declare({ ...connectionFlow, progressSpinnerColor: "var(--dark-grey-4)" }),
    [inDark]: declare({ ...connectionFlow, progressSpinnerColor: "var(--green)" }),
  },
});

/** Combine these with `cx` in the order root, terminal colours, surface, light, on an ancestor of the consumers. */
export const adaptiveTerminalColorsClasses = useStyles().classes;
