/*
 * Connects the flow for saving and deleting a vault to the store and to the page. The caller sends
 * events; the flow runs save or remove and reports back through onSaved and onDismiss. Both
 * functions return a result, and a failed check becomes an error value instead of an exception.
 * Whether a save creates or updates is decided from the draft.
 */
import { useMachine } from "@xstate/react";
import { useSelector } from "react-redux";
import { fromPromise } from "xstate";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { createVaults, deleteVault, updateVault } from "#shared/actions/team.ts";
import { err, ok } from "#shared/result.ts";
import { teamOwnerIdSelector } from "#shared/state/user.ts";
import { allVaultsSelector } from "#shared/state/vaults.ts";
import type { VaultWithMembers } from "#shared/vaults/permissions.ts";
import { isCustomVault, isNewVaultWithMembers } from "#shared/vaults/vault-record.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { differsFrom, membersToSave } from "./vault-draft.ts";
import { type SavedVault, type VaultOutcome, vaultLifecycleFlow } from "./vault-lifecycle-flow.ts";

interface LifecycleOptions {
  /** The open vault without the user's edits, and with them. */
  vault: VaultWithMembers | undefined;
  draft: VaultWithMembers | undefined;
  onSaved(vault: SavedVault): void;
  onDismiss(): void;
}

/**
 * A draft that was not stored yet has nothing to delete. Beyond that, the user needs the right to
 * edit the list of members. The flow uses the same rule as its guard.
 */
export const canDeleteVault = (vault: VaultWithMembers | undefined): boolean =>
  isCustomVault(vault) && !isNewVaultWithMembers(vault) && vault!.permissions.has("editMembersList");

/** Runs the flow on the real requests. Their answers come once the state shows the change. */
export function useVaultLifecycle({ vault, draft, onSaved, onDismiss }: LifecycleOptions) {
  const runner = useWorkflows();
  const teamOwnerId = useSelector(teamOwnerIdSelector);
  const vaults = useSelector(allVaultsSelector);

  async function save(): Promise<VaultOutcome> {
    if (!teamOwnerId) return err(new Error("Team owner not found"));
    // An id of null ends here as well, before a request is made.
    if (!vault || !draft?.id) return err(new Error("Vault not found"));
    // The name goes out without outer spaces: " Ops " is saved as "Ops".
    const values = { vaultName: draft.name.trim(), newVaultMembers: membersToSave(draft, vault) };
    if (isNewVaultWithMembers(draft)) {
      // An earlier try may have created the vault, and lost only its answer.
      const created = vaults.find((each) => !differsFrom(draft, each));
      // Answers with the listed vault, so that trying again does not create a second one.
      if (created) return ok({ vault: created });
      return dispatchRequest(runner, createVaults, { teamOwnerId, vaults: [values] });
    }
    // The original members come from the vault without edits and the new ones from the draft, so
    // the request has both sides of the change.
    const stored = { vaultId: draft.id, teamOwnerId, originalVaultMembers: [...vault.members] };
    return dispatchRequest(runner, updateVault, { ...stored, ...values });
  }

  async function remove(): Promise<VaultOutcome> {
    return vault?.id ? dispatchRequest(runner, deleteVault, vault.id) : err(new Error("Vault not found"));
  }

  // The functions are provided anew on each render because they read the vault and the draft of
  // that render; kept from an earlier one, they would work on old edits.
  const [state, send] = useMachine(
    vaultLifecycleFlow.provide({
      actors: { saveVault: fromPromise(save), deleteVault: fromPromise(remove) },
      actions: { onSaveSuccess: (_, saved) => onSaved(saved), onDismiss },
      guards: { isDeleteAvailable: () => canDeleteVault(vault) },
    }),
  );
  // Read from a tag, so callers need not know which states of the flow are the waiting ones.
  return { state, send, isPending: state.hasTag("pending") };
}

export type VaultLifecycle = ReturnType<typeof useVaultLifecycle>;
