import { getEnvironment } from "../environment/environment.ts";

interface AvailableAction {
  callbackName: string;
  actionName: string;
}

const actionNames = {
  copyFromTerminal: "Copy from Terminal",
  pasteToTerminal: "Paste to Terminal",
  selectAllInTerminal: "Select All in Terminal",
  terminals: "Open Hosts Page",
  localTerminal: "Open Local Terminal",
  serialConnection: "Open Serial Connection",
  close: "Close Tab",
  bottom: "Next Tab",
  top: "Previous Tab",
  forwarding: "Open Port Forwarding",
  commandPalette: "Open Command Palette",
  jumpTo: "Jump To",
  newTab: "New Tab",
  clearTerminalBuffer: "Clear Terminal Buffer",
  openTerminalSearch: "Open Terminal Search",
  toggleSidepanel: "Show Terminal Side-panel",
  toggleSplitViewBroadcastMode: "Switch the Broadcast Mode",
  toggleWorkspaceViewMode: "Toggle Workspace View Mode",
  saveWorkspaceTemplate: "Save Workspace Template",
  snippets: "Open Snippets",
} as const;

export type ShortcutAction = keyof typeof actionNames;

/** Only for callbacks that are not named after their action. */
const callbackNames: Partial<Record<ShortcutAction, string>> = {
  terminals: "switchToTerminals",
  localTerminal: "openLocalTerminal",
  serialConnection: "openSerialConnection",
  close: "closeTab",
  bottom: "switchBottomTab",
  top: "switchTopTab",
  forwarding: "switchToPortForwarding",
  commandPalette: "openCommandPalette",
  jumpTo: "openJumpTo",
  newTab: "openNewTab",
  snippets: "switchToSnippets",
};

/** The actions that a shortcut can start on this installation, in the order in which they are listed. */
export function generateAvailableActions(): Partial<Record<ShortcutAction, AvailableAction>> {
  const { isSandbox, isSerialAvailable } = getEnvironment();
  const missing = new Set<string>();
  if (isSandbox) missing.add("localTerminal");
  if (!isSerialAvailable) missing.add("serialConnection");

  return Object.fromEntries(
    Object.entries(actionNames)
      .filter(([type]) => !missing.has(type))
      .map(([type, actionName]) => [
        type,
        { callbackName: callbackNames[type as ShortcutAction] ?? type, actionName },
      ]),
  );
}

export function isAllowedAction(type: string): type is ShortcutAction {
  return Object.hasOwn(generateAvailableActions(), type);
}
