import { currentPathSelector } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isNewTab } from "#shared/state/tab-record.ts";
import { selectTabs } from "#shared/state/terminals-selectors.ts";
import { windowId } from "../base/window/window-identity.ts";

/** While the window shows a new-tab screen, its position: what is opened now takes its place. */
export function selectNewTabPosition(state: RootState): number | undefined {
  const path = currentPathSelector(state);
  const position = selectTabs(state, windowId()).findIndex((tab) => tab.id === path && isNewTab(tab));
  return position === -1 ? undefined : position;
}
