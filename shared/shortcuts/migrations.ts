/*
 * Brings the shortcut schemes stored on a device in line with the key names and default keys that
 * the rest of the code uses. Three steps run in a fixed order, and each sets a flag in
 * LocalStorage so that it is not repeated. The first edits the stored text itself. The other two
 * share migrateOnce, which parses the schemes, has a function change them and writes them back;
 * modifyUserSchemes limits those changes to schemes without a built-in name.
 */
import { LocalStorage } from "../device-settings/local-storage.ts";
import { getEnvironment } from "../environment/environment.ts";
import { logger } from "../logger/logger.ts";
import { DEFAULT_SCHEME_NAMES, type SchemeCollection } from "./default-schemes.ts";
import { specialKeys } from "./keys.ts";
import type { ShortcutEntry, ShortcutScheme } from "./scheme.ts";
import { shortcutsStorageKeys, shortcutsStorageMigrationFlags } from "./storage-keys.ts";

export function migrateShortcuts(): void {
  // Has to run first: the later steps compare modifiers by name, so a stored "⌘+S" must already
  // read "Cmd+S" when they look at it.
  migrateHotkeysSpecialSymbolsToNames();
  migrateCommandPaletteShortcuts();
  migrateSidepanelShortcut();
}

/** Works on the raw stored text, which has the symbols in every shortcut. */
function migrateHotkeysSpecialSymbolsToNames(): void {
  const flag = shortcutsStorageMigrationFlags.hotkeysSpecialSymbolsToNames;
  if (getEnvironment().platform !== "mac" || LocalStorage.getItem(flag)) return;
  const text = LocalStorage.getItem(shortcutsStorageKeys.schemes);
  if (text) {
    const symbols = { "⌘": "metaKey", "⌃": "ctrlKey", "⌥": "altKey", "⇧": "shiftKey" } as const;
    // The names hold no quotes or backslashes, so the text remains valid JSON.
    const named = text.replace(
      /[⌘⌃⌥⇧]/g,
      (symbol) => specialKeys[symbols[symbol as keyof typeof symbols]].mac,
    );
    LocalStorage.setItem(shortcutsStorageKeys.schemes, named);
  }
  LocalStorage.setItem(flag, "true");
}

const migrateCommandPaletteShortcuts = () =>
  migrateOnce(
    shortcutsStorageMigrationFlags.commandPalette,
    modifyCommandPaletteShortcuts,
    "Failed to migrate command palette shortcuts",
  );

const migrateSidepanelShortcut = () =>
  migrateOnce(
    shortcutsStorageMigrationFlags.sidepanelToSaveWorkspace,
    modifySidepanelShortcuts,
    "Failed to migrate sidepanel shortcut",
  );

/** A fresh device has nothing to migrate, and must not later migrate what the user sets up now. */
function migrateOnce(
  flag: string,
  modify: (schemes: SchemeCollection) => SchemeCollection,
  failure: string,
): void {
  if (LocalStorage.getItem(flag)) return;
  try {
    const schemes = LocalStorage.getJsonItem<SchemeCollection>(shortcutsStorageKeys.schemes);
    // With no schemes stored, nothing is written back, but the flag is still set. If reading or
    // modifying throws, the flag stays unset and the next run tries again.
    const modified = schemes && modify(schemes);
    LocalStorage.setItem(flag, "true");
    if (modified) LocalStorage.setJsonItem(shortcutsStorageKeys.schemes, modified);
  } catch (error) {
    logger.exception(failure, error);
  }
}

const paletteKeys: Record<string, string> = { commandPalette: "K", jumpTo: "J", newTab: "T" };

/** Gives the palette, "Jump to" and "New tab" the keys that they have in the built-in schemes. */
function modifyCommandPaletteShortcuts(schemes: SchemeCollection): SchemeCollection {
  return modifyUserSchemes(schemes, (entry, { mod }) => {
    // With the modifier "Cmd", a palette entry without a shortcut gets "Cmd+K", one with a
    // shortcut keeps it, and another action on "Cmd+K" loses it. With "Ctrl+Alt", other actions
    // keep theirs.
    const key = paletteKeys[entry.type];
    if (key) return entry.shortcut === null ? `${mod}+${key}` : entry.shortcut;
    const isTaken = ["k", "j", "t"].some(
      (letter) => entry.shortcut?.toLowerCase() === `${mod}+${letter}`.toLowerCase(),
    );
    return isTaken && /^(cmd|ctrl)$/i.test(mod) ? null : entry.shortcut;
  });
}

const SIDEPANEL_SHORTCUT_TYPE = "toggleSidepanel";
const SHORTCUT_MIGRATION_MAP: Record<string, string> = { "Cmd+S": "Cmd+.", "Ctrl+S": "Ctrl+." };

/** The side panel's old key now saves workspaces. */
function modifySidepanelShortcuts(schemes: SchemeCollection): SchemeCollection {
  // "Cmd+S" turns into "Cmd+."; a shortcut that the map lacks, such as "Cmd+B", stays as it is,
  // and so does null.
  return modifyUserSchemes(schemes, ({ type, shortcut }) =>
    type === SIDEPANEL_SHORTCUT_TYPE ? (SHORTCUT_MIGRATION_MAP[shortcut ?? ""] ?? shortcut) : shortcut,
  );
}

function modifyUserSchemes(
  schemes: SchemeCollection,
  changeShortcut: (entry: ShortcutEntry, scheme: ShortcutScheme) => string | null,
): SchemeCollection {
  return Object.fromEntries(
    Object.entries(schemes).map(([name, scheme]) => {
      // sanitizeSchemes lays the platform's presets over stored schemes of the same name, so a
      // change to those would be lost.
      if (DEFAULT_SCHEME_NAMES.includes(name)) return [name, scheme];
      const shortcuts = scheme.shortcuts.map((entry) => ({
        ...entry,
        shortcut: changeShortcut(entry, scheme),
      }));
      return [name, { ...scheme, shortcuts }];
    }),
  );
}
