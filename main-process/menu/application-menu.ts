/*
 * Builds the native menu of each open or newly created window from the store's state and passes a
 * chosen item's id to the table of commands. `shown` is shared by all windows: the menus are built
 * from it, and each notification of the store compares the new state with it.
 */
import type { ShellWindow } from "#native/desktop-shell/shell-window.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import type { MainApplication } from "../application/main-application.ts";
import { buildApplicationMenu } from "./build-application-menu.ts";
import { menuCommands } from "./menu-commands.ts";

/** The parts of the state that the menu shows. */
const shownParts = ["authorized", "shortcuts", "sidepanel"] as const satisfies (keyof RootState)[];

const windowOfActiveTerminal = ({ terminals }: RootState): number | undefined =>
  Object.values(terminals.all).find(({ isActive }) => isActive)?.windowId;

/** Gives every window its menu, keeps it in step with the state, and runs the chosen commands. */
export function showApplicationMenu(app: MainApplication): void {
  const { shell, store } = app;
  let shown = store.getState();

  const show = (window: ShellWindow) => window.setMenu(buildApplicationMenu(shown, window.id));
  const watch = (window: ShellWindow) => {
    window.on("menuChosen", (choice) => menuCommands[choice.itemId]?.(app, choice));
    show(window);
  };
  for (const window of shell.windows) watch(window);
  shell.on("windowCreated", watch);
  store.subscribe(() => {
    const state = store.getState();
    // The comparison is by reference. A new `terminals` object alone does not rebuild the menus:
    // if the active terminal was in window 3 and still is, both lookups give 3.
    const hasChanged =
      shownParts.some((part) => state[part] !== shown[part]) ||
      (state.terminals !== shown.terminals &&
        windowOfActiveTerminal(state) !== windowOfActiveTerminal(shown));
    // This has to come before the loop, since `show` builds the menus from `shown`.
    shown = state;
    if (hasChanged) for (const window of shell.windows) show(window);
  });
}
