import { put, select, takeEvery } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import { rehydrate } from "#shared/state/lifecycle.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { changeColorScheme, receiveColorScheme } from "#shared/state/terminal-settings.ts";
import { updateTerminal } from "#shared/state/terminals.ts";
import {
  colorSchemeSelector,
  getTerminalColorSchemeSourceSelector,
} from "#shared/state/terminals-selectors.ts";
import { changeTheme } from "#shared/state/ui.ts";
import { windowId } from "../base/window/window-identity.ts";

/** Gives a new default scheme to this window's open terminals, except those that have one of their own. */
export function* followColorScheme(): Workflow {
  let shown = colorSchemeSelector(yield* select());
  // The theme counts too, because the default scheme can be "auto".
  yield* takeEvery([changeColorScheme, receiveColorScheme, changeTheme, rehydrate], function* (): Workflow {
    const state: RootState = yield* select();
    const former = shown;
    shown = colorSchemeSelector(state);
    if (shown === former) return;
    for (const terminal of Object.values(state.terminals.all)) {
      const follows =
        terminal.windowId === windowId() &&
        terminal.connectionProtocol !== "stream" &&
        terminal.colorScheme.name === former.name &&
        getTerminalColorSchemeSourceSelector(state, terminal).from === "global";
      if (follows) yield* put(updateTerminal({ id: terminal.id, changes: { colorScheme: shown } }));
    }
  });
}
