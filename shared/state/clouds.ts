/*
 * Remembers which groups failed to pull from their cloud account, and with what message. A new
 * failure adds a pair or replaces the message of the pair already there, a removal drops it, and
 * logging out empties the list. The selector turns the pairs into a map, so that a group's message
 * is found by its local id.
 */
import { createReducer, createSelector } from "@reduxjs/toolkit";
import { logout } from "../actions/account.ts";
import { removeFailedGroupSyncWithCloud, setFailedGroupSyncWithCloud } from "../actions/clouds.ts";
import type { RootState } from "./root-reducer.ts";

interface CloudsState {
  /** The groups whose last pull from their cloud account has failed. */
  failedSyncGroups: [groupLocalId: number, errorMessage: string][];
}

const initialState: CloudsState = { failedSyncGroups: [] };

export const clouds = createReducer(initialState, (builder) =>
  builder
    .addCase(setFailedGroupSyncWithCloud, (state, { payload: { group, errorMessage } }) => {
      if (group.local_id === null) return;
      const failure = state.failedSyncGroups.find(([id]) => id === group.local_id);
      if (failure) failure[1] = errorMessage;
      else state.failedSyncGroups.push([group.local_id, errorMessage]);
    })
    .addCase(removeFailedGroupSyncWithCloud, (state, { payload: group }) => {
      // For a group without a failure this gives -1, and splicing at -1 would drop the last pair,
      // which belongs to another group.
      const place = state.failedSyncGroups.findIndex(([id]) => id === group.local_id);
      if (place >= 0) state.failedSyncGroups.splice(place, 1);
    })
    .addCase(logout.success, () => initialState),
);

/** The message of each failed pull, by the local id of its group. */
export const failedSyncWithCloudGroupsSelector = createSelector(
  (state: RootState) => state.clouds.failedSyncGroups,
  (failures): ReadonlyMap<number | null, string> => new Map(failures),
);
