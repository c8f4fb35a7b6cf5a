import { PERSONAL_VAULT_ID } from "../records/vault.ts";
import { canEditVaultData, type VaultWithMembers } from "./permissions.ts";
import { getTeamVault, type VaultRecord } from "./vault-record.ts";

/** The ids of the vaults that a window shows; null is the personal vault. */
export type VaultIds = readonly (number | null)[];

export function formatSelectedVaults(
  vaults: readonly VaultRecord[],
  selectedIds: VaultIds,
): { label: string; selectedCount: number | "all" } {
  const selectedCount = selectedIds.length < vaults.length ? selectedIds.length : "all";
  if (selectedIds.length !== 1) return { label: "Vaults", selectedCount };
  return { label: vaults.find(({ id }) => id === selectedIds[0])?.name || "Unnamed", selectedCount };
}

/** Where a new record goes while several vaults are shown: it should be private if it can, and stay in view. */
export function findPreferredVaultId(selectedIds: VaultIds, vaults: readonly VaultWithMembers[]) {
  if (selectedIds.includes(PERSONAL_VAULT_ID)) return PERSONAL_VAULT_ID;
  const candidates = vaults.filter((vault) => selectedIds.includes(vault.id) && canEditVaultData(vault));
  return (getTeamVault(candidates) ?? candidates[0])?.id ?? PERSONAL_VAULT_ID;
}
