import type { ShortcutEntry, ShortcutScheme } from "./scheme.ts";

export type Platform = ShortcutScheme["platforms"][number];

/** Schemes by name, in the order in which the settings list them. */
export type SchemeCollection = Record<string, ShortcutScheme>;

/** Type, callback name, text, then the shortcut of the Mac scheme and that of the other one. */
const table: [string, string, string, string | null, string | null][] = [
  ["copyFromTerminal", "copyFromTerminal", "Copy from Terminal", "meta+c", "ctrl+shift+c"],
  ["pasteToTerminal", "pasteToTerminal", "Paste to Terminal", "meta+v", "ctrl+shift+v"],
  ["selectAllInTerminal", "selectAllInTerminal", "Select All in Terminal", "meta+a", "ctrl+shift+a"],
  ["toggleSidepanel", "toggleSidepanel", "Show Terminal Side-panel", "meta+.", "ctrl+."],
  ["saveWorkspaceTemplate", "saveWorkspaceTemplate", "Save Workspace Template", "meta+s", "ctrl+s"],
  ["localTerminal", "openLocalTerminal", "Open Local Terminal", "meta+l", "ctrl+l"],
  [
    "toggleSplitViewBroadcastMode",
    "toggleSplitViewBroadcastMode",
    "Switch the Broadcast Mode",
    "meta+b",
    "ctrl+alt+b",
  ],
  [
    "toggleWorkspaceViewMode",
    "toggleWorkspaceViewMode",
    "Toggle Workspace View Mode",
    "meta+shift+m",
    "ctrl+alt+m",
  ],
  ["serialConnection", "openSerialConnection", "Open Serial Connection", "meta+alt+s", "ctrl+alt+s"],
  ["clearTerminalBuffer", "clearTerminalBuffer", "Clear Terminal Buffer", null, null],
  ["openTerminalSearch", "openTerminalSearch", "Open Terminal Search", "meta+f", "ctrl+shift+f"],
  ["terminals", "switchToTerminals", "Open Hosts Page", null, null],
  ["close", "closeTab", "Close Tab", "meta+w", "ctrl+shift+w"],
  ["snippets", "switchToSnippets", "Open Snippets", "meta+shift+s", "ctrl+shift+s"],
  ["forwarding", "switchToPortForwarding", "Open Port Forwarding", "meta+p", "ctrl+p"],
  ["commandPalette", "openCommandPalette", "Open Command Palette", "meta+k", "ctrl+k"],
  ["jumpTo", "openJumpTo", "Jump to", "meta+j", "ctrl+j"],
  ["newTab", "openNewTab", "New tab", "meta+t", "ctrl+t"],
  ["bottom", "switchBottomTab", "Next Tab", "meta+shift+]", "alt+→"],
  ["top", "switchTopTab", "Previous Tab", "meta+shift+[", "alt+←"],
];

const shortcutsOfColumn = (column: 3 | 4): ShortcutEntry[] =>
  table.map((row) => ({
    shortcut: row[column],
    callbackName: row[1],
    actionName: row[2],
    type: row[0],
  }));

export const MAC_HOTKEYS: ShortcutScheme = {
  shortcuts: shortcutsOfColumn(3),
  mod: "meta",
  paneMod: "meta+alt",
  platforms: ["mac"],
  editable: false,
};

export const PC_HOTKEYS: ShortcutScheme = {
  shortcuts: shortcutsOfColumn(4),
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
