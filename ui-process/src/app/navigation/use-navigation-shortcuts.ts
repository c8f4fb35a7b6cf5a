/*
 * Turns the user's navigation shortcuts into openTab and closeTab actions. The callbacks read the
 * store when a shortcut is pressed, not when the component renders, so they work on the tabs and
 * path of that moment.
 */
import { useStore } from "react-redux";
import {
  closeTab,
  currentPathSelector,
  HOSTS_TAB_ID,
  openTab,
  PF_TAB_ID,
  SFTP_TAB_ID,
  SNIPPETS_TAB_ID,
} from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { selectTabs } from "#shared/state/terminals-selectors.ts";
import { useShortcutCallbacks } from "../../base/shortcuts/use-shortcut-callbacks.ts";
import { windowId } from "../../base/window/window-identity.ts";
import { LAST_TAB_NUMBER } from "../../tabs/items/tab-shortcuts.tsx";

/** The paths of all tabs in the title row, in order. */
function tabPaths(state: RootState): string[] {
  return [state.navigation.homePath, SFTP_TAB_ID, ...selectTabs(state, windowId()).map(({ id }) => id)];
}

/** Binds the user's navigation shortcuts in this window. */
export function useNavigationShortcuts(): void {
  const store = useStore<RootState>();
  const open = (path: string | undefined) => path && store.dispatch(openTab(path));
  const step = (distance: number) => () => {
    const paths = tabPaths(store.getState());
    const current = paths.indexOf(currentPathSelector(store.getState()));
    // Both ends wrap around. With four paths, a step of 1 from index 3 gives 4 % 4 = 0, and a step
    // of -1 from index 0 gives -1, which at() reads as the last path.
    open(paths.at((current + distance) % paths.length));
  };
  useShortcutCallbacks({
    switchToTerminals: () => open(HOSTS_TAB_ID),
    switchToPortForwarding: () => open(PF_TAB_ID),
    switchToSnippets: () => open(SNIPPETS_TAB_ID),
    switchToTab(number: number) {
      const paths = tabPaths(store.getState());
      // Numbers count from 1, so 2 is SFTP. A number past the end gives undefined, which open
      // ignores.
      open(number === LAST_TAB_NUMBER ? paths.at(-1) : paths[number - 1]);
    },
    switchBottomTab: step(1),
    switchTopTab: step(-1),
    closeTab: () => store.dispatch(closeTab(currentPathSelector(store.getState()))),
  });
}
