import { createSelector } from "@reduxjs/toolkit";
import { selectAllVaultsWithGrantAccessPermission } from "#shared/state/grant-access.ts";
import type { GrantAccessVault } from "./vault-choices.ts";

export const grantAccessVaultsSelector = createSelector(
  selectAllVaultsWithGrantAccessPermission,
  (vaults): GrantAccessVault[] =>
    vaults.flatMap(({ id, name, isDefault }) => (id ? [{ id, name, isDefault: Boolean(isDefault) }] : [])),
);
