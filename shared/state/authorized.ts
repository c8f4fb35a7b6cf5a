import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import type { RootState } from "./root-reducer.ts";

/** Whether the interface is open to the user: signed in, or deliberately without an account. */
export const setAuthorized = createAction<boolean>("SET_AUTHORIZED");

export const authorized = createReducer<boolean>(false, (builder) =>
  builder.addCase(setAuthorized, (_, { payload }) => payload),
);

export const isAuthorizedSelector = (state: RootState) => state.authorized;
