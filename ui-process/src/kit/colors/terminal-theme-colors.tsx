import { createContext, type ReactNode, useContext } from "react";
import type { ColorSchemeRecord } from "#shared/terminal/built-in-color-schemes.ts";
import { defineStyles } from "../define-styles.ts";
import { buildColor } from "./build-color.ts";

/** What the kit reads of a terminal's colour scheme. */
export type TerminalColors = Pick<ColorSchemeRecord, "foregroundColor" | "backgroundColor" | "app">;

const steps = {
  A05: 5,
  A10: 10,
  A15: 15,
  A20: 20,
  A25: 25,
  A35: 35,
  A45: 45,
  A50: 50,
  A60: 60,
  A70: 70,
} as const;

type Step = keyof typeof steps;
type ThemeColorName =
  | "backgroundColor"
  | "foregroundColor"
  | "uiColor"
  | `foregroundColor${Extract<Step, "A05" | "A10" | "A15" | "A20" | "A25" | "A50">}`
  | `uiColor${Step}`;

const property = (name: string) =>
  `--terminal-${name.replace(/[A-Z]/, (letter) => `-${letter.toLowerCase()}`)}`;

const baseNames = ["backgroundColor", "foregroundColor", "uiColor"] as const;
const stepNames = (["foregroundColor", "uiColor"] as const).flatMap((base) =>
  (Object.keys(steps) as Step[]).map((step) => ({ base, step, name: `${base}${step}` })),
);

/** The colours of the nearest ancestor with a terminal's class, each with its opacity steps in per cent. */
export const themeColors = Object.fromEntries(
  [...baseNames, ...stepNames.map(({ name }) => name)].map((name) => [
    name,
    buildColor(property(name)).value,
  ]),
) as Record<ThemeColorName, string>;

const useStyles = defineStyles<Record<(typeof baseNames)[number], string>>()((_theme, colors) => ({
  terminalColors: {
    ...Object.fromEntries(baseNames.map((name) => [property(name), colors[name]])),
    ...Object.fromEntries(
      stepNames.map(({ base, step, name }) => [
        property(name),
        `color-mix(in srgb, ${colors[base]} ${steps[step]}%, transparent)`,
      ]),
    ),
  },
}));

/** The class under which `themeColors` are those of the given scheme; without a scheme there is none. */
export function useThemeColors(colorScheme: TerminalColors | undefined) {
  if (!colorScheme) return { terminalColors: "" };
  const { backgroundColor, foregroundColor, app } = colorScheme;
  const { classes } = useStyles({ backgroundColor, foregroundColor, uiColor: app.terminalUIColor });
  return { terminalColors: classes.terminalColors };
}

interface ShownTerminalColors {
  terminalColors: string;
  isLightBackground: boolean;
}

const TerminalThemeColorsContext = createContext<ShownTerminalColors>({
  terminalColors: "",
  isLightBackground: false,
});

/** Provides the colours of the terminal that the window shows to all descendants. */
export function TerminalThemeColorsProvider({
  colorScheme,
  children,
}: {
  colorScheme: TerminalColors;
  children: ReactNode;
}) {
  const { terminalColors } = useThemeColors(colorScheme);
  return (
    <TerminalThemeColorsContext
      value={{ terminalColors, isLightBackground: isLightColor(colorScheme.backgroundColor) }}
    >
      {children}
    </TerminalThemeColorsContext>
  );
}

export const useTerminalThemeColorsContext = () => useContext(TerminalThemeColorsContext);

/** Whether black is easier to read on a colour, given as "#rrggbb", than white. */
export function isLightColor(color: string): boolean {
  const [red = 0, green = 0, blue = 0] = (color.match(/[0-9a-f]{2}/gi) ?? []).map((hex) => {
    const share = Number.parseInt(hex, 16) / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  });
  // At this luminance the contrast to black and to white is the same.
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue > 0.179;
}
