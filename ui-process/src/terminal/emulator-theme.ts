/*
 * Turns a colour scheme into the theme object that the emulator takes.
 */
import type { ITheme } from "@xterm/xterm";
import type { ColorSchemeRecord } from "#shared/terminal/built-in-color-schemes.ts";
import { paletteOverridesNames } from "#shared/terminal/color-schemes.ts";

export function toEmulatorTheme(scheme: ColorSchemeRecord): ITheme {
  // Names and colours are matched by position alone, so the order of both lists matters.
  const palette = paletteOverridesNames.map((name, index) => [name, scheme.colorPaletteOverrides[index]]);
  return {
    foreground: scheme.foregroundColor,
    background: scheme.backgroundColor,
    cursor: scheme.cursorColor,
    selectionBackground: scheme.selectionColor,
    ...Object.fromEntries(palette),
  };
}
