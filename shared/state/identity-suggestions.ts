/*
 * Holds the most recent identity suggestions. A successful assembleAutocompleteSuggestions request
 * replaces all three lists at once, so nothing from an earlier run is merged in, and a successful
 * logout empties them again.
 */
import { createReducer } from "@reduxjs/toolkit";
import { logout } from "../actions/account.ts";
import { createRequest } from "../actions/create-request.ts";
import type { IdentityFields } from "../records/identity.ts";

/** Credentials that are typed into hosts and groups, and could become one identity of the keychain. */
export interface IdentitySuggestion {
  identity: IdentityFields;
  entities: { type: "host" | "group"; local_id: number }[];
}

export interface IdentitySuggestions {
  ssh: IdentitySuggestion[];
  telnet: IdentitySuggestion[];
  proxy: IdentitySuggestion[];
}

export const assembleAutocompleteSuggestions = createRequest<void, IdentitySuggestions>(
  "ASSEMBLE_AUTOCOMPLETE_SUGGESTIONS",
);

/**
 * The lists start empty instead of null, so a reader can loop over them before the first request
 * has succeeded.
 */
const initialState: { suggestions: IdentitySuggestions } = {
  suggestions: { ssh: [], telnet: [], proxy: [] },
};

export const identitySuggestions = createReducer(initialState, (builder) =>
  builder
    .addCase(assembleAutocompleteSuggestions.success, (_, { payload }) => ({ suggestions: payload }))
    .addCase(logout.success, () => initialState),
);
