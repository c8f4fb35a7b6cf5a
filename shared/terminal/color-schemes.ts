import { builtInColorSchemes, type ColorSchemeRecord } from "./built-in-color-schemes.ts";
import { defaultColorScheme, maxFontSize, minFontSize } from "./defaults.ts";
import { fontFamilies } from "./fonts.ts";

/** Not a scheme, but the choice to follow the window's theme with the default dark or light scheme. */
const AUTO_SCHEME = "auto";
const defaultLightColorScheme = "vellmar light";

/** The entries of a scheme's palette, in its order. */
export const paletteOverridesNames = [
  "black",
  "red",
  "green",
  "yellow",
  "blue",
  "magenta",
  "cyan",
  "white",
  "brightBlack",
  "brightRed",
  "brightGreen",
  "brightYellow",
  "brightBlue",
  "brightMagenta",
  "brightCyan",
  "brightWhite",
] as const;

/** The key under which a scheme is stored and looked up. */
export const getColorSchemeName = ({ name }: Pick<ColorSchemeRecord, "name">): string => name.toLowerCase();

/** By key, in the order of the table. Without a prototype, so that no name finds anything but a scheme. */
const schemeMap: Readonly<Record<string, ColorSchemeRecord>> = Object.freeze(
  Object.assign(
    Object.create(null),
    Object.fromEntries(builtInColorSchemes.map((scheme) => [getColorSchemeName(scheme), scheme])),
  ),
);

/** Knows the schemes by name, and the fonts and sizes that go with them. */
class ColorScheme {
  /**
   * Always returns a scheme. "auto" only works as the fallback for a missing name, so pass it that way to get a
   * terminal that follows the window.
   */
  get(
    name: string | null | undefined,
    fallback: string | null | undefined,
    isDark: boolean,
  ): ColorSchemeRecord {
    if (!name && fallback === AUTO_SCHEME) return this.getAutoScheme(isDark);
    return (
      schemeMap[name?.toLowerCase() ?? ""] ?? schemeMap[fallback ?? ""] ?? schemeMap[defaultColorScheme]!
    );
  }

  getAutoScheme(isDark: boolean): ColorSchemeRecord {
    return schemeMap[isDark ? defaultColorScheme : defaultLightColorScheme]!;
  }

  getMinFontSize(): number {
    return minFontSize;
  }

  getMaxFontSize(): number {
    return maxFontSize;
  }

  getFontFamilies(): readonly string[] {
    return fontFamilies;
  }

  getAllSchemeObjects(): Readonly<Record<string, ColorSchemeRecord>> {
    return schemeMap;
  }

  isValidColorSchemeName(name: string | null | undefined): boolean {
    return name === AUTO_SCHEME || isColorSchemeName(name);
  }
}

export const colorSchemes = new ColorScheme();

/** An unknown name gives the default scheme. */
export const safeGetColorScheme = (name: string): ColorSchemeRecord => colorSchemes.get(name, null, true);

/** Whether the name is exactly a scheme's key; "auto" is not one. */
export function isColorSchemeName(name: string | null | undefined): boolean {
  return typeof name === "string" && name in schemeMap;
}

/** The display name of a scheme; undefined for "auto" and for unknown keys. */
export function terminalColorName(key: string | null | undefined): string | undefined {
  return schemeMap[key ?? ""]?.name;
}
