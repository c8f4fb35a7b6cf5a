import { getEnvironment } from "../environment/environment.ts";

/** The one declaration of an action that a shortcut can start. */
interface Declaration {
  /** Its text in the settings. */
  actionName: string;
  /** Names the callback that a screen offers for it; without one, it is named after the action. */
  callbackName?: string;
  /** Its keys in the two built-in schemes. */
  mac: string | null;
  pc: string | null;
  /** Without it, the action is there on every installation. */
  isAvailable?(): boolean;
}

/** Every action, in the order in which the settings list them. */
const declarations = {
  copyFromTerminal: { actionName: "Copy from Terminal", mac: "meta+c", pc: "ctrl+shift+c" },
  pasteToTerminal: { actionName: "Paste to Terminal", mac: "meta+v", pc: "ctrl+shift+v" },
  selectAllInTerminal: { actionName: "Select All in Terminal", mac: "meta+a", pc: "ctrl+shift+a" },
  terminals: { actionName: "Open Hosts Page", callbackName: "switchToTerminals", mac: null, pc: null },
  localTerminal: {
    actionName: "Open Local Terminal",
    callbackName: "openLocalTerminal",
    mac: "meta+l",
    pc: "ctrl+l",
    isAvailable: () => !getEnvironment().isSandbox,
  },
  serialConnection: {
    actionName: "Open Serial Connection",
    callbackName: "openSerialConnection",
    mac: "meta+alt+s",
    pc: "ctrl+alt+s",
    isAvailable: () => getEnvironment().isSerialAvailable,
  },
  close: { actionName: "Close Tab", callbackName: "closeTab", mac: "meta+w", pc: "ctrl+shift+w" },
  bottom: { actionName: "Next Tab", callbackName: "switchBottomTab", mac: "meta+shift+]", pc: "alt+→" },
  top: { actionName: "Previous Tab", callbackName: "switchTopTab", mac: "meta+shift+[", pc: "alt+←" },
  forwarding: {
    actionName: "Open Port Forwarding",
    callbackName: "switchToPortForwarding",
    mac: "meta+p",
    pc: "ctrl+p",
  },
  commandPalette: {
    actionName: "Open Command Palette",
    callbackName: "openCommandPalette",
    mac: "meta+k",
    pc: "ctrl+k",
  },
  jumpTo: { actionName: "Jump To", callbackName: "openJumpTo", mac: "meta+j", pc: "ctrl+j" },
  newTab: { actionName: "New Tab", callbackName: "openNewTab", mac: "meta+t", pc: "ctrl+t" },
  clearTerminalBuffer: { actionName: "Clear Terminal Buffer", mac: null, pc: null },
  openTerminalSearch: { actionName: "Open Terminal Search", mac: "meta+f", pc: "ctrl+shift+f" },
  toggleSidepanel: { actionName: "Show Terminal Side-panel", mac: "meta+.", pc: "ctrl+." },
  toggleSplitViewBroadcastMode: { actionName: "Switch the Broadcast Mode", mac: "meta+b", pc: "ctrl+alt+b" },
  toggleWorkspaceViewMode: {
    actionName: "Toggle Workspace View Mode",
    mac: "meta+shift+m",
    pc: "ctrl+alt+m",
  },
  saveWorkspaceTemplate: { actionName: "Save Workspace Template", mac: "meta+s", pc: "ctrl+s" },
  snippets: {
    actionName: "Open Snippets",
    callbackName: "switchToSnippets",
    mac: "meta+shift+s",
    pc: "ctrl+shift+s",
  },
} as const satisfies Record<string, Declaration>;

type Declarations = typeof declarations;

export type ShortcutAction = keyof Declarations;

export type ShortcutCallbackName = {
  [Type in ShortcutAction]: Declarations[Type] extends { callbackName: infer Name } ? Name : Type;
}[ShortcutAction];

export const shortcutActions = Object.entries<Declaration>(declarations).map(([type, declaration]) => ({
  type,
  callbackName: type,
  ...declaration,
}));

/** The actions that a shortcut can start on this installation. */
export const generateAvailableActions = () =>
  shortcutActions.filter(({ isAvailable }) => isAvailable?.() ?? true);

export const isAllowedAction = (type: string): type is ShortcutAction =>
  generateAvailableActions().some((action) => action.type === type);
