import { useEffect, useRef } from "react";
import { useDispatch, useSelector, useStore } from "react-redux";
import { windowTitleChanged } from "#shared/actions/windows.ts";
import { currentPathSelector, openLocalTerminal, openSerialConnection } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";
import { selectTabs, windowTerminalsSelector } from "#shared/state/terminals-selectors.ts";
import { useShortcutCallbacks } from "../base/shortcuts/use-shortcut-callbacks.ts";
import { windowId } from "../base/window/window-identity.ts";
import { defineStyles } from "../kit/define-styles.ts";
import { disposeTerminalsInSingletons } from "../sessions/connection-actions.ts";
import { selectNewTabPosition } from "./new-tab-position.ts";
import { TabScreen, type TabScreenProps } from "./tab-screen.tsx";

const useStyles = defineStyles()({
  // Hidden tabs leave the layout: a terminal then renders nothing, but keeps its text.
  tab: { height: "100%", "&[hidden]": { display: "none" } },
});

/** The content of all the window's tabs, of which at most one is visible. */
export function MainTabs({ NewTabScreen }: Pick<TabScreenProps, "NewTabScreen">) {
  const { classes } = useStyles();
  const tabs = useSelector((state: RootState) => selectTabs(state, windowId()));
  const currentPath = useSelector(currentPathSelector);
  useCleanUpTerminals();
  useWindowTitle(tabs.find(({ id }) => id === currentPath)?.title ?? "");
  useOpeningShortcuts();
  return tabs.map((tab) => (
    <div key={tab.id} hidden={tab.id !== currentPath} className={classes.tab}>
      <TabScreen tab={tab} onScreen={tab.id === currentPath} NewTabScreen={NewTabScreen} />
    </div>
  ));
}

/** The system shows this title in its window lists. */
function useWindowTitle(title: string): void {
  const dispatch = useDispatch();
  useEffect(() => {
    dispatch(windowTitleChanged({ title, windowId: windowId() }));
  }, [title, dispatch]);
}

/** Releases a terminal's live objects, however it was removed from the state. */
function useCleanUpTerminals(): void {
  const dispatch = useDispatch();
  const terminals = useSelector((state: RootState) => windowTerminalsSelector(state, windowId()));
  const previous = useRef(terminals);
  useEffect(() => {
    const vanished = cleanUpTerminals(terminals, previous.current);
    previous.current = terminals;
    if (vanished.length > 0) dispatch(disposeTerminalsInSingletons(vanished));
  }, [terminals, dispatch]);
}

const cleanUpTerminals = (
  current: Record<string, TerminalRecord>,
  previous: Record<string, TerminalRecord>,
): TerminalRecord[] => Object.values(previous).filter(({ id }) => !current[id]);

function useOpeningShortcuts(): void {
  const store = useStore<RootState>();
  const place = () => ({ windowId: windowId(), targetTabPosition: selectNewTabPosition(store.getState()) });
  useShortcutCallbacks({
    openLocalTerminal: () => store.dispatch(openLocalTerminal({ ...place(), connectionOrigin: "Shortcut" })),
    openSerialConnection: () => store.dispatch(openSerialConnection({ ...place(), source: "Shortcut" })),
  });
}
