import { PERSONAL_VAULT, vaultKeyOf } from "../records/vault.ts";
import type { RootState } from "./root-reducer.ts";

const personalVaultOnly = [PERSONAL_VAULT];

/** The vaults whose data the user may change. Without a team there is only the personal one. */
export const editableVaultsSelector = (_state: RootState) => personalVaultOnly;

export const canEditVaultOf = (state: RootState, record: Parameters<typeof vaultKeyOf>[0]): boolean =>
  editableVaultsSelector(state).some(({ encryptionKeyId }) => encryptionKeyId === vaultKeyOf(record));
