/**
 * Default look of a terminal; the scheme is given by its lower-case key.
 */
export const defaultFontSize = 14;
export const defaultColorScheme = "vellmar dark";
export const defaultFontFamily = "Source Code Pro";
export const minFontSize = 4;
export const maxFontSize = 40;
