import { put, select, takeEvery } from "typed-redux-saga";
import type { Action } from "#shared/actions/create-action.ts";
import { destroyDialog, handleShowDialog, showDialogImpl } from "#shared/actions/dialogs.ts";
import { requestTaken, type Workflow } from "#shared/actions/requests.ts";
import { processLost } from "#shared/actions/settle-abandoned-requests.ts";
import { windowDestroyed } from "#shared/actions/windows.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { type DialogEntry, dialogsSelector } from "#shared/state/dialogs.ts";

/**
 * Turns dialog requests into entries that the windows show. A dialog that disappears without an answer, for
 * whatever reason, is answered here as cancelled.
 */
export function* watchRequestedDialogs(isWindowOpen: (windowId: number) => boolean): Workflow {
  const unanswered = new Set<string>();

  yield* takeEvery(showDialogImpl.request, function* ({ payload, meta }): Workflow {
    yield* put(requestTaken(meta.requestId));
    yield* put(handleShowDialog({ dialogData: payload, requestMeta: meta }));
  });
  yield* takeEvery(handleShowDialog, function* ({ payload: { dialogData, requestMeta } }): Workflow {
    const requestId = requestMeta.requestId ?? "";
    unanswered.add(requestId);
    const { target } = dialogData;
    if (target !== "all-windows" && !isWindowOpen(target)) yield* put(destroyDialog(requestId));
  });
  yield* takeEvery([showDialogImpl.success.type, showDialogImpl.failure.type], ({ meta }: Action) => {
    unanswered.delete(meta?.requestId ?? "");
  });
  yield* takeEvery(destroyDialog, function* ({ payload: requestId }): Workflow {
    if (!unanswered.delete(requestId)) return;
    yield* put(showDialogImpl.failure(new UserCancelDialogueError(), requestId));
  });

  // Cancel the dialogs that only this window could answer, and those that it had asked for.
  yield* takeEvery(windowDestroyed, ({ payload: windowId }) =>
    destroyDialogs(({ target, requestMeta }) => target === windowId || requestMeta.windowId === windowId),
  );
  // Dialogs that others asked for stay, and the reloaded page shows them.
  yield* takeEvery(processLost, ({ payload: processId }) =>
    destroyDialogs(({ requestMeta }) => requestMeta.windowId === processId),
  );
}

function* destroyDialogs(isLost: (entry: DialogEntry) => boolean): Workflow {
  const dialogs = yield* select(dialogsSelector);
  for (const [requestId, entry] of dialogs) if (isLost(entry)) yield* put(destroyDialog(requestId));
}
