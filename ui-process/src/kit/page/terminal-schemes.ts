import { colorSchemes } from "#shared/terminal/color-schemes.ts";

/** A dark and a light terminal, for what takes its colours from one. */
export const terminalSchemes = [colorSchemes.getAutoScheme(true), colorSchemes.getAutoScheme(false)];
