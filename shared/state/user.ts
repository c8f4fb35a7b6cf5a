import { createReducer, createSelector } from "@reduxjs/toolkit";
import {
  logout,
  refreshUserProfile,
  setUserDevices,
  setUserProfile,
  type UserDevice,
  type UserProfile,
} from "../actions/account.ts";
import { getTeamInvitesList, getTeamMembersList } from "../actions/team.ts";
import type { TeamInviteRecord, TeamMemberRecord } from "../cloud/team.ts";
import { initPresenceEffect } from "./presence.ts";
import type { RootState } from "./root-reducer.ts";

interface TeamRecord {
  id?: number;
  name?: string;
  /** The user's own role. */
  role?: string;
  is_owner?: boolean;
  owner_id?: number;
  /** The owner's e-mail. */
  owner?: string;
  two_factor_auth?: boolean;
  realtime_collaboration?: boolean;
  [field: string]: unknown;
}

interface UserState extends UserProfile {
  /** Empty while nobody is signed in. */
  username: string;
  team: TeamRecord | null;
  team_members: TeamMemberRecord[];
  team_invites: TeamInviteRecord[];
  /** Null until the team's data has come. */
  hasAccessToSharedData: boolean | null;
  isTeamDataStale: boolean;
  access_objects: unknown[];
  devices: UserDevice[];
}

const initialState: UserState = {
  username: "",
  team: null,
  account: {
    id: null,
    user_id: null,
    is_email_confirmed: true,
    two_factor_auth: false,
    team: false,
    updated_at: "",
    feature_toggles: null,
    registered_at: "",
    now: "",
    full_name: "",
    company: "",
    address: "",
    country_code: "",
    authorized_features: null,
    has_sso: false,
    team_display_name: "",
    is_subscribed_to_marketing_emails: false,
  },
  team_members: [],
  team_invites: [],
  hasAccessToSharedData: null,
  isTeamDataStale: true,
  access_objects: [],
  devices: [],
};

/** What the device has stored of a team has no id, and lacks most of the rest: that stays as it is known. */
function layOverTeam(known: TeamRecord | null, given: UserProfile["team"]): TeamRecord | null {
  if (given === undefined) return known;
  return given && given.id === undefined ? { ...known, ...given } : given;
}

/** Merges a profile into the state. Existing fields are only kept if the profile is of the same user. */
function layOver(state: UserState, profile: UserProfile): UserState {
  const isSame = (state.account.user_id ?? null) === (profile.account.user_id ?? null);
  const base = isSame ? state : initialState;
  const account = { ...base.account, ...(profile.team && { team: true }), ...profile.account };
  return {
    ...base,
    ...profile,
    username: profile.username ?? account.email ?? base.username,
    team: account.team ? layOverTeam(base.team, profile.team) : (profile.team ?? null),
    account,
  };
}

/** The account that is signed in, with its team and devices. */
export const user = createReducer(initialState, (builder) =>
  builder
    .addCase(setUserProfile, (state, { payload }) => layOver(state, payload))
    .addCase(refreshUserProfile.success, (state, { payload }) => layOver(state, payload))
    .addCase(setUserDevices, (state, { payload }) => {
      state.devices = payload;
    })
    .addCase(getTeamMembersList.success, (state, { payload }) => {
      state.team_members = payload;
    })
    .addCase(getTeamInvitesList.success, (state, { payload }) => {
      state.team_invites = payload;
    })
    .addCase(initPresenceEffect.success, (state, { payload }) => {
      state.team_members = payload.members;
      state.team_invites = payload.invites;
    })
    .addCase(logout.success, () => initialState),
);

export const userSelector = (state: RootState): UserState => state.user;
export const userAccountSelector = (state: RootState) => state.user.account;
export const userIdSelector = (state: RootState): number | undefined =>
  state.user.account.user_id ?? undefined;
/** The account's e-mail. */
export const usernameSelector = (state: RootState): string => state.user.username;
export const userFullNameSelector = (state: RootState): string => state.user.account.full_name ?? "";
export const userDisplayedNameSelector = (state: RootState): string | undefined =>
  userFullNameSelector(state) || usernameSelector(state) || undefined;
