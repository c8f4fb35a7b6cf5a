import { createAction } from "../actions/create-action.ts";
import type { VaultConfig } from "../records/vault.ts";
import type { BackReferences } from "../vaults/transfer.ts";
import type { Placed } from "../vaults/vault-record.ts";
import type { RootState } from "./root-reducer.ts";

export type ChangeVaultQuestion =
  "select_credentials_mode" | "resolve_conflicts" | "resolve_port_forwarding_conflicts";

/** What the "ChangeVault" dialog shows of one move or copy. */
interface ChangeVaultWizard {
  wizardID: string;
  windowId: number;
  step: ChangeVaultQuestion | "process" | "success";
  entities: readonly Placed[];
  targetState: VaultConfig;
  backReferences: BackReferences;
}

/** Merged into the wizard's state, so that its records travel only once. */
export const changeVaultWizardUpdated = createAction<Partial<ChangeVaultWizard> & { wizardID: string }>(
  "CHANGE_VAULT_WIZARD_UPDATED",
);
export const changeVaultWizardRemoved = createAction<string>("CHANGE_VAULT_WIZARD_REMOVED");

type Wizards = Readonly<Record<string, ChangeVaultWizard>>;

/** A plain reducer, because `createReducer` would traverse and freeze every record of a large selection. */
export function changeVaultWizards(state: Wizards = {}, action: { type: string }): Wizards {
  if (changeVaultWizardUpdated.match(action)) {
    const { wizardID } = action.payload;
    return { ...state, [wizardID]: { ...state[wizardID], ...action.payload } as ChangeVaultWizard };
  }
  if (!changeVaultWizardRemoved.match(action)) return state;
  const { [action.payload]: _, ...others } = state;
  return others;
}

export const changeVaultWizardSelector = (
  state: RootState,
  wizardID: string,
): ChangeVaultWizard | undefined => state.changeVaultWizards[wizardID];
