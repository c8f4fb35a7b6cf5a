import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";

/** Whether a quick connection is saved as a host. */
const changeSavingQuickConnectAsHost = createAction<boolean>("CHANGE_SAVING_QUICK_CONNECT_AS_HOST");

export const quickConnectSettings = createReducer({ saveAsHost: true }, (builder) =>
  builder.addCase(changeSavingQuickConnectAsHost, (_, { payload }) => ({ saveAsHost: payload })),
);
