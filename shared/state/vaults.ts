import { createReducer, createSelector, lruMemoize } from "@reduxjs/toolkit";
import { logout } from "../actions/account.ts";
import { createAction } from "../actions/create-action.ts";
import { deepEqual } from "../deep-equal.ts";
import {
  applyVaultConfig,
  DEFAULT_TEAM_VAULT_KEY,
  INITIAL_LOG_SETTINGS,
  INITIAL_VAULT_IDS,
  PERSONAL_VAULT,
  PERSONAL_VAULT_ID,
  UNKNOWN_DEFAULT_TEAM_VAULT_ID,
  UNKNOWN_DEFAULT_TEAM_VAULT_TARGET_STATE,
  vaultKeyOf,
} from "../records/vault.ts";
import { canEditVaultData, getVaultsWithMembers, type VaultWithMembers } from "../vaults/permissions.ts";
import { findPreferredVaultId, formatSelectedVaults, type VaultIds } from "../vaults/selection.ts";
import {
  getTeamVault,
  inVault,
  isOtherVault,
  isPersonalVault,
  isTeamVaultWithoutAccess,
  type Placed,
  type VaultMember,
  type VaultRecord,
} from "../vaults/vault-record.ts";
import type { RootState } from "./root-reducer.ts";
import {
  isAccessGrantedToUserSelector,
  isTeamOwnerSelector,
  isTeamSelector,
  userIdSelector,
} from "./user.ts";

export interface VaultLogSetting {
  vault_id: number | null;
  enabled: boolean;
}

interface VaultState {
  /** The team's vaults as the cloud service lists them; the personal vault is not among them. */
  items: VaultRecord[];
  members: VaultMember[];
  /** Differs from window to window. */
  selectedIds: (number | null)[];
  logs: VaultLogSetting[];
  defaultVaultIdForNewEntities: number | null;
}

export const setVaults = createAction<{ items: VaultRecord[] }>("vault/SET_VAULTS");
export const setVaultsMembers = createAction<VaultMember[]>("vault/SET_VAULTS_MEMBERS");
export const setVaultsLogSettings = createAction<VaultLogSetting[]>("vault/SET_LOG_SETTINGS");
/** The list has come from the service, or there is only the personal vault. */
export const vaultsLoaded = createAction<{ isTeamVault: boolean }>("vault/VAULTS_LOADED");
/** An action: the user chooses which vaults are shown. It reaches every window. For a window's own choice, wrap this or `selectPersonalVault` in `markLocal`. */
export const selectVaults = createAction<VaultIds | "all">("vault/SELECT_VAULTS");
export const selectPersonalVault = () => selectVaults([PERSONAL_VAULT_ID]);
export const setDefaultVaultIdForNewEntities = createAction<number | null>(
  "vault/SET_DEFAULT_VAULT_ID_FOR_NEW_ENTITIES",
);

const initialState: VaultState = {
  items: [],
  members: [],
  selectedIds: [...INITIAL_VAULT_IDS],
  logs: [...INITIAL_LOG_SETTINGS],
  defaultVaultIdForNewEntities: PERSONAL_VAULT_ID,
};

const selectableIds = (items: readonly VaultRecord[]) => [
  PERSONAL_VAULT_ID,
  ...items.filter((vault) => !isOtherVault(vault)).map(({ id }) => id),
];

/** Puts the default vault's id in place of its stand-in, and drops the ids of vanished vaults. */
function resolveIds(ids: VaultIds, items: readonly VaultRecord[]) {
  const defaultId = getTeamVault(items)?.id;
  const known = selectableIds(items);
  const named = ids.map((id) => (id === UNKNOWN_DEFAULT_TEAM_VAULT_ID ? (defaultId ?? id) : id));
  return [...new Set(named)].filter((id) => known.includes(id));
}

export const vault = createReducer(initialState, (builder) =>
  builder
    .addCase(setVaults, (state, { payload: { items } }) => {
      // The list is loaded anew at every sync; an equal one must not redraw every screen.
      if (deepEqual(state.items, items)) return state;
      const before = selectableIds(state.items);
      const gained = selectableIds(items).filter((id) => !before.includes(id));
      return { ...state, items, selectedIds: resolveIds([...state.selectedIds, ...gained], items) };
    })
    .addCase(setVaultsMembers, (state, { payload }) => {
      if (!deepEqual(state.members, payload)) state.members = payload;
    })
    .addCase(setVaultsLogSettings, (state, { payload }) => {
      if (!deepEqual(state.logs, payload)) state.logs = payload;
    })
    .addCase(selectVaults, (state, { payload }) => {
      const ids = payload === "all" ? selectableIds(state.items) : [...payload];
      if (!deepEqual(state.selectedIds, ids)) state.selectedIds = ids;
    })
    .addCase(setDefaultVaultIdForNewEntities, (state, { payload }) => {
      state.defaultVaultIdForNewEntities = payload;
    })
    .addCase(logout.success, () => initialState),
);

// The vaults

const itemsSelector = (state: RootState) => state.vault.items;
export const vaultsMembersSelector = (state: RootState) => state.vault.members;

const vaultsWithMembersSelector = createSelector(
  [itemsSelector, vaultsMembersSelector, userIdSelector, isTeamOwnerSelector],
  (items, members, userId, isTeamOwner) =>
    getVaultsWithMembers([PERSONAL_VAULT, ...items], members, userId, isTeamOwner),
);

const vaultsWhere = (keep: (vault: VaultWithMembers) => boolean) =>
  createSelector(vaultsWithMembersSelector, (vaults) => vaults.filter(keep));

