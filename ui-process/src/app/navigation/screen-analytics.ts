/*
 * Maps screen paths to the names of the analytics events that report their opening, in one table
 * per kind of window.
 */
import { KEYCHAIN_TAB_ID, KNOWN_HOSTS_TAB_ID, PF_TAB_ID, SNIPPETS_TAB_ID } from "#shared/state/navigation.ts";

/** The analytics event for opening each screen, by path. */
export const primaryWindowAnalytics: Record<string, string> = {
  [PF_TAB_ID]: "portForwardingScreenOpened",
  [KEYCHAIN_TAB_ID]: "keychainScreenOpened",
  [SNIPPETS_TAB_ID]: "snippetsScreenOpened",
  [KNOWN_HOSTS_TAB_ID]: "knownHostsScreenOpened",
};

/**
 * A path without an entry gives undefined, although the type promises a string.
 */
export const settingsWindowAnalytics: Record<string, string> = {
  "/manage-team": "teamScreenOpened",
  "/sftp": "sftpSettingsScreenOpened",
  "/terminal": "terminalSettingsScreenOpened",
  "/shortcuts": "shortcutsScreenOpened",
  "/account": "accountDetailsScreenOpened",
};