/** Whether the user is signed in to an account. For whether the interface is unlocked, see `isAuthorizedSelector`. */
export const isUserAuthorizedSelector = (state: RootState): boolean => usernameSelector(state) !== "";
export const isUserUnauthorizedSelector = (state: RootState): boolean => !isUserAuthorizedSelector(state);
export const isUserWithoutSyncSelector = isUserUnauthorizedSelector;
/** Whether the account's service has a model that writes commands. */
export const shouldShowShellAssistSelector = (state: RootState): boolean =>
  Object(state.user.account.authorized_features).shell_assist === true;

/** How the account's records are encrypted: "v3" until it has been migrated to the newer schema. */
export function accountFeatureToggles({ account }: Pick<UserProfile, "account">): {
  encryption_schema: "v3" | "v5";
} {
  const toggles = account.feature_toggles as { encryption_schema?: "v3" | "v5" } | null | undefined;
  return { ...toggles, encryption_schema: toggles?.encryption_schema ?? "v3" };
}

export const currentDeviceSelector = (state: RootState): UserDevice | undefined =>
  state.user.devices.find(({ is_current }) => is_current);
export const deviceIdSelector = (state: RootState): number | undefined => currentDeviceSelector(state)?.id;
/** This device's name in the account. */
export const deviceNameSelector = (state: RootState): string | undefined =>
  currentDeviceSelector(state)?.name;

export const teamInfoSelector = (state: RootState): TeamRecord | null => state.user.team;
export const isTeamSelector = (state: RootState): boolean => state.user.account.team === true;
export const isAccessDeclinedSelector = (state: RootState): boolean =>
  state.user.account.is_access_declined === true;
export const isTeamOwnerSelector = (state: RootState): boolean => state.user.team?.is_owner === true;
export const isTeamMemberSelector = (state: RootState): boolean =>
  isTeamSelector(state) && !isTeamOwnerSelector(state);
export const teamRoleSelector = (state: RootState): string | undefined => state.user.team?.role;
export const teamNameSelector = (state: RootState): string | undefined => state.user.team?.name;
export const teamMultiplayerSelector = (state: RootState): boolean | undefined =>
  state.user.team?.realtime_collaboration;
export const teamForced2FASelector = (state: RootState): boolean | undefined =>
  state.user.team?.two_factor_auth;
export const isEnterprisePlanSelector = (state: RootState): boolean => Boolean(state.user.enterprise);
export const isAccessGrantedToUserSelector = (state: RootState): boolean =>
  state.user.hasAccessToSharedData === true;
/** People join an enterprise through its departments. */
export const isShowInvitationLinkSelector = (state: RootState): boolean =>
  isTeamOwnerSelector(state) && !isEnterprisePlanSelector(state);

export const teamMembersListSelector = (state: RootState) => state.user.team_members;
export const teamInvitesListSelector = (state: RootState) => state.user.team_invites;
export const teamMembersWithoutAccessSelector = createSelector(teamMembersListSelector, (members) =>
  members.filter(({ is_access_granted }) => !is_access_granted),
);

export const teamOwnerIdSelector = (state: RootState): number | undefined => state.user.team?.owner_id;
export const teamOwnerEmailSelector = (state: RootState): string | undefined => state.user.team?.owner;
/** The user is in a team, and its owner is known. */
export const hasTeamWithOwnerSelector = (state: RootState): boolean =>
  Boolean(userIdSelector(state) && teamOwnerIdSelector(state) && teamOwnerEmailSelector(state));
const teamOwnerSelector = (state: RootState) =>
  state.user.team_members.find(({ user_id }) => user_id === teamOwnerIdSelector(state));
export const teamOwnerFullNameSelector = (state: RootState): string =>
  teamOwnerSelector(state)?.full_name ?? "";
export const teamOwnerActivitySelector = (state: RootState): string | undefined =>
  teamOwnerSelector(state)?.latest_activity;

/** The user themselves or one of their teammates. */
export const userByUserIdSelector = createSelector(
  [
    userAccountSelector,
    usernameSelector,
    teamMembersListSelector,
    (_: RootState, id: number | undefined) => id,
  ],
  ({ user_id, full_name = "" }, email, members, id) => {
    if (id === undefined) return undefined;
    return id === user_id
      ? { user_id: id, email, full_name }
      : members.find((member) => member.user_id === id);
  },
);
