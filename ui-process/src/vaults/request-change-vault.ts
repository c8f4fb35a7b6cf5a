import { dispatchRequest, type WorkflowRunner } from "#shared/actions/requests.ts";
import { type ChangeVaultRequest, changeVault } from "#shared/actions/vaults.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { requestErrorDialog } from "../base/dialogs/promised-dialogs.ts";

/** How every screen moves or copies records. Gives their new versions, or nothing after a cancel or a shown failure. */
export async function requestChangeVault(runner: WorkflowRunner, request: ChangeVaultRequest) {
  try {
    return (await dispatchRequest(runner, changeVault, request)).entities;
  } catch (error) {
    if (error instanceof UserCancelDialogueError) return undefined;
    const isMove = request.operation === "Move";
    await requestErrorDialog({
      title: isMove ? "Move failed" : "Copy failed",
      message: `The records could not be ${isMove ? "moved" : "copied"} to that vault.`,
    });
    return undefined;
  }
}
