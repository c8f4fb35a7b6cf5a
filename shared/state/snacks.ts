import { createReducer } from "@reduxjs/toolkit";
import { logout } from "../actions/account.ts";
import { type Action, createAction, createLocalAction } from "../actions/create-action.ts";

/** What a button of a notice does: the action is dispatched as it stands. */
export interface SnackAction {
  label: string;
  action: Action;
}

interface NoticeFields {
  type?: "info" | "success" | "warning" | "error";
  actions?: SnackAction[];
}

type SnackVariant =
  /** Work that can still be undone: says what is done, and to what. */
  | { variant: "process"; message: string; target: string }
  /** Terminals that have dropped will be connected again. */
  | { variant: "reconnect" }
  | { variant: "alert"; title: string; message: string }
  | ({ variant: "message"; message: string } & NoticeFields)
  /** A hint with the keys of a shortcut, by its type, in the middle. */
  | ({ variant: "shortcut"; before: string; shortcut: string; after: string } & NoticeFields)
  /** Offers to open files of a type with the same application from now on. */
  | ({ variant: "fileTypeAssociation"; association: { type: string; appPath: string } } & NoticeFields);

/** A short notice in the corner of the window that the user looks at. */
export type SnackNotification = SnackVariant & {
  id: string;
  createdAt: Date;
  /** Milliseconds before it goes by itself. */
  timer?: number;
};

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
