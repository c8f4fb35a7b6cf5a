import { createReducer } from "@reduxjs/toolkit";
import { logout } from "../actions/account.ts";
import { type Action, createAction, createLocalAction } from "../actions/create-action.ts";
import { windowDestroyed } from "../actions/windows.ts";
import type { ShortcutAction } from "../shortcuts/available-actions.ts";
import type { FileTypeAppAssociation } from "./sftp.ts";

/** A button of a notice. Clicking it dispatches the action unchanged. */
interface SnackAction {
  label: string;
  action: Action;
}

interface NoticeFields {
  type?: "info" | "success" | "warning" | "error";
  actions?: SnackAction[];
}

type SnackVariant =
  /** Work that can still be undone: says what is being done, and to what. It is done once its window has closed. */
  | { variant: "process"; message: string; target: string; windowId?: number }
  /** Terminals that have dropped will be connected again. */
  | { variant: "reconnect" }
  | { variant: "alert"; title: string; message: string }
  | ({ variant: "message"; message: string } & NoticeFields)
  /** A hint that shows a shortcut's keys between two texts; the shortcut is given by its type. */
  | ({ variant: "shortcut"; before: string; shortcut: ShortcutAction; after: string } & NoticeFields)
  /** Offers to open files of a type with the same application from now on. */
  | ({ variant: "fileTypeAssociation"; association: FileTypeAppAssociation } & NoticeFields);

/** A short notice in the corner of the focused window. */
export type SnackNotification = SnackVariant & {
  id: string;
  createdAt: Date;
  /** Milliseconds before it closes by itself. */
  timer?: number;
};

export const addSnackNotification = createAction<SnackNotification>("@SNACK/ADD_SNACK_NOTIFICATION");
/** For a notice that concerns one window only. */
export const addLocalSnackNotification = createLocalAction<SnackNotification>(
  "@SNACK/ADD_LOCAL_SNACK_NOTIFICATION",
);
export const removeSnackNotification = createAction<string>("@SNACK/REMOVE_SNACK_NOTIFICATION");

const without = (snacks: SnackNotification[], id: string) => snacks.filter((snack) => snack.id !== id);

export const snacks = createReducer<SnackNotification[]>([], (builder) =>
  builder
    .addCase(addSnackNotification, (state, { payload }) => [...state, payload])
    .addCase(addLocalSnackNotification, (state, { payload }) => [...state, payload])
    .addCase(removeSnackNotification, (state, { payload: id }) => without(state, id))
    .addCase(windowDestroyed, (state, { payload: windowId }) =>
      state.filter((snack) => snack.variant !== "process" || snack.windowId !== windowId),
    )
    .addCase(logout.success, () => []),
);
