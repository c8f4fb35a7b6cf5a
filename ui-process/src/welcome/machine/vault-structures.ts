/*
 * Offers ready-made lists of vault rows for each structure a user can choose, and turns the edited
 * rows into the names to create. The type and the list of structures both derive from the one
 * table, so a new key there extends them too.
 */
import { FORBIDDEN_VAULT_NAMES } from "#shared/vaults/vault-record.ts";

export interface VaultRow {
  id: string;
  name: string;
  editable: boolean;
  removable: boolean;
}

export const createNewVaultObject = (name: string, isFree = true): VaultRow => ({
  id: crypto.randomUUID(),
  name,
  editable: isFree,
  removable: isFree,
});

/**
 * The wrapper keeps map's index away from `isFree`, where 0 would lock the first row.
 */
const rows = (...names: string[]) => names.map((name) => createNewVaultObject(name));

export const vaultsByStructureType = {
  Plain: [createNewVaultObject("Team", false)],
  Clients: rows("Client 1", "Client 2", "Client 3"),
  Projects: rows("Project 1", "Project 2", "Project 3"),
  Groups: rows("DevOps", "Security", "QA"),
  Environments: rows("Production", "Staging", "Testing"),
};

export type VaultsStructure = keyof typeof vaultsByStructureType;

export const vaultsStructureTypes = Object.keys(vaultsByStructureType) as VaultsStructure[];

/** The vaults that have to be made for these rows. One name that the service refuses would lose them all. */
export function namesOfNewVaults(vaults: readonly VaultRow[]): string[] {
  const names = vaults.map(({ name }) => name.trim()).filter((name) => !FORBIDDEN_VAULT_NAMES.includes(name));
  // Duplicates fall away after trimming: "Client 1", " Client 1 " and "" give just "Client 1".
  return [...new Set(names)].filter(Boolean);
}
