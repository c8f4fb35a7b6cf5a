import type { ITheme } from "@xterm/xterm";
import type { ColorSchemeRecord } from "#shared/terminal/built-in-color-schemes.ts";

const paletteNames = ["black", "red", "green", "yellow", "blue", "magenta", "cyan", "white"] as const;
const brightNames = [
  "brightBlack",
  "brightRed",
  "brightGreen",
  "brightYellow",
  "brightBlue",
  "brightMagenta",
  "brightCyan",
  "brightWhite",
] as const;

export function toEmulatorTheme(scheme: ColorSchemeRecord): ITheme {
  const palette = [...paletteNames, ...brightNames].map((name, index) => [
    name,
    scheme.colorPaletteOverrides[index],
  ]);
  return {
    foreground: scheme.foregroundColor,
    background: scheme.backgroundColor,
    cursor: scheme.cursorColor,
    selectionBackground: scheme.selectionColor,
    ...Object.fromEntries(palette),
  };
}
