/*
 * Moves records to the default team vault with the chosen credentials mode. The work runs as a
 * workflow on the given runner: it first derives the target state from the vault in the store,
 * then makes the move request, and the caller gets a promise for the whole.
 */
import { select } from "typed-redux-saga";
import { callRequest, type Workflow, type WorkflowRunner } from "#shared/actions/requests.ts";
import { moveToVault } from "#shared/actions/vaults.ts";
import type { CredentialsMode } from "#shared/records/credentials-mode.ts";
import { selectDefaultTeamVault } from "#shared/state/vaults.ts";
import { applyTeamVaultTargetState } from "#shared/vaults/transfer.ts";
import type { Placed } from "#shared/vaults/vault-record.ts";

/** Reads the vault when it is called: the team may be only a moment old. */
export function moveToTeamVault(
  runner: WorkflowRunner,
  entities: readonly Placed[],
  mode: CredentialsMode | null,
): Promise<void> {
  return runner
    .run(function* (): Workflow {
      const targetState = applyTeamVaultTargetState(yield* select(selectDefaultTeamVault), mode);
      yield* callRequest(moveToVault, { entities, targetState });
    })
    .toPromise();
}
