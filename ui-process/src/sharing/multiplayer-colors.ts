import type { CSSProperties } from "react";
import type { ColorSchemeRecord } from "#shared/terminal/built-in-color-schemes.ts";

/** Positions in a scheme's palette. */
const RED = 1;
const CYAN = 6;

const faded = (color: string, percent: number) => `color-mix(in srgb, ${color} ${percent}%, transparent)`;
const accent = "var(--multiplayer-accent-color)";
const red = "var(--multiplayer-color-red)";

/** These hold below an element with the style of `getMultiplayerColors`. */
export const multiplayerColors = {
  accent,
  accentA15: faded(accent, 15),
  accentA50: faded(accent, 50),
  red,
  redA25: faded(red, 25),
  redA50: faded(red, 50),
};

export const getMultiplayerColors = ({ colorPaletteOverrides: palette }: ColorSchemeRecord) =>
  ({
    "--multiplayer-accent-color": palette[CYAN],
    "--multiplayer-color-red": palette[RED],
  }) as CSSProperties & {
    "--multiplayer-accent-color": string;
  };
