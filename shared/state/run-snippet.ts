import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";

/** Whether the hosts chosen for a snippet are saved with it. */
export const setSaveToggleForRunSnippet = createAction<boolean>("SET_SAVE_TOGGLE_FOR_RUN_SNIPPET");

export const runSnippet = createReducer({ saveToggle: true }, (builder) =>
  builder.addCase(setSaveToggleForRunSnippet, (_, { payload }) => ({ saveToggle: payload })),
);
