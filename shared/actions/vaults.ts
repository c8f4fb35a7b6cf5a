import type { CredentialsMode } from "../records/credentials-mode.ts";
import type { GroupFields } from "../records/group.ts";
import type { VaultConfig } from "../records/vault.ts";
import type { ConflictResolutions, VaultTargetState } from "../vaults/transfer.ts";
import type { Placed } from "../vaults/vault-record.ts";
import { createAction } from "./create-action.ts";
import { createRequest } from "./create-request.ts";

export type VaultOperation = "Move" | "Copy";

export interface ChangeVaultRequest {
  /** Ties together the questions and usage events of one change. */
  wizardID: string;
  entities: readonly Placed[];
  targetState: VaultConfig;
  /** A group of the target vault, into which moved hosts and groups go. */
  targetGroup?: GroupFields;
  operation: VaultOperation;
  source: string;
  /** The user is offered to undo it. */
  cancelable: boolean;
}

/** Moves or copies records to another vault, and gives their new versions. */
export const changeVault = createRequest<ChangeVaultRequest, { entities: Placed[] }>("CHANGE_VAULT");

/** Moves records without a question. Of what they need, a copy goes along, unless the user has chosen otherwise. */
export const moveToVault = createRequest<
  {
    entities: readonly Placed[];
    targetState: VaultTargetState;
    cancelable?: boolean;
    conflictResolutions?: Partial<ConflictResolutions>;
  },
  { entities: Placed[] }
>("MOVE_TO_VAULT");

const wizardAnswer = <Answer>(step: string) =>
  createAction<{ wizardID: string; windowId: number; payload: Answer }>(`CHANGING_VAULT_WIZARD/${step}`);

/** What the user answers at each step of a change of vault. */
export const changingVaultWizard = {
  select_credentials_mode: wizardAnswer<CredentialsMode>("select_credentials_mode"),
  resolve_conflicts: wizardAnswer<ConflictResolutions["resolution"]>("resolve_conflicts"),
  resolve_port_forwarding_conflicts: wizardAnswer<ConflictResolutions["pfRuleResolution"]>(
    "resolve_port_forwarding_conflicts",
  ),
  closed: createAction<{ wizardID: string; windowId: number }>("CHANGING_VAULT_WIZARD/closed"),
};

/** Has the Vaults page of the settings open a vault; `NEW_VAULT_ID` opens a new one. */
export const setSelectIdFromOutside = createAction<number | undefined>(
  "vaultsPage/SET_SELECT_ID_FROM_OUTSIDE",
);
