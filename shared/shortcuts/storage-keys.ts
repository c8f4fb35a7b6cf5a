/** The device settings that hold the shortcuts. */
export const shortcutsStorageKeys = {
  schemes: "shortcuts_schemes",
  currentScheme: "shortcuts_current_scheme",
  disabled: "shortcuts_disabled",
};

/** Each holds "true" once its migration is done. */
export const shortcutsStorageMigrationFlags = {
  hotkeysSpecialSymbolsToNames: "shortcuts_migrated_symbols_to_names",
  commandPalette: "shortcuts_migrated_command_palette",
  sidepanelToSaveWorkspace: "shortcuts_migrated_sidepanel_to_save_workspace",
};
