import { createReducer, createSelector, isAnyOf } from "@reduxjs/toolkit";
import { logout } from "../actions/account.ts";
import { createRequest } from "../actions/create-request.ts";
import { Host } from "../records/host.ts";
import type { RootState } from "./root-reducer.ts";

/** How a sandboxed installation reaches this machine over SSH. */
export interface LocalhostCredentials {
  address: string;
  port: string;
  username: string;
  password: string;
}

export const refreshLocalhost = createRequest<void, LocalhostCredentials | null>("REFRESH_LOCALHOST");
export const setLocalhost = createRequest<LocalhostCredentials, LocalhostCredentials>("SET_LOCALHOST");
export const removeLocalhost = createRequest("REMOVE_LOCALHOST");

/** This part of the state is never stored, because of the password: the background process keeps it encrypted. */
export const localhost = createReducer(null as LocalhostCredentials | null, (builder) =>
  builder
    .addMatcher(isAnyOf(refreshLocalhost.success, setLocalhost.success), (_, { payload }) => payload)
    .addMatcher(isAnyOf(removeLocalhost.success, logout.success), () => null),
);

export const localhostSelector = createSelector(
  (state: RootState) => state.localhost,
  (record) => (record ? Host.fromLocalhost({ ...record, port: Number(record.port) }) : undefined),
);
