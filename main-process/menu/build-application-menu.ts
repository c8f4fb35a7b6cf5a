/*
 * Turns the state and the environment into a tree of menu items for one window. The submenus are
 * put together first from shared pieces, and the platform then decides how they are arranged:
 * macOS gets an application menu and a File menu, while the others have those entries at the top
 * level. Nothing is kept between calls, so a change shows only when the menu is built again. What
 * depends on the active terminal can differ between windows; the rest is the same for all.
 */
import type { MenuItem } from "#native/desktop-shell/menu.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import type { ShortcutAction } from "#shared/shortcuts/available-actions.ts";
import { isAuthorizedSelector } from "#shared/state/authorized.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { shortcutSelector, shortcutsSchemeSelector } from "#shared/state/shortcuts.ts";
import { isSidepanelVisibleSelector } from "#shared/state/sidepanel.ts";
import { getActiveTerminal } from "#shared/state/terminals-selectors.ts";

/**
 * One object is used in many places, so a separator that needs a property of its own is a copy, as
 * in the View menu.
 */
const separator: MenuItem = { type: "separator" };

/** The application menu as one window shows it. `menu-commands.ts` has each item's command, by id. */
export function buildApplicationMenu(state: RootState, windowId: number): MenuItem[] {
  const { platform, installSource, isSerialAvailable } = getEnvironment();
  const isMac = platform === "mac";
  const scheme = shortcutsSchemeSelector(state);
  // The helper is a constant declared further down, as is `macWindowItems`. That works because
  // this function runs only after the whole module has been evaluated.
  const isTerminalActive = hasActiveTerminal(state, windowId);
  // Both a missing entry and a shortcut of `null` become `undefined`, which leaves the item
  // without an accelerator.
  const accelerator = (type: ShortcutAction) => shortcutSelector(state, type)?.shortcut ?? undefined;
  /** The shortcuts that lead to the tabs by their position. */
  const tabAccelerator = (position: number) => scheme && `${scheme.mod}+${position}`;

  // With a scheme whose `mod` is "Alt", Vaults gets "Alt+1" and SFTP "Alt+2". Without a scheme
  // both have no accelerator, while Settings keeps its fixed one.
  const places: MenuItem[] = [
    { id: "vaults", label: "Vaults", accelerator: tabAccelerator(1) },
    { id: "sftp", label: "SFTP", accelerator: tabAccelerator(2) },
    { id: "preferences", label: "Settings", accelerator: "CmdOrCtrl+," },
    separator,
  ];
  // An item that the installation cannot offer is left out altogether, not hidden or disabled.
  // With neither of the two the list is empty.
  const newTerminals: MenuItem[] = [
    ...(installSource === "App Store" ? [] : [{ id: "open-local-terminal", label: "New Local Terminal" }]),
    ...(isSerialAvailable ? [{ id: "open-serial-terminal", label: "New Serial Connection" }] : []),
  ];
  // Shared by the Help menu and the macOS application menu, each of which adds its own condition
  // for `visible`.
  const checkForUpdate: MenuItem = { id: "check-for-update", label: "Check for Update" };

  // Items with only a role have no id, so no entry in `menuCommands` belongs to them. "Find" is
  // the reverse: it has no role and depends on its command.
  const edit: MenuItem = {
    label: "Edit",
    submenu: [
      { role: "undo", label: "Undo" },
      { role: "redo", label: "Redo" },
      separator,
      { role: "cut", label: "Cut" },
      { role: "copy", label: "Copy" },
      { role: "paste", label: "Paste" },
      { role: "delete", label: "Delete" },
      { id: "select-all", role: "selectAll", label: "Select All", accelerator: "CmdOrCtrl+A" },
      separator,
      { id: "find", label: "Find", accelerator: accelerator("openTerminalSearch") },
    ],
  };
  // Without an active terminal in this window the side-panel item stays in place but is disabled,
  // whereas the font size items disappear. Their separator has the same condition, so that it does
  // not remain alone at the end.
  const view: MenuItem = {
    label: "View",
    submenu: [
      { role: "togglefullscreen", label: "Toggle Full Screen" },
      separator,
      {
        id: "snippets",
        type: "checkbox",
        label: "Show terminal side-panel",
        checked: isSidepanelVisibleSelector(state),
        enabled: isTerminalActive,
        accelerator: accelerator("toggleSidepanel"),
      },
      { ...separator, visible: isTerminalActive },
      {
        id: "increase-font-size",
        label: "Increase terminal font size",
        visible: isTerminalActive,
        accelerator: "CmdOrCtrl+Plus",
      },
      {
        id: "decrease-font-size",
        label: "Decrease terminal font size",
        visible: isTerminalActive,
        accelerator: "CmdOrCtrl+-",
      },
      { id: "reset-font-size", label: "Reset terminal font size to default", visible: isTerminalActive },
    ],
  };
  // `macWindowItems` is spread into the list, so its separators divide this submenu directly. "New
  // Window" stays disabled until the program is authorized.
  const window: MenuItem = {
    role: "window",
    label: "Window",
    submenu: [
      { role: "minimize", label: "Minimize", accelerator: isMac ? "CmdOrCtrl+M" : undefined },
      ...(isMac ? macWindowItems : []),
      {
        id: "new-window",
        label: "New Window",
        enabled: isAuthorizedSelector(state),
        accelerator: isMac ? "Cmd+N" : "Ctrl+Shift+N",
      },
    ],
  };
  // On macOS the update check and "About" are in the application menu instead. Elsewhere the
  // update check is always in the list but visible only on Windows outside the Windows Store, so
  // on Linux it is hidden.
  const help: MenuItem = {
    role: "help",
    label: "Help",
    submenu: [
      { id: "learn-more", label: "Learn More" },
      ...(isMac
        ? []
        : [
            separator,
            { ...checkForUpdate, visible: platform === "win" && installSource !== "Windows Store" },
            { id: "about", label: "About" },
          ]),
    ],
  };

  // `places` goes inside the application menu here and `newTerminals` under File; below, both are
  // spread into the top level.
  if (isMac) {
    const application: MenuItem = {
      label: "Vellmar",
      submenu: [
        { id: "about", role: "about", label: "About Vellmar" },
        { ...checkForUpdate, visible: installSource !== "App Store" },
        separator,
        ...places,
        { role: "services", label: "Services", submenu: [] },
        separator,
        { role: "hide", label: "Hide Vellmar" },
        { role: "hideOthers", label: "Hide Others" },
        { role: "unhide", label: "Show All" },
        separator,
        { id: "quit", role: "quit", label: "Quit Vellmar" },
      ],
    };
    return [application, { label: "File", submenu: newTerminals }, edit, view, window, help];
  }
  // Only the label differs by platform. The id is the same as on macOS, so one command serves all
  // three.
  const quit = { id: "quit", label: platform === "win" ? "Exit" : "Quit" };
  return [...places, ...newTerminals, edit, view, window, help, separator, quit];
}

const macWindowItems: MenuItem[] = [
  { role: "zoom", label: "Zoom" },
  separator,
  { role: "front", label: "Bring All to Front" },
  separator,
  { id: "show-windows", label: "Vellmar" },
];

/**
 * The window id matters: a terminal that is active in window 4 does not enable the items of window
 * 3.
 */
const hasActiveTerminal = (state: RootState, windowId: number): boolean =>
  getActiveTerminal(state, windowId) !== undefined;
