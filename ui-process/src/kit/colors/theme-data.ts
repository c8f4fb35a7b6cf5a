/*
 * Flattens a terminal's colour scheme into the separately named colours of a preview card, which
 * then need not know the order of the palette.
 */
import type { ColorSchemeRecord } from "#shared/terminal/built-in-color-schemes.ts";
import { getColorSchemeName } from "#shared/terminal/color-schemes.ts";

/** What a preview card of a terminal's colour scheme needs. */
export interface ThemeData {
  /** The name under which the scheme is registered. */
  schemeName: string;
  themeTitle: string;
  backgroundColor: string;
  cursorColor: string;
  defaultTextColor: string;
  selectionColor: string;
  redColor: string;
  greenColor: string;
  yellowColor: string;
  blueColor: string;
  magentaColor: string;
  cyanColor: string;
}

export function mapSchemeToThemeData(scheme: Omit<ColorSchemeRecord, "app">): ThemeData {
  // Entry 0 is skipped, and entries 1 to 6 are taken in this order. The palette must be an array
  // of at least seven colours, since neither the cast nor the `!` below checks anything at run
  // time.
  const [, red, green, yellow, blue, magenta, cyan] = scheme.colorPaletteOverrides as string[];
  return {
    schemeName: getColorSchemeName(scheme),
    themeTitle: scheme.name,
    backgroundColor: scheme.backgroundColor,
    cursorColor: scheme.cursorColor,
    defaultTextColor: scheme.foregroundColor,
    selectionColor: scheme.selectionColor,
    redColor: red!,
    greenColor: green!,
    yellowColor: yellow!,
    blueColor: blue!,
    magentaColor: magenta!,
    cyanColor: cyan!,
  };
}
