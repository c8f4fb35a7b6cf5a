import type { VaultConfig } from "../records/vault.ts";
import type { Placed } from "../vaults/vault-record.ts";
import { createAction } from "./create-action.ts";
import { createRequest } from "./create-request.ts";

export type VaultOperation = "Move" | "Copy";

export interface ChangeVaultRequest {
  /** Ties together the questions and usage events of one change. */
  wizardID: string;
  entities: readonly Placed[];
  targetState: VaultConfig;
  operation: VaultOperation;
  source: string;
  /** The user is offered to undo it. */
  cancelable: boolean;
}

/** Moves or copies records to another vault, and gives their new versions. */
export const changeVault = createRequest<ChangeVaultRequest, { entities: Placed[] }>("CHANGE_VAULT");

/** Has the Vaults page of the settings open a vault; `NEW_VAULT_ID` opens a new one. */
export const setSelectIdFromOutside = createAction<number | undefined>(
  "vaultsPage/SET_SELECT_ID_FROM_OUTSIDE",
);
