import { createReducer, createSelector } from "@reduxjs/toolkit";
import { logout } from "../actions/account.ts";
import { createAction } from "../actions/create-action.ts";
import { closeAllDialogsByName } from "../actions/dialogs.ts";
import { avatarsSelector, getAvatar } from "./avatars.ts";
import type { RootState } from "./root-reducer.ts";
import { isTeamOwnerSelector, teamMembersListSelector, teamMembersWithoutAccessSelector } from "./user.ts";
import { defaultWithCustomVaultsSelector } from "./vaults.ts";

export const GRANT_ACCESS_DIALOG = "GrantVaultsAccess";

/** Sets these waiting members aside: the dialog does not open by itself for them again in this run. */
export const hideGrantAccessDialog = createAction<{ user_id: number }[]>("grantAccess/HIDE_DIALOG");
export const forgetMembersSetAside = createAction("grantAccess/FORGET_MEMBERS_SET_ASIDE");
export const closeAllGrantAccessDialogs = () => closeAllDialogsByName(GRANT_ACCESS_DIALOG);

const initialState = { setAsideIds: [] as number[] };

export const grantAccess = createReducer(initialState, (builder) =>
  builder
    .addCase(hideGrantAccessDialog, (state, { payload }) => {
      state.setAsideIds = [...new Set([...state.setAsideIds, ...payload.map(({ user_id }) => user_id)])];
    })
    .addCase(forgetMembersSetAside, () => initialState)
    .addCase(logout.success, () => initialState),
);

export const membersWithoutAccessSelector = teamMembersWithoutAccessSelector;

/** Whether somebody waits for the user's answer who was not set aside. */
export const shouldOfferGrantAccessSelector = (state: RootState): boolean =>
  isTeamOwnerSelector(state) &&
  membersWithoutAccessSelector(state).some(({ user_id }) => !state.grantAccess.setAsideIds.includes(user_id));

/** The teammates whose permissions can be copied. */
export const membersWithAccessToVaultsSelector = createSelector(
  teamMembersListSelector,
  avatarsSelector,
  (members, avatars) =>
    members
      .filter(({ is_access_granted }) => is_access_granted)
      .map(({ email, user_id }) => ({
        email,
        userId: user_id,
        avatar: getAvatar(avatars, user_id),
      })),
);

/** The owner has the key of every vault, also of those that they only manage. */
export const selectAllVaultsWithGrantAccessPermission = createSelector(
  defaultWithCustomVaultsSelector,
  isTeamOwnerSelector,
  (vaults, isOwner) => (isOwner ? vaults : []),
);
