import type { Store } from "@reduxjs/toolkit";
import { analytics } from "#shared/actions/analytics.ts";
import { hasOpenedDialogsSelector } from "#shared/state/dialogs.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { generateNewTabId } from "#shared/state/tab-record.ts";
import { addNewTab } from "#shared/state/tabs.ts";
import { windowId } from "../base/window/window-identity.ts";
import { requestCommandPaletteToggle } from "../command-palette/palette-state.ts";
import { typeAhead } from "../command-palette/type-ahead.ts";

/** Opens a new-tab screen. What the user types before it is there is kept for its search. */
export function openNewTab(
  store: Store<RootState>,
  newTabScreenOpenedVia: "Add Connection Button" | "Shortcut",
): void {
  if (!hasOpenedDialogsSelector(store.getState(), windowId())) {
    store.dispatch(requestCommandPaletteToggle({ isOpen: false }));
    typeAhead.hold();
  }
  store.dispatch(
    addNewTab({ id: generateNewTabId(), title: "New Tab", windowId: windowId(), tabType: "newTab" }),
  );
  store.dispatch(analytics("newTabScreenOpened", { newTabScreenOpenedVia }));
}
