import { createSelector } from "@reduxjs/toolkit";
import type { HistoryFields } from "#shared/records/history.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isUserWithoutSyncSelector, userIdSelector } from "#shared/state/user.ts";
import { editableVaultKeysSelector, isInSelectedVaultsSelector } from "#shared/state/vaults.ts";

export const logsSortingSelector = (state: RootState) => state.sorting.logs;
export const bookmarksMapSelector = (state: RootState) => state.history.bookmarksMap;

const logsByDateSelector = createSelector(
  [
    (state: RootState) => state.entities.histories,
    isInSelectedVaultsSelector,
    (state: RootState) => logsSortingSelector(state).date,
  ],
  (histories, isSelected, date) => {
    const direction = date === "asc" ? 1 : -1;
    return histories
      .filter(isSelected)
      .sort((a, b) => direction * ((a.connected_at ?? 0) - (b.connected_at ?? 0)));
  },
);

const bookmarkedFirstSelector = createSelector(
  [logsByDateSelector, bookmarksMapSelector],
  (logs, bookmarks) => {
    const { marked = [], others = [] } = Object.groupBy(logs, ({ local_id }) =>
      Object.hasOwn(bookmarks, local_id!) ? "marked" : "others",
    );
    return marked.concat(others);
  },
);

/** Every history entry of the selected vaults, with or without a recording, in the order of the screen. */
export const sortedLogsSelector = (state: RootState): HistoryFields[] =>
  logsSortingSelector(state).bookmarks === "asc" ? bookmarkedFirstSelector(state) : logsByDateSelector(state);

/** A comment is changed by whoever made the connection, or by an editor of its vault. */
export function isLogLockedSelector(state: RootState, { encrypted_with, actorId }: HistoryFields): boolean {
  if (isUserWithoutSyncSelector(state)) return true;
  const isOwn = (actorId ?? userIdSelector(state)) === userIdSelector(state);
  return !isOwn && !editableVaultKeysSelector(state).includes(encrypted_with);
}

/** The service's latest description of the device that made the connection. */
export function logDeviceSelector(state: RootState, { device }: HistoryFields) {
  return state.entities.deviceSet.find(({ id }) => id === Object(device).id) as
    | { name?: string; ip_address?: string }
    | undefined;
}
