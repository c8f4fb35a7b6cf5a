import { put } from "typed-redux-saga";
import { attemptRequest, type Workflow, type WorkflowRunner } from "#shared/actions/requests.ts";
import { type ChangeVaultRequest, changeVault } from "#shared/actions/vaults.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { VaultRightsError } from "#shared/vaults/transfer.ts";
import type { Placed } from "#shared/vaults/vault-record.ts";
import { failureNotice } from "../base/snacks/failure-notice.ts";

/** How every screen moves or copies records. Resolves to their new versions, or to nothing after a cancel or a failure. */
export function requestChangeVault(
  runner: WorkflowRunner,
  request: ChangeVaultRequest,
): Promise<Placed[] | undefined> {
  return runner
    .run(function* (): Workflow<Placed[] | undefined> {
      const answer = yield* attemptRequest(changeVault, request);
      if (answer.ok) return answer.value.entities;
      const notice = noticeOf(answer.error, request);
      if (notice) yield* put(notice);
    })
    .toPromise();
}

function noticeOf(error: unknown, { operation }: ChangeVaultRequest) {
  if (error instanceof UserCancelDialogueError) {
    if (!error.isProcessLost) return undefined;
    // The process may have died just after the write, so the notice cannot say that nothing happened.
    return failureNotice(`${operation} interrupted`, "Check where the records are now, and try again.");
  }
  const message = error instanceof VaultRightsError ? error.message : "Nothing has been changed. Try again.";
  return failureNotice(`${operation} failed`, message);
}
