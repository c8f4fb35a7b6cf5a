import type { RootState } from "#shared/state/root-reducer.ts";
import { isNewTab, isTerminalTab, type TabRecord } from "#shared/state/tab-record.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";
import { getTerminal, selectWorkspaceByTab } from "#shared/state/terminals-selectors.ts";

/** Without a terminal, the icon is that of several. */
export function getConnectionIconType(
  terminal: Pick<TerminalRecord, "connectionProtocol" | "osName"> | undefined,
): string {
  if (!terminal) return "workspace";
  const { connectionProtocol: protocol, osName } = terminal;
  if (protocol === "session-log") return protocol;
  if (osName) return osName;
  return protocol === "local" || protocol === "stream" || protocol === "serial" ? protocol : "prompt";
}

export function selectTabIconType(state: RootState, tab: TabRecord): string {
  if (isNewTab(tab)) return "new-tab";
  if (isTerminalTab(tab)) return getConnectionIconType(getTerminal(state, tab.terminalId));
  return selectWorkspaceByTab(state, tab)?.workspaceMode === "snippet" ? "snippet" : "workspace";
}
