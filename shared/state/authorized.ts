import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import type { RootState } from "./root-reducer.ts";

/** Whether the interface is unlocked: the user is signed in, or has chosen to work without an account. */
export const setAuthorized = createAction<boolean>("SET_AUTHORIZED");

export const authorized = createReducer<boolean>(false, (builder) =>
  builder.addCase(setAuthorized, (_, { payload }) => payload),
);

export const isAuthorizedSelector = (state: RootState) => state.authorized;
