import { createReducer } from "@reduxjs/toolkit";
import { logout, refreshUserProfile, setUserProfile, type UserProfile } from "../actions/account.ts";
import type { RootState } from "./root-reducer.ts";

const initialState: UserProfile = { username: "", account: { user_id: null } };

/** The account that is signed in. */
export const user = createReducer(initialState, (builder) =>
  builder
    .addCase(setUserProfile, (_, { payload }) => payload)
    .addCase(refreshUserProfile.success, (_, { payload }) => payload)
    .addCase(logout.success, () => initialState),
);

export const userIdSelector = (state: RootState): number | undefined =>
  state.user.account.user_id ?? undefined;
export const usernameSelector = (state: RootState): string => state.user.username ?? "";
export const isUserUnauthorizedSelector = (state: RootState): boolean => usernameSelector(state) === "";
