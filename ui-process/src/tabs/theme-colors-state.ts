import { SplitViewLayoutTree } from "#shared/split-view/split-view-layout-tree.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";
import {
  getTerminal,
  selectActiveTerminalTab,
  selectTerminalsByTab,
  selectWorkspaceByTab,
} from "#shared/state/terminals-selectors.ts";
import type { Workspace } from "#shared/state/workspace-record.ts";
import { colorSchemes } from "#shared/terminal/color-schemes.ts";
import { adaptiveTerminalColorsClasses, type ThemeColorsState } from "../kit/colors/adaptive-colors.ts";
import { useTerminalThemeColorsContext, useThemeColors } from "../kit/colors/terminal-theme-colors.tsx";
import { cx } from "../kit/define-styles.ts";

/** The terminal whose colours the window takes. In a split view it is the first pane's, whichever has the focus. */
export function selectShownTerminal(state: RootState, windowId: number): TerminalRecord | undefined {
  const tab = selectActiveTerminalTab(state, windowId);
  if (!tab) return undefined;
  const workspace = selectWorkspaceByTab(state, tab);
  if (workspace?.viewMode === "splitView") {
    return getTerminal(state, new SplitViewLayoutTree(workspace.layout).getFirstLeafId());
  }
  const usedId = workspace && selectUsedTerminalId(state, workspace);
  return usedId === undefined ? selectTerminalsByTab(state, tab)[0] : getTerminal(state, usedId);
}

/** The terminal of a workspace that is used now, or was last. */
export function selectUsedTerminalId(
  state: RootState,
  { orderedTerminalIds: ids, lastActiveTerminalId }: Workspace,
): string | undefined {
  return (
    ids.find((id) => getTerminal(state, id)?.isActive) ??
    ids.find((id) => id === lastActiveTerminalId) ??
    ids[0]
  );
}

/** What the window shows: one of the program's own pages, a terminal, or a connection flow. */
export function selectThemeColorsState(state: RootState, windowId: number): ThemeColorsState {
  const terminal = selectShownTerminal(state, windowId);
  if (!terminal) return "vaultTab";
  const workspace = selectWorkspaceByTab(state, selectActiveTerminalTab(state, windowId));
  if (workspace?.viewMode === "splitView")
    return workspace.maximizedTerminalId ? "connectionFlow" : "terminal";
  return terminal.connectionFlow ? "connectionFlow" : "terminal";
}

interface Surroundings {
  isDarkMode: boolean;
  themeColorsState: ThemeColorsState;
}

/** The classes that colour a terminal's surroundings like the terminal itself, or like the theme. */
export function useAdaptiveTerminalColors({ isDarkMode, themeColorsState }: Surroundings): string {
  const { terminalColors, isLightBackground } = useTerminalThemeColorsContext();
  const { terminalColors: flowColors } = useThemeColors(colorSchemes.getAutoScheme(isDarkMode));
  const isLight = themeColorsState === "terminal" ? isLightBackground : !isDarkMode;
  return cx(
    adaptiveTerminalColorsClasses.root,
    terminalColors,
    adaptiveTerminalColorsClasses[themeColorsState],
    themeColorsState === "connectionFlow" && flowColors,
    isLight && adaptiveTerminalColorsClasses.light,
  );
}
