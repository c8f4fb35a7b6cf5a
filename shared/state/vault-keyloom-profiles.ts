/*
 * Holds the Keyloom profiles of vault members as one list with a single entry per user, however
 * many vaults name that user. Fetch and sync results go through the same merge, which replaces
 * what is known of one vault at a time, and logout empties the list. The selectors join the list
 * with a vault's visible members; the identities, public keys and profile links are derived from
 * that join.
 */
import { createReducer, createSelector } from "@reduxjs/toolkit";
import { logout } from "../actions/account.ts";
import { createRequest } from "../actions/create-request.ts";
import type { MemberKeyloomProfile } from "../cloud/keyloom.ts";
import type { PasskeyTypeName } from "../records/passkey-types.ts";
import { extractVisibleVaultMembers } from "../vaults/vault-record.ts";
import type { RootState } from "./root-reducer.ts";
import { selectVaultWithMembersMap } from "./vaults.ts";

type PublicKeys = { public_key: string }[];
/**
 * The reducer spreads this pair into the last two parameters of `updateVaultProfiles`, so the
 * order matters.
 */
type VaultProfiles = [vaultId: number, profiles: MemberKeyloomProfile[]];

/** Each profile has the ids of the vaults whose lists named its member. */
type Profiles = (MemberKeyloomProfile & { vaultIds: number[] })[];

export const fetchVaultKeyloomProfiles = createRequest<{ vaultId: number }, VaultProfiles>(
  "FETCH_VAULT_KEYLOOM_PROFILES",
);
/** `data` lacks the vaults whose profiles could not be fetched. */
export const syncVaultsKeyloomProfiles = createRequest<
  { vaults: { id: number }[] },
  { vaults: { id: number }[]; data: VaultProfiles[] }
>("SYNC_VAULTS_KEYLOOM_PROFILES");

/**
 * Replaces one vault's list and leaves the ids of other vaults alone. With user 1 held for vaults
 * [5, 7] and user 2 for [5], a new list for 5 that names only user 1 leaves user 1 with [7, 5] and
 * drops user 2.
 */
function updateVaultProfiles(held: Profiles, vaultId: number, listed: MemberKeyloomProfile[]): Profiles {
  const byUser = new Map(
    held.map((each) => [each.user_id, { ...each, vaultIds: each.vaultIds.filter((id) => id !== vaultId) }]),
  );
  for (const entry of listed) {
    const known = byUser.get(entry.user_id) ?? { ...entry, vaultIds: [] };
    // A user already held keeps the stored fields; only `keyloom_id` is taken from the new entry.
    byUser.set(entry.user_id, {
      ...known,
      keyloom_id: entry.keyloom_id,
      vaultIds: [...known.vaultIds, vaultId],
    });
  }
  return [...byUser.values()].filter(({ vaultIds }) => vaultIds.length > 0);
}

const initialState = { profiles: [] as Profiles };

export const vaultKeyloomProfiles = createReducer(initialState, (builder) =>
  builder
    .addCase(fetchVaultKeyloomProfiles.success, (state, { payload }) => {
      state.profiles = updateVaultProfiles(state.profiles, ...payload);
    })
    .addCase(syncVaultsKeyloomProfiles.success, (state, { payload: { vaults, data } }) => {
      for (const pair of data) state.profiles = updateVaultProfiles(state.profiles, ...pair);
      const named = new Set(state.profiles.flatMap(({ vaultIds }) => vaultIds));
      // Compares with `vaults`, not `data`: with vaults 1 and 2 synced, data for 1 alone and ids
      // 1, 2 and 3 held, only 3 is emptied, so a failed fetch for 2 keeps its profiles.
      for (const stale of named.difference(new Set(vaults.map(({ id }) => id)))) {
        state.profiles = updateVaultProfiles(state.profiles, stale, []);
      }
    })
    .addCase(logout.success, () => initialState),
);

export const vaultKeyloomProfilesSelector = (state: RootState) => state.vaultKeyloomProfiles.profiles;

/** The profiles of a vault's visible members, each with its membership. */
export const selectVaultKeyloomProfiles = createSelector(
  vaultKeyloomProfilesSelector,
  (state: RootState, vaultId: number | null) => selectVaultWithMembersMap(state).get(vaultId),
  (profiles, vault) =>
    profiles.flatMap((profile) => {
      const member = extractVisibleVaultMembers(vault).find(({ user_id }) => user_id === profile.user_id);
      return member ? { ...profile, member } : [];
    }),
);

/**
 * A visible member's profile may have come from another vault's list, so the vault's own id must
 * also be among `vaultIds`. A null id matches none.
 */
export const selectVaultHasKeyloomProfiles = (state: RootState, vaultId: number | null): boolean =>
  selectVaultKeyloomProfiles(state, vaultId).some(({ vaultIds }) => vaultIds.some((id) => id === vaultId));

const identitiesSelector = createSelector(selectVaultKeyloomProfiles, (profiles) =>
  profiles.flatMap(({ keyloom_id }) => keyloom_id ?? []),
);

const linesOf = (keys: PublicKeys) => keys.map(({ public_key }) => public_key);
/**
 * The text before the first space, or the whole line if it has none, so there is always a first
 * element.
 */
const typeOf = (line: string) => line.split(" ", 1)[0]!;

/** The public keys of devices, sorted by type, and then those of security keys. */
export const selectVaultKeyloomPasskeys = createSelector(identitiesSelector, (identities) => [
  ...identities
    .flatMap((each) => linesOf(each.device_bound_keys))
    .sort((one, other) => typeOf(one).localeCompare(typeOf(other))),
  ...identities.flatMap((each) => linesOf(each.security_key_bound_keys)),
]);

/** The base address of public profiles, as the account record names it. */
export const keyloomSiteSelector = (state: RootState) => String(state.user.account.keyloom_site ?? "");

/**
 * The username is escaped, so "a/b" becomes "a%2Fb" and stays one path segment.
 */
export const getKeyloomProfileLink = (site: string, username: string, type?: PasskeyTypeName) =>
  `${site}/${encodeURIComponent(username)}${type ? `/${type}` : ""}`;

/** The links to the public profiles of a vault's members. */
export const selectVaultKeyloomIDs = createSelector(
  identitiesSelector,
  keyloomSiteSelector,
  (identities, site) => identities.map(({ username }) => getKeyloomProfileLink(site, username)),
);
