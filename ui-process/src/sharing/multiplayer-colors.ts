/*
 * Derives the sharing colors from a terminal's color scheme: the hook yields CSS variables for an
 * element's style, and the constants refer to those variables, so styles defined once follow
 * whichever scheme is set above them.
 */
import { type CSSProperties, useMemo } from "react";
import { paletteOverridesNames, safeGetColorScheme } from "#shared/terminal/color-schemes.ts";

/**
 * Lowers opacity only: `faded(red, 25)` mixes 25% of the red with transparent, leaving the hue
 * alone.
 */
const faded = (color: string, percent: number) => `color-mix(in srgb, ${color} ${percent}%, transparent)`;
const accent = "var(--multiplayer-accent-color)";
const red = "var(--multiplayer-color-red)";

/** These hold below an element with the style of `useMultiplayerColors`. */
export const multiplayerColors = {
  accent,
  accentA15: faded(accent, 15),
  accentA50: faded(accent, 50),
  red,
  redA25: faded(red, 25),
  redA50: faded(red, 50),
};

export function useMultiplayerColors(colorSchemeName: string) {
  return useMemo(() => {
    const { colorPaletteOverrides: palette } = safeGetColorScheme(colorSchemeName);
    return {
      "--multiplayer-accent-color": palette[paletteOverridesNames.indexOf("cyan")],
      "--multiplayer-color-red": palette[paletteOverridesNames.indexOf("red")],
    } as CSSProperties & { "--multiplayer-accent-color": string };
  }, [colorSchemeName]);
}
