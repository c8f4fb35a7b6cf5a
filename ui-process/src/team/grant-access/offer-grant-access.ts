import { put, select, take } from "typed-redux-saga";
import { showDialogImpl } from "#shared/actions/dialogs.ts";
import { attemptRequest, type Workflow } from "#shared/actions/requests.ts";
import { isAuthorizedSelector } from "#shared/state/authorized.ts";
import { dialogsByNameSelector, hasOpenedDialogsSelector } from "#shared/state/dialogs.ts";
import {
  GRANT_ACCESS_DIALOG,
  hideGrantAccessDialog,
  membersWithoutAccessSelector,
  shouldOfferGrantAccessSelector,
} from "#shared/state/grant-access.ts";
import { currentPathSelector, isPotentialHomePath } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { settingsWindowId } from "#shared/window-ids.ts";
import { lastFocusedWindowSelector } from "../../base/window/window-focus-selectors.ts";
import { windowId } from "../../base/window/window-identity.ts";

/** Of the primary windows that show a vault screen, the one last used. Every window comes to the same answer. */
function askingWindowOf(state: RootState): number | undefined {
  const ids = state.navigation.global
    .filter(({ windowId, path }) => windowId !== settingsWindowId && isPotentialHomePath(path))
    .map(({ windowId }) => windowId);
  return ids.find((id) => id === lastFocusedWindowSelector(state)) ?? ids[0];
}

const isDue = (state: RootState) =>
  shouldOfferGrantAccessSelector(state) &&
  isAuthorizedSelector(state) &&
  // The other windows learn of this one's path a moment later.
  isPotentialHomePath(currentPathSelector(state)) &&
  askingWindowOf(state) === windowId() &&
  !hasOpenedDialogsSelector(state, windowId()) &&
  dialogsByNameSelector(state, GRANT_ACCESS_DIALOG).length === 0;

/** Tells a team's owner that somebody waits for access, but never over a terminal or another dialog. */
export function* offerGrantAccess(): Workflow {
  while (true) {
    while (!(yield* select(isDue))) yield* take("*");
    const offered = yield* select(membersWithoutAccessSelector);
    const shown = yield* attemptRequest(showDialogImpl, {
      dialog: GRANT_ACCESS_DIALOG,
      target: windowId(),
      options: { closeOnBackdropClick: false },
    });
    // A dialog that cannot be shown must not be asked for again and again.
    if (!shown.ok) yield* put(hideGrantAccessDialog(offered));
    yield* take("*");
  }
}
