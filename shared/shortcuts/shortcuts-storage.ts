import { LocalStorage } from "../device-settings/local-storage.ts";
import { logger } from "../logger/logger.ts";
import { attempt } from "../result.ts";
import type { SchemeCollection } from "./default-schemes.ts";
import { migrateShortcuts } from "./migrations.ts";
import { shortcutsStorageKeys } from "./storage-keys.ts";

type CurrentScheme = { type: "disabled" } | { type: "enabled"; value: string } | { type: "not set" };

/** The user's shortcuts in the device settings. Every call reads or writes them afresh. */
export class ShortcutsStorage {
  /** Brings what older versions have stored up to date, once on each device. */
  static migrate(): void {
    migrateShortcuts();
  }

  getShortcutSchemes(): SchemeCollection {
    const schemes = attempt(() => LocalStorage.getJsonItem<SchemeCollection>(shortcutsStorageKeys.schemes));
    if (schemes.ok) return schemes.value ?? {};
    logger.exception("The stored shortcut schemes cannot be read", schemes.error);
    return {};
  }

  setShortcutSchemes(schemes: SchemeCollection): void {
    LocalStorage.setJsonItem(shortcutsStorageKeys.schemes, schemes);
  }

  getCurrentScheme(): CurrentScheme {
    if (this.getShortcutsDisabled()) return { type: "disabled" };
    const value = LocalStorage.getItem(shortcutsStorageKeys.currentScheme);
    return value ? { type: "enabled", value } : { type: "not set" };
  }

  setCurrentScheme(name: string): void {
    this.setShortcutsDisabled(false);
    LocalStorage.setItem(shortcutsStorageKeys.currentScheme, name);
  }

  /** The name stays, for when the user turns shortcuts on again. */
  disableCurrentScheme(): void {
    this.setShortcutsDisabled(true);
  }

  getShortcutsDisabled(): boolean {
    return LocalStorage.getItem(shortcutsStorageKeys.disabled) === "true";
  }

  setShortcutsDisabled(isDisabled: boolean): void {
    LocalStorage.setJsonItem(shortcutsStorageKeys.disabled, isDisabled);
  }
}
