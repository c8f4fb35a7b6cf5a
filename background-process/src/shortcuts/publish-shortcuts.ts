import type { Dispatch } from "@reduxjs/toolkit";
import { logger } from "#shared/logger/logger.ts";
import { ShortcutSchemesManager } from "#shared/shortcuts/shortcut-schemes-manager.ts";
import { ShortcutsStorage } from "#shared/shortcuts/shortcuts-storage.ts";
import { updateShortcutsScheme } from "#shared/state/shortcuts.ts";

/**
 * Publishes this device's shortcuts to all windows and to the menu. Code that changes them must publish them again.
 */
export function publishShortcuts(dispatch: Dispatch): void {
  try {
    ShortcutsStorage.migrate();
    dispatch(updateShortcutsScheme(new ShortcutSchemesManager().currentScheme?.value));
  } catch (error) {
    logger.exception("The stored shortcuts cannot be used", error);
  }
}