/** The vaults whose records the user has, beginning with the personal one. */
export const vaultsSelector = vaultsWhere((vault) => !isOtherVault(vault));
export const otherVaultsSelector = vaultsWhere(isOtherVault);
export const allVaultsSelector = createSelector(vaultsSelector, otherVaultsSelector, (own, others) => [
  ...own,
  ...others,
]);
export const selectVaultWithMembersMap = createSelector(
  allVaultsSelector,
  (vaults) => new Map(vaults.map((each) => [each.id, each])),
);
export const defaultWithCustomVaultsSelector = createSelector(allVaultsSelector, (vaults) =>
  vaults.filter((each) => !isPersonalVault(each)),
);
const personalVaultSelector = (state: RootState) => vaultsSelector(state)[0]!;
export const selectDefaultTeamVault = (state: RootState) => getTeamVault(vaultsSelector(state));
/** The third argument of `sameVault`. */
export const defaultTeamKeySelector = (state: RootState) => selectDefaultTeamVault(state)?.encryptionKeyId;
export const isPendingAccessToTeamSelector = (state: RootState) =>
  isTeamVaultWithoutAccess(selectDefaultTeamVault(state));

export const vaultByConfigSelector = (state: RootState, record: Placed | null | undefined) =>
  record ? allVaultsSelector(state).find((each) => inVault(record, each)) : undefined;

/** Whether the user sees the records of the vault in which this one lies, or has lain until it was deleted. */
export const isVaultOpenSelector = (state: RootState, record: Placed): boolean =>
  vaultsSelector(state).some((vault) => !isTeamVaultWithoutAccess(vault) && inVault(record, vault));

export const logSettingsSelector = createSelector(
  allVaultsSelector,
  (state: RootState) => state.vault.logs,
  (vaults, logs) =>
    vaults.flatMap(({ id, encryptionKeyId }) => {
      const setting = logs.find(({ vault_id }) => vault_id === id);
      return setting ? { ...setting, encryptionKeyId } : [];
    }),
);

/** What `setupSessionLog` needs to know of the account. */
export const sessionLogRulesSelector = (state: RootState) => ({
  canWriteSessionLogs: userIdSelector(state) !== undefined,
  sessionLogsSettings: logSettingsSelector(state),
});

// Rights

export const editableVaultsSelector = vaultsWhere(canEditVaultData);
export const editableVaultKeysSelector = createSelector(editableVaultsSelector, (vaults) =>
  vaults.map(({ encryptionKeyId }) => encryptionKeyId),
);

/** Whether the user may put records into a vault, or change those in the vault of a record. */
export function canEditVaultDataSelector(state: RootState, target: VaultRecord | Placed | null | undefined) {
  if (!target) return false;
  return canEditVaultData(
    "isDefault" in target
      ? selectVaultWithMembersMap(state).get(target.id)
      : vaultByConfigSelector(state, target),
  );
}

export const canEditDefaultTeamVaultDataSelector = (state: RootState) =>
  canEditVaultDataSelector(state, UNKNOWN_DEFAULT_TEAM_VAULT_TARGET_STATE);

export const newVaultButtonTypeSelector = (state: RootState): "newVault" | undefined =>
  isTeamOwnerSelector(state) || (isTeamSelector(state) && isAccessGrantedToUserSelector(state))
    ? "newVault"
    : undefined;

export const isMultikeyAvailableSelector = (state: RootState) => state.entities.multikeys.length > 0;
export const isMultiKeyVisible = isMultikeyAvailableSelector;

// This window's selection

const chosenIdsSelector = (state: RootState) => state.vault.selectedIds;
export const selectedVaultIdsSelector = createSelector(chosenIdsSelector, itemsSelector, resolveIds);
export const selectedVaultsSelector = createSelector(
  vaultsSelector,
  selectedVaultIdsSelector,
  (vaults, ids) => vaults.filter(({ id }) => ids.includes(id)),
);
export const showVaultsEmptyScreenSelector = (state: RootState) =>
  selectedVaultIdsSelector(state).length === 0;

/** Tells whether a record lies in a selected vault. It stays the same function while the answers do. */
export const isInSelectedVaultsSelector = createSelector(
  [selectedVaultsSelector, chosenIdsSelector, defaultTeamKeySelector],
  (vaults, chosenIds, defaultKey) => {
    const keys = new Set(vaults.map((each) => vaultKeyOf(applyVaultConfig(each), defaultKey)));
    if (chosenIds.includes(UNKNOWN_DEFAULT_TEAM_VAULT_ID)) keys.add(defaultKey ?? DEFAULT_TEAM_VAULT_KEY);
    return hasKeyAmong(keys, defaultKey);
  },
);

const hasKeyAmong = lruMemoize(
  (keys: Set<number | null>, defaultKey: number | null | undefined) => (record: Placed) =>
    keys.has(vaultKeyOf(record, defaultKey)),
  deepEqual,
);

export const vaultTabLabelSelector = createSelector(
  vaultsSelector,
  selectedVaultIdsSelector,
  formatSelectedVaults,
);

/** For a picker with no room for the count beside its label. */
export function vaultPickerLabelSelector(state: RootState): string {
  const { label, selectedCount } = vaultTabLabelSelector(state);
  if (selectedVaultIdsSelector(state).length < 2) return label;
  return selectedCount === "all" ? "All vaults" : `${selectedCount} vaults`;
}

// Where new records go

export function defaultVaultToSaveSelector(state: RootState): VaultWithMembers {
  const id = findPreferredVaultId(selectedVaultIdsSelector(state), vaultsSelector(state));
  return selectVaultWithMembersMap(state).get(id) ?? personalVaultSelector(state);
}

export const selectDefaultVaultForNewEntities = (state: RootState): VaultWithMembers =>
  editableVaultsSelector(state).find(({ id }) => id === state.vault.defaultVaultIdForNewEntities) ??
  personalVaultSelector(state);
