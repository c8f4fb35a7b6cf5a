/*
 * Decides what fills a tab: the new tab page handed in by the caller, a workspace or a single
 * terminal. Terminal tabs wait until the terminal widget has loaded, and a single terminal also
 * waits for its controller and colour scheme; meanwhile a plain block in the matching background
 * colour takes their place. The terminal views are imported on first use. A tab of unknown type is
 * logged and renders nothing.
 */
import { type ComponentType, memo, useEffect, useState } from "react";
import { useSelector } from "react-redux";
import { logger } from "#shared/logger/logger.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import {
  isNewTab,
  isTabWithTerminal,
  isWorkspaceTab,
  type TabRecord,
  type TerminalTab,
} from "#shared/state/tab-record.ts";
import { colorSchemeSelector, getTerminal } from "#shared/state/terminals-selectors.ts";
import { loadOnFirstUse } from "../base/window/load-on-first-use.tsx";
import { useWindowSingletons } from "../sessions/window-singletons.ts";
import { useControllers } from "./use-controllers.ts";

/**
 * Kept as a function of its own because it is used twice: by the lazy component below and by
 * useIsTerminalLoaded, which waits for the same import. The module is evaluated once however often
 * this is called.
 */
const loadTerminalView = async () => (await import("./single-terminal-view.tsx")).SingleTerminalView;
const SingleTerminalView = loadOnFirstUse(loadTerminalView);
const WorkspaceTabScreen = loadOnFirstUse(
  async () => (await import("./workspace/workspace-tab-screen.tsx")).WorkspaceTabScreen,
);

interface ShownTab<Tab extends TabRecord = TabRecord> {
  tab: Tab;
  onScreen: boolean;
}

export interface TabScreenProps extends ShownTab {
  NewTabScreen: ComponentType<{ onScreen: boolean }>;
}

/** The content of a tab. */
export const TabScreen = memo(function TabScreen({ tab, onScreen, NewTabScreen }: TabScreenProps) {
  const { tabType } = tab;
  const isUnknown = !isTabWithTerminal(tab) && !isNewTab(tab);
  // Logging in an effect reports an unknown type once per mounted tab and type, not on each
  // render.
  useEffect(() => {
    if (isUnknown) logger.exception("Cannot display a TabScreen, unknown tab type", new Error(tabType));
  }, [isUnknown, tabType]);
  if (isNewTab(tab)) return <NewTabScreen onScreen={onScreen} />;
  return isTabWithTerminal(tab) && <TerminalTabScreen tab={tab} onScreen={onScreen} />;
});

function TerminalTabScreen({ tab, onScreen }: ShownTab) {
  const isLoaded = useIsTerminalLoaded();
  if (!isLoaded) return <TerminalPlaceholder tab={tab} />;
  if (isWorkspaceTab(tab)) return <WorkspaceTabScreen tab={tab} onScreen={onScreen} />;
  return <StandaloneTerminal tab={tab as TerminalTab} onScreen={onScreen} />;
}

function useIsTerminalLoaded(): boolean {
  const { mediatorPool } = useWindowSingletons();
  // Starts as true when the pool already has its widget, so a tab mounted later skips the
  // placeholder.
  const [isLoaded, setLoaded] = useState(mediatorPool.isWidgetLoaded);
  useEffect(() => {
    if (!isLoaded) void Promise.all([mediatorPool.load(), loadTerminalView()]).then(() => setLoaded(true));
  }, [mediatorPool, isLoaded]);
  return isLoaded;
}

function TerminalPlaceholder({ tab }: Pick<ShownTab, "tab">) {
  const background = useSelector((state: RootState) => {
    // A tab without a terminalId, or one whose terminal is not in the store, falls back to the
    // background of the "auto" scheme.
    const terminal = "terminalId" in tab && getTerminal(state, tab.terminalId);
    return (terminal ? terminal.colorScheme : colorSchemeSelector(state, "auto")).backgroundColor;
  });
  return <div style={{ height: "100%", background }} />;
}

function StandaloneTerminal({ tab, onScreen }: ShownTab<TerminalTab>) {
  const { terminalId } = tab;
  const controller = useControllers([terminalId]).get(terminalId);
  const scheme = useSelector((state: RootState) => getTerminal(state, terminalId)?.colorScheme);
  if (!controller || !scheme) return <TerminalPlaceholder tab={tab} />;
  return <SingleTerminalView tabId={tab.id} controller={controller} scheme={scheme} onScreen={onScreen} />;
}
