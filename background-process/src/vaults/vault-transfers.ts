/*
 * Moves or copies records into a target vault on the user's behalf. Both transfers take the same
 * path: they build a context from the current state, which throws before any record is handed on
 * if the target may not be edited, then pass the records to the transfer functions and publish the
 * change once those have finished. The undo offer is a separate workflow that transfers nothing
 * itself.
 */
import { call, select } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import {
  canEditVaultDataSelector,
  defaultTeamKeySelector,
  vaultByConfigSelector,
} from "#shared/state/vaults.ts";
import { offerUndo } from "#shared/undo.ts";
import { type Transferable, VaultRightsError, type VaultTargetState } from "#shared/vaults/transfer.ts";
import { getVaultName } from "#shared/vaults/vault-record.ts";
import { publishChange } from "../records/serve-record-requests.ts";
import type { Store } from "../storage/store.ts";
import { type TransferContext, TransferTarget } from "./transfer/transfer-context.ts";
import type { TransferCopiesStore } from "./transfer/transfer-copies-store.ts";
import { copyRelatedEntities, type MoveOptions, transferEntities } from "./transfer/transfer-entities.ts";

export interface TransferServices {
  store: Store;
  settings: { isSyncingKeys(): boolean };
  copiesStorage: TransferCopiesStore;
}

/** With the user's rights as they are now. Throws if the user may not put records into the target vault. */
export function* makeContext(
  { store, settings, copiesStorage }: TransferServices,
  targetState: VaultTargetState,
): Workflow<TransferContext> {
  // One snapshot serves the whole context: canEdit goes on answering from this state, so rights
  // that change later go unnoticed. Build a new context for each transfer instead of keeping one.
  const state: RootState = yield* select();
  const target = new TransferTarget(targetState, defaultTeamKeySelector(state));
  const canEdit: TransferContext["canEdit"] = (record) => canEditVaultDataSelector(state, record);
  if (!canEdit(target.vault)) throw new VaultRightsError("You may not add anything to that vault.");
  // The key syncing setting is read once here and passed on as a plain boolean, so it cannot
  // change halfway through a transfer.
  return { store, target, copiesStorage, canEdit, isSyncingKeys: settings.isSyncingKeys() };
}

/** Waits for the user to take it back. Afterwards the records must be read again. */
export function* offerToUndoTransfer(
  windowId: number | undefined,
  word: "Moving" | "Copying",
  records: readonly Transferable[],
  targetState: VaultTargetState,
): Workflow {
  // The vault may not be found in the state, in which case the offer reads "to Unknown" instead of
  // failing.
  const vault = yield* select(vaultByConfigSelector, targetState);
  yield* offerUndo(windowId, word, records, `to ${vault ? getVaultName(vault) : "Unknown"}`);
}

export function* moveEntitiesToVault(
  services: TransferServices,
  records: readonly Transferable[],
  targetState: VaultTargetState,
  options?: MoveOptions,
): Workflow<Transferable[]> {
  const context = yield* makeContext(services, targetState);
  const moved = yield* call(() => transferEntities(records, context, options));
  // Reached only when the transfer has succeeded. If it throws, the error goes to the caller and
  // nothing is published from here.
  yield* publishChange(services.store);
  return moved;
}

export function* copyEntitiesToVault(
  services: TransferServices,
  records: readonly Transferable[],
  targetState: VaultTargetState,
): Workflow<Transferable[]> {
  // Must come before the records are filtered, since canEdit belongs to the context. A snippet the
  // user may only view goes on as a clone with an empty targetHosts, while other records go on as
  // they are.
  const context = yield* makeContext(services, targetState);
  // Whoever may only view a snippet may take its script, but not the hosts on which it runs.
  const allowed = records.map((record) =>
    record.entityName === "snippet" && !context.canEdit(record) ? record.clone({ targetHosts: [] }) : record,
  );
  const copies = yield* call(() => copyRelatedEntities(allowed, context));
  yield* publishChange(services.store);
  return copies;
}
