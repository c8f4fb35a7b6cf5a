import { put, select, takeEvery } from "typed-redux-saga";
import { logout } from "#shared/actions/account.ts";
import { closeAllDialogsByName, showDialogImpl, updateDialogsByName } from "#shared/actions/dialogs.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { windowDestroyed } from "#shared/actions/windows.ts";
import { dialogsByNameSelector } from "#shared/state/dialogs.ts";
import {
  inAppMessageDetailsPressed,
  MESSAGE_ACTION_MIGRATE_TO_NEW_CRYPTO,
  MIGRATION_DIALOG,
  showFullScreenInAppMessages,
} from "#shared/state/in-app-messages.ts";

/** Opens the migration wizard for a message that demands it and has not been seen. */
export function* watchFullScreenMessages(): Workflow {
  yield* takeEvery(showFullScreenInAppMessages, function* ({ payload: forced }): Workflow {
    for (const { action, message_attributes } of forced) {
      yield* put(
        inAppMessageDetailsPressed({
          teamMemberID: message_attributes?.user_email,
          messageAction: action,
          auto: true,
        }),
      );
    }
    const inAppMessage = forced.find(
      ({ action, is_seen }) => action === MESSAGE_ACTION_MIGRATE_TO_NEW_CRYPTO && !is_seen,
    );
    const open = yield* select(dialogsByNameSelector, MIGRATION_DIALOG);
    if (!inAppMessage || open.length > 0) return;
    yield* put(
      showDialogImpl.request({ dialog: MIGRATION_DIALOG, target: "all-windows", props: { inAppMessage } }),
    );
  });

  // The other windows are covered while one works, and must not stay so when that one is closed.
  yield* takeEvery(windowDestroyed, function* ({ payload: windowId }): Workflow {
    const open = yield* select(dialogsByNameSelector, MIGRATION_DIALOG);
    if (!open.some(({ props }) => props.submittingWindowId === windowId)) return;
    yield* put(updateDialogsByName({ name: MIGRATION_DIALOG, props: { submittingWindowId: null } }));
  });
  yield* takeEvery(logout.success, function* (): Workflow {
    yield* put(closeAllDialogsByName(MIGRATION_DIALOG));
  });
}
