import { useEffect, useState } from "react";
import { useDispatch, useSelector, useStore } from "react-redux";
import { logger } from "#shared/logger/logger.ts";
import { closeTab } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import {
  isNewTab,
  isTabWithTerminal,
  isWorkspaceTab,
  type TabRecord,
  type TerminalTab,
} from "#shared/state/tab-record.ts";
import { updateTerminal } from "#shared/state/terminals.ts";
import { colorSchemeSelector, getTerminal } from "#shared/state/terminals-selectors.ts";
import { useWindowSingletons } from "../sessions/window-singletons.ts";
import { SingleTerminalView } from "./single-terminal-view.tsx";
import { WorkspaceTabScreen } from "./workspace-tab-screen.tsx";

interface TabScreenProps<Tab extends TabRecord = TabRecord> {
  tab: Tab;
  onScreen: boolean;
}

/** The content of a tab. */
export function TabScreen({ tab, onScreen }: TabScreenProps) {
  const { tabType } = tab;
  const isUnknown = !isTabWithTerminal(tab) && !isNewTab(tab);
  useEffect(() => {
    if (isUnknown) logger.exception("Cannot display a TabScreen, unknown tab type", new Error(tabType));
  }, [isUnknown, tabType]);
  return isTabWithTerminal(tab) && <TerminalTabScreen tab={tab} onScreen={onScreen} />;
}

function TerminalTabScreen({ tab, onScreen }: TabScreenProps) {
  const isLoaded = useIsWidgetLoaded();
  if (!isLoaded) return <TerminalPlaceholder tab={tab} />;
  if (isWorkspaceTab(tab)) return <WorkspaceTabScreen tab={tab} onScreen={onScreen} />;
  return <StandaloneTerminal tab={tab as TerminalTab} onScreen={onScreen} />;
}

function useIsWidgetLoaded(): boolean {
  const { mediatorPool } = useWindowSingletons();
  const [isLoaded, setLoaded] = useState(mediatorPool.isWidgetLoaded);
  useEffect(() => {
    if (!isLoaded) void mediatorPool.load().then(() => setLoaded(true));
  }, [mediatorPool, isLoaded]);
  return isLoaded;
}

function TerminalPlaceholder({ tab }: Pick<TabScreenProps, "tab">) {
  const background = useSelector((state: RootState) => {
    const terminal = "terminalId" in tab && getTerminal(state, tab.terminalId);
    return (terminal ? terminal.colorScheme : colorSchemeSelector(state, "auto")).backgroundColor;
  });
  return <div style={{ height: "100%", background }} />;
}

function StandaloneTerminal({ tab, onScreen }: TabScreenProps<TerminalTab>) {
  const { terminalId } = tab;
  const { connectionMap, mediatorPool } = useWindowSingletons();
  const dispatch = useDispatch();
  const store = useStore<RootState>();
  const scheme = useSelector((state: RootState) => getTerminal(state, terminalId)?.colorScheme);
  const connection = connectionMap.get(terminalId);
  if (!connection || !scheme) return null;

  const { protocol } = connection;
  const osc52Enabled = protocol !== "stream" && protocol !== "session-log";
  const markAsUnread = () => {
    const state = store.getState();
    const isShown = state.navigation.localPath === tab.id;
    if (isShown || getTerminal(state, terminalId)?.hasUnreadOutput) return;
    dispatch(updateTerminal({ id: terminalId, changes: { hasUnreadOutput: true } }));
  };
  return (
    <SingleTerminalView
      tabId={tab.id}
      mediator={mediatorPool.getOrCreateInstance(terminalId, { osc52Enabled })}
      connection={connection}
      onScreen={onScreen}
      onOutput={markAsUnread}
      scheme={scheme}
      onCloseRequest={(tabId) => dispatch(closeTab(tabId))}
    />
  );
}
