import { currentPathSelector } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { selectTabByTerminalId } from "#shared/state/terminals-selectors.ts";

/** Whether this window shows the terminal's tab. */
export const isInActiveTab = (state: RootState, terminalId: string): boolean =>
  selectTabByTerminalId(state, terminalId)?.id === currentPathSelector(state);
