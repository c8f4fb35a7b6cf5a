/*
 * Builds a single class that redefines the kit's CSS custom properties from the terminal theme's
 * colours, and exports its name. Custom properties are inherited, so whatever is drawn inside an
 * element with this class picks up the values unless something nearer sets its own. The class is
 * made once, when the module loads, and not per component.
 */
import { themeColors } from "../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../kit/define-styles.ts";

const { backgroundColor, foregroundColor, uiColor, uiColorA10, uiColorA15, uiColorA25, uiColorA50 } =
  themeColors;
/**
 * One part UI colour to nine parts background: white on black gives about rgb(26, 26, 26), a
 * surface just distinguishable from what lies behind it.
 */
const raised = `color-mix(in srgb, ${uiColor} 10%, ${backgroundColor})`;

const useStyles = defineStyles()({
  look: {
    "--text-primary": foregroundColor,
    "--text-secondary": uiColor,
    "--text-disabled": uiColorA50,
    "--c-title": foregroundColor,
    "--main-color": foregroundColor,
    "--main-bg": backgroundColor,
    "--main-side-bg": backgroundColor,
    "--main-form-bg": backgroundColor,
    "--foreground": raised,
    "--card-a": raised,
    "--card-b": backgroundColor,
    "--card-c": raised,
    "--surface-base": backgroundColor,
    "--surface-lowest": raised,
    "--surface-high": raised,
    "--surface-highest": raised,
    "--surface-hover-basic": uiColorA10,
    "--surface-additional-basic": uiColorA15,
    "--row-highlighted": uiColorA15,
    "--border-light": uiColorA15,
    "--border-basic": uiColorA25,
    "--border-strong": uiColorA50,
    "--button-regular-light": uiColorA15,
    "--button-disabled": uiColorA10,
    "--form-header-border": uiColorA15,
    "--form-input-color": uiColor,
    "--form-input-text-color": foregroundColor,
    "--form-disabled-input-color": uiColorA50,
    "--list-hover": uiColorA15,
    "--list-select": uiColorA25,
    color: foregroundColor,
    // The dark theme sets this colour on every element.
    "&& *": { "--scrollbar-thumb-color": uiColorA25 },
  },
});

/** Inside a terminal's colours, this class draws the kit's fields, cards and buttons in those colours. */
export const terminalLook = useStyles().classes.look;
