import type { ComponentType } from "react";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { withStyleWrapper, withTransitionScreen } from "../../kit/dialogs/dialog-frames.tsx";
import {
  AlertDialog,
  type AlertDialogProps,
  ConfirmDialog,
  InputDialog,
} from "../../kit/dialogs/message-dialogs.tsx";
import { dialogPromisify } from "./dialog-promisify.tsx";

/** Asks whether to go on; rejects with `UserCancelDialogueError` when the user says no. */
export const requestConfirmDialog = dialogPromisify.promisify(withStyleWrapper(ConfirmDialog));

/** Tells something that needs no answer. */
export const promisifiedAlertDialog = dialogPromisify.promisify(withStyleWrapper(AlertDialog));

/** Asks for one value. */
export const promisifiedInputDialog = dialogPromisify.promisify(withStyleWrapper(InputDialog));

interface ErrorNotice {
  title: AlertDialogProps["title"];
  message: AlertDialogProps["text"];
}

/** Resolves once the user has dismissed the error. */
export const requestErrorDialog = ({ title, message }: ErrorNotice): Promise<unknown> =>
  promisifiedAlertDialog({ title, text: message, type: "error" }).catch(UserCancelDialogueError.swallow);

/** Lets a flow take the whole window, fading in and out; it ends by its own buttons only. */
export const transitionScreenWrapper = <Props extends object>(Screen: ComponentType<Props>) =>
  dialogPromisify.promisify(withTransitionScreen(Screen), { noEsc: true });
