import { createReducer, createSelector } from "@reduxjs/toolkit";
import type { ActionMeta } from "../actions/create-action.ts";
import {
  closeAllDialogsByName,
  closeDialog,
  type DialogName,
  type DialogRequest,
  destroyDialog,
  dialogOpened,
  handleShowDialog,
  PROMISED_DIALOG,
  updateDialogsByName,
} from "../actions/dialogs.ts";
import type { RootState } from "./root-reducer.ts";

type Props = Record<string, unknown>;

/** One open dialog, as every process knows it. */
export interface DialogEntry {
  name: DialogName;
  state: "opening" | "opened" | "closing";
  props: Props;
  /** The meta of the request that opened the dialog and that it answers. */
  requestMeta: ActionMeta;
  target: DialogRequest["target"];
  options: NonNullable<DialogRequest["options"]>;
}

/** By request id, in the order of opening. */
type DialogsState = [requestId: string, entry: DialogEntry][];

/** The welcome flow and the ways to sign in. A dialog that opens by itself waits until they have closed. */
export const signInDialogs: DialogName[] = [
  PROMISED_DIALOG,
  "SignInScreen",
  "CreateAccountDialog",
  "FreeFeatures",
  "ShareAndInvite",
];

export const dialogs = createReducer<DialogsState>([], (builder) =>
  builder
    .addCase(handleShowDialog, (state, { payload: { dialogData, requestMeta } }) => {
      const { dialog: name, props = {}, target, options = {} } = dialogData;
      const requestId = requestMeta.requestId ?? "";
      const entry: DialogEntry = { name, state: "opening", props, requestMeta, target, options };
      const known = findEntry(state, requestId);
      if (known) Object.assign(known, entry);
      else state.push([requestId, entry]);
    })
    .addCase(updateDialogsByName, (state, { payload: { name, props } }) => {
      for (const entry of entriesOfName(state, name)) entry.props = mergeDeeply(entry.props, props);
    })
    .addCase(dialogOpened, (state, { payload: requestId }) => {
      // One of several windows may report this after another has begun to close the dialog.
      const entry = findEntry(state, requestId);
      if (entry?.state === "opening") entry.state = "opened";
    })
    .addCase(closeDialog, (state, { payload: requestId }) => {
      const entry = findEntry(state, requestId);
      if (entry) entry.state = "closing";
    })
    .addCase(closeAllDialogsByName, (state, { payload: name }) => {
      for (const entry of entriesOfName(state, name)) entry.state = "closing";
    })
    .addCase(destroyDialog, (state, { payload: requestId }) => {
      const position = state.findIndex(([id]) => id === requestId);
      if (position !== -1) state.splice(position, 1);
    }),
);

const findEntry = (state: DialogsState, requestId: string) => state.find(([id]) => id === requestId)?.[1];

const entriesOfName = (state: DialogsState, name: DialogName) =>
  state.map(([, entry]) => entry).filter((entry) => entry.name === name);

const isPlainRecord = (value: unknown): value is Props =>
  value !== null && typeof value === "object" && Object.getPrototypeOf(value) === Object.prototype;

function mergeDeeply(into: Props, changes: Props): Props {
  const merged = { ...into };
  for (const [key, value] of Object.entries(changes)) {
    const old = merged[key];
    merged[key] = isPlainRecord(old) && isPlainRecord(value) ? mergeDeeply(old, value) : value;
  }
  return merged;
}

export const dialogsSelector = (state: RootState): DialogsState => state.dialogs;

export const dialogsByNameSelector = (state: RootState, name: DialogName): DialogEntry[] =>
  entriesOfName(state.dialogs, name);

export const hasDialogOfNameSelector = (state: RootState, names: readonly DialogName[]): boolean =>
  state.dialogs.some(([, { name }]) => names.includes(name));

/** What a window shows: its own dialogs, and those that all windows show. */
export const windowDialogsSelector = createSelector(
  [dialogsSelector, (_: RootState, windowId: number) => windowId],
  (dialogs, windowId): DialogsState =>
    dialogs.filter(([, { target }]) => target === windowId || target === "all-windows"),
);

export const hasOpenedDialogsSelector = (state: RootState, windowId: number): boolean =>
  windowDialogsSelector(state, windowId).length > 0;
