/*
 * Provides the renaming and removing of tags as two promise chains: a dialog asks first, its
 * answer leads to a request, and a failure of either ends in an error dialog.
 */
import { deleteTag, saveTag } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { requestConfirmDialog, requestErrorDialog } from "../../base/dialogs/promised-dialogs.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { requestEditTagDialog } from "./edit-tag-dialog.tsx";

const showFailure = (title: string) => (error: unknown) => {
  // Cancelling rejects the dialog's promise as well, but that was the user's choice and needs no
  // message. A cancellation with isProcessLost set is reported like any other failure.
  if (error instanceof UserCancelDialogueError && !error.isProcessLost) return;
  void requestErrorDialog({ title, message: "The change could not be stored. Please try again." });
};

/** Renames or removes a tag on every host that the user may change, after asking. */
export function useTagChanges() {
  const runner = useWorkflows();
  return {
    // A rejected dialog skips the request and goes straight to the catch, so nothing is sent
    // unless the user confirmed.
    rename: (previousValue: string) =>
      requestEditTagDialog({ tag: { label: previousValue } })
        .then(({ label }) => dispatchRequest(runner, saveTag, { previousValue, newValue: label }))
        .catch(showFailure("The tag was not renamed")),
    remove: (label: string) =>
      requestConfirmDialog({
        title: "Remove tag",
        text: "Are you sure you want to delete tag?",
        confirmButtonTitle: "Remove",
        buttonColor: "destructive",
      })
        .then(() => dispatchRequest(runner, deleteTag, label))
        .catch(showFailure("The tag was not removed")),
  };
}
