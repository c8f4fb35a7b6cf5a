/*
 * Maps the id of a menu item to what happens when it is chosen. Commands for the program emit an
 * event on the application, while those for a terminal or its side-panel dispatch an action to the
 * store. The ids have to match those given by the menu builder: the caller looks a command up with
 * `?.`, so an id without an entry does nothing and raises no error.
 */
import type { MenuChoice } from "#native/desktop-shell/menu.ts";
import {
  decreaseTerminalFontSize,
  increaseTerminalFontSize,
  openTerminalSearch,
  resetTerminalFontSizeToDefault,
  selectAll,
} from "#shared/actions/terminal.ts";
import { toggleSidepanel } from "#shared/state/sidepanel.ts";
import type { MainApplication } from "../application/main-application.ts";
import { openFixedPage } from "../windows/open-fixed-page.ts";

type Command = (app: MainApplication, choice: MenuChoice) => void;

/** Each item's command, by id. It acts on the window in which it was chosen. */
export const menuCommands: Record<string, Command> = {
  vaults: (app, { windowId }) => app.emit("menu:vaults", windowId),
  sftp: (app, { windowId }) => app.emit("menu:sftp", windowId),
  // This event carries no window id, unlike the ones above, so its listeners are not told where
  // the item was chosen.
  preferences: (app) => app.emit("menu:preferences"),
  "open-local-terminal": (app, { windowId }) => app.emit("menu:open-local-terminal", windowId),
  "open-serial-terminal": (app, { windowId }) => app.emit("menu:open-serial-terminal", windowId),
  "check-for-update": (app) => app.emit("menu:check-for-update"),
  about: (app) => app.emit("menu:about"),
  "show-windows": (app) => app.emit("menu:show-windows"),
  "new-window": (app, choice) => app.emit("menu:new-window", isByShortcut(choice)),
  "select-all": ({ store }, { windowId }) => store.dispatch(selectAll({ windowId, source })),
  find: ({ store }, { windowId }) => store.dispatch(openTerminalSearch({ windowId, source })),
  // The action toggles, so the command does not need to know whether the item was checked.
  snippets: ({ store }, { windowId }) =>
    store.dispatch(toggleSidepanel({ windowId, openedFrom: "Menu Bar Item" })),
  "increase-font-size": ({ store }, { windowId }) => store.dispatch(increaseTerminalFontSize(windowId)),
  "decrease-font-size": ({ store }, { windowId }) => store.dispatch(decreaseTerminalFontSize(windowId)),
  "reset-font-size": ({ store }, { windowId }) => store.dispatch(resetTerminalFontSizeToDefault(windowId)),
  "learn-more": (app, { windowId }) => void openFixedPage(app, "Home", windowId),
  quit: ({ shell }) => void shell.requestQuit(),
};

/**
 * Declared after the table that uses it. The commands read it only when they run, by which time it
 * has its value.
 */
const source = "SystemMenu";

/** On Linux the accelerator flag is not reliable, so the held modifier keys decide. */
const isByShortcut = ({ byAccelerator, ctrl, shift }: MenuChoice): boolean =>
  process.platform === "linux" ? ctrl && shift : byAccelerator;
