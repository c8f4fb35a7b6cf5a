import type { Store } from "@reduxjs/toolkit";
import { markLocal } from "#shared/relay/mark-local.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { selectedVaultIdsSelector, selectVaults, vaultByConfigSelector } from "#shared/state/vaults.ts";
import type { Placed } from "#shared/vaults/vault-record.ts";

/** Adds the vault of a new record to those that this window shows, or the record would vanish once it is saved. */
export function showVaultOf(store: Pick<Store<RootState>, "getState" | "dispatch">, record: Placed): void {
  const state = store.getState();
  const selectedIds = selectedVaultIdsSelector(state);
  const id = vaultByConfigSelector(state, record)?.id ?? null;
  if (!selectedIds.includes(id)) store.dispatch(markLocal(selectVaults([...selectedIds, id])));
}
