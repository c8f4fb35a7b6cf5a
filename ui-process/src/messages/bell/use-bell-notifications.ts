/*
 * Prepares the store's messages for the bell. Messages with a known action get a handler that
 * dispatches it, surveys and dismissed messages are dropped, and the rest is sorted once and split
 * in two. No message is in both results.
 */
import type { Dispatch } from "@reduxjs/toolkit";
import { useDispatch, useSelector } from "react-redux";
import { showDialogImpl } from "#shared/actions/dialogs.ts";
import {
  type InAppMessage,
  LOCAL_MESSAGE_ACTION_CLEANUP_SEP_KEYS,
  LOCAL_MESSAGE_ACTION_SSL_VERIFICATION_FAILED,
  MESSAGE_ACTION_CES_SURVEY,
  MESSAGE_ACTION_MIGRATE_TO_NEW_CRYPTO,
  MIGRATION_DIALOG,
  removeInAppMessages,
} from "#shared/state/in-app-messages.ts";
import { redirectTo } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";

export type BellMessage = InAppMessage & { actionHandler?(): void };

/**
 * Returns a function that makes the action, so that nothing is created or dispatched until the
 * button is pressed.
 */
function actionOfButton(inAppMessage: InAppMessage) {
  switch (inAppMessage.action) {
    case MESSAGE_ACTION_MIGRATE_TO_NEW_CRYPTO:
      return () =>
        showDialogImpl.request({ dialog: MIGRATION_DIALOG, target: "all-windows", props: { inAppMessage } });
    case LOCAL_MESSAGE_ACTION_SSL_VERIFICATION_FAILED:
      return () => redirectTo("Support");
    case LOCAL_MESSAGE_ACTION_CLEANUP_SEP_KEYS:
      return () => removeInAppMessages.request([inAppMessage.id]);
    default:
      return undefined;
  }
}

const mapInAppMessageActions = (messages: InAppMessage[], dispatch: Dispatch): BellMessage[] =>
  messages.map((message) => {
    const makeAction = actionOfButton(message);
    return makeAction ? { ...message, actionHandler: () => void dispatch(makeAction()) } : message;
  });

/** The messages that pop up and those of the list, each with the newest first. */
export function useBellNotifications() {
  const all = useSelector((state: RootState) => state.inAppMessages.objects);
  // Sorting works in place, but on the new array that `map` and `filter` have made, so the store's
  // own stays as it is.
  const shown = mapInAppMessageActions(all, useDispatch())
    .filter(({ action, dismissed }) => action !== MESSAGE_ACTION_CES_SURVEY && !dismissed)
    .sort((one, other) => Number(other.created_at ?? 0) - Number(one.created_at ?? 0));
  // In the list, seen instant messages precede the others whatever their age: instant ones of 1000
  // and 2000 and a plain one of 3000 give 2000, 1000, 3000.
  return {
    activeInstantNotifications: shown.filter(({ instant, is_seen }) => instant && !is_seen),
    listedNotifications: [
      ...shown.filter(({ instant, is_seen }) => instant && is_seen),
      ...shown.filter(({ instant }) => !instant),
    ],
  };
}
