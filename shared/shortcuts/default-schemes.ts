import { shortcutActions } from "./available-actions.ts";
import type { ShortcutEntry, ShortcutScheme } from "./scheme.ts";

export type Platform = ShortcutScheme["platforms"][number];

/** Schemes by name, in the order in which the settings list them. */
export type SchemeCollection = Record<string, ShortcutScheme>;

const shortcutsOf = (scheme: "mac" | "pc"): ShortcutEntry[] =>
  shortcutActions.map(({ type, callbackName, actionName, [scheme]: shortcut }) => ({
    shortcut,
    callbackName,
    actionName,
    type,
  }));

const MAC_HOTKEYS: ShortcutScheme = {
  shortcuts: shortcutsOf("mac"),
  mod: "meta",
  paneMod: "meta+alt",
  platforms: ["mac"],
  editable: false,
};

const PC_HOTKEYS: ShortcutScheme = {
  shortcuts: shortcutsOf("pc"),
  mod: "ctrl",
  paneMod: "ctrl+alt",
  platforms: ["mac", "linux", "win"],
  editable: false,
};

const builtInSchemes: SchemeCollection = { "Mac hotkeys": MAC_HOTKEYS, "PC hotkeys": PC_HOTKEYS };

export const DEFAULT_SCHEME_NAMES = Object.keys(builtInSchemes);

/** The built-in schemes of a platform; the first is in force until the user chooses another. */
export const defaultPresets = (platform: Platform): SchemeCollection =>
  Object.fromEntries(
    Object.entries(builtInSchemes).filter(([, { platforms }]) => platforms.includes(platform)),
  );
