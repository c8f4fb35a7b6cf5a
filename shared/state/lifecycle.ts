import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import { createRequest } from "../actions/create-request.ts";
import type { PersistedState } from "./persisted-keys.ts";

/** Restores the state that earlier runs stored, once per run; it is empty on a first start. */
export const rehydrate = createAction<PersistedState>("lifecycle/REHYDRATE");
export const initDataBase = createRequest("lifecycle/INIT_DATA_BASE");

export const lifecycle = createReducer({ hydrated: false }, (builder) =>
  builder.addCase(rehydrate, () => ({ hydrated: true })),
);
