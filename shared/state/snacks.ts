import { createReducer } from "@reduxjs/toolkit";
import { logout } from "../actions/account.ts";
import { createAction, createLocalAction } from "../actions/create-action.ts";

/** A short notice at the bottom of a window; further fields belong to its variant. */
export interface SnackNotification {
  id: string;
  variant: string;
  /** Milliseconds before it goes by itself. */
  timer?: number;
  [field: string]: unknown;
}

export const addSnackNotification = createAction<SnackNotification>("@SNACK/ADD_SNACK_NOTIFICATION");
/** For a notice that concerns one window only. */
export const addLocalSnackNotification = createLocalAction<SnackNotification>(
  "@SNACK/ADD_LOCAL_SNACK_NOTIFICATION",
);
export const removeSnackNotification = createAction<string>("@SNACK/REMOVE_SNACK_NOTIFICATION");
export const updateSnackNotification = createAction<SnackNotification>("@SNACK/UPDATE_SNACK_NOTIFICATION");

const without = (snacks: SnackNotification[], id: string) => snacks.filter((snack) => snack.id !== id);

export const snacks = createReducer<SnackNotification[]>([], (builder) =>
  builder
    .addCase(addSnackNotification, (state, { payload }) => [...state, payload])
    .addCase(addLocalSnackNotification, (state, { payload }) => [...state, payload])
    .addCase(removeSnackNotification, (state, { payload: id }) => without(state, id))
    .addCase(updateSnackNotification, (state, { payload }) => [...without(state, payload.id), payload])
    .addCase(logout.success, () => []),
);
