/*
 * Waits for fetches of Keyloom data and, if this device still has no passkeys, opens the set-up
 * dialog in one primary window. `wasOffered` and `focusedLast` live as long as the running
 * workflow and are shared by its listeners: focus changes move the one, a log-in or a missing
 * identity clears the other, and a successful fetch decides by both.
 */
import { put, select, take, takeEvery, takeLatest } from "typed-redux-saga";
import { loggedIn } from "#shared/actions/account.ts";
import { closeAllDialogsByName, type DialogName, showDialogImpl } from "#shared/actions/dialogs.ts";
import { fetchKeyloom } from "#shared/actions/keyloom.ts";
import { callRequest, type Workflow } from "#shared/actions/requests.ts";
import { windowFocused } from "#shared/actions/windows.ts";
import { isAuthorizedSelector } from "#shared/state/authorized.ts";
import { hasDialogOfNameSelector, signInDialogs } from "#shared/state/dialogs.ts";
import { keyloomDeviceSetupOffered, storeKeyloomData } from "#shared/state/keyloom.ts";
import {
  currentKeyloomDeviceSelector,
  isDone,
  keyloomDevicesSelector,
} from "#shared/state/keyloom-devices.ts";
import { requestPrimaryWindowForAnAction } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { settingsWindowId } from "#shared/window-ids.ts";

const DEVICE_DIALOG = "KeyloomSetupDeviceDialog";
const setupDialogs: DialogName[] = [DEVICE_DIALOG, "KeyloomSetupDialog", "KeyloomCompleteSetupDialog"];

/** Asks a device without passkeys to make them, once. */
export function* offerDeviceSetup(): Workflow {
  let wasOffered = false;
  let focusedLast = yield* select((state: RootState) => state.windows.lastFocused);

  yield* takeEvery(windowFocused, ({ payload }) => {
    if (payload !== settingsWindowId) focusedLast = payload;
  });
  // A new session and a new identity both begin without passkeys, and there is no other way to get any.
  yield* takeEvery(loggedIn, function* (): Workflow {
    wasOffered = false;
    // A dialog from the session before would wait for ever for passkeys that went with it.
    for (const name of setupDialogs) yield* put(closeAllDialogsByName(name));
  });
  yield* takeEvery(storeKeyloomData, ({ payload }) => {
    if (!payload.data) wasOffered = false;
  });

  const isDue = (state: RootState) =>
    !wasOffered &&
    currentKeyloomDeviceSelector(state)?.state === "idle" &&
    !hasDialogOfNameSelector(state, setupDialogs);

  // A newer fetch cancels an offer that is still waiting and begins again with its own
  // `needToGenerateCA`.
  yield* takeLatest(fetchKeyloom.success, function* ({ payload: { needToGenerateCA } }): Workflow {
    let state: RootState = yield* select();
    // Looks again after every action, since the offer can lapse while it waits, for example when a
    // set-up dialog is opened by other means. The loop therefore ends for two reasons, and the
    // check below tells them apart.
    while (isDue(state) && (!isAuthorizedSelector(state) || hasDialogOfNameSelector(state, signInDialogs))) {
      yield* take("*");
      state = yield* select();
    }
    if (!isDue(state)) return;
    const target =
      state.navigation.global.find(
        ({ windowId }) => windowId === focusedLast && windowId !== settingsWindowId,
      )?.windowId ?? (yield* callRequest(requestPrimaryWindowForAnAction, undefined));
    // Without a window the flag stays unset, so the next fetch can try again.
    if (target === undefined) return;

    wasOffered = true;
    // With this device idle and a laptop done the result is true; a third device that is not done
    // makes it false.
    const isCurrentDeviceLast = keyloomDevicesSelector(state).every(
      (row) => row.device.is_current_device || isDone(row),
    );
    yield* put(keyloomDeviceSetupOffered({ wizardID: crypto.randomUUID() }));
    yield* put(
      showDialogImpl.request({
        dialog: DEVICE_DIALOG,
        target,
        props: { needToGenerateCA, isCurrentDeviceLast },
        options: { closeOnBackdropClick: false, closeOnEscape: false },
      }),
    );
  });
}
