import { UserCancelDialogueError } from "#shared/errors.ts";
import { requestConfirmDialog } from "../../base/dialogs/promised-dialogs.ts";
import { type ConfirmDialogProps, pluralize } from "../../kit/index.ts";

async function confirmDiscarding(count: number, texts: Pick<ConfirmDialogProps, "title" | "text">) {
  const confirmButtonTitle = `Discard ${count} ${pluralize("file", count)}`;
  const answer = await requestConfirmDialog({
    ...texts,
    confirmButtonTitle,
    buttonColor: "destructive",
  }).catch(UserCancelDialogueError.swallow);
  return !(answer instanceof UserCancelDialogueError);
}

export const confirmDiscardingEdits = (count: number, hostName: string): Promise<boolean> =>
  confirmDiscarding(count, {
    title: "File editing is in progress",
    text: (
      <>
        There {count === 1 ? "is" : "are"} currently{" "}
        <b>
          {count} {pluralize("file", count)} being edited
        </b>{" "}
        on <b>{hostName}</b>. Do you want to discard {count === 1 ? "the file" : "all files"} and connect to a
        different server?
      </>
    ),
  });

export const confirmDiscardingAfterFailure = (names: string[]): Promise<boolean> =>
  confirmDiscarding(names.length, {
    title: "The upload has failed",
    text: (
      <>
        The host may now hold only a part of <b>{names.join(", ")}</b>. If you discard your{" "}
        {names.length === 1 ? "copy" : "copies"}, the rest is lost.
      </>
    ),
  });
