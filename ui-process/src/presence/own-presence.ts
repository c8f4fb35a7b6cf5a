import { createSelector } from "@reduxjs/toolkit";
import type { PresenceEntry } from "#shared/state/presence.ts";
import { userFullNameSelector, userIdSelector, usernameSelector } from "#shared/state/user.ts";

/** The user as an entry; a user without a team has none in the list. */
export const ownPresenceSelector = createSelector(
  [userIdSelector, usernameSelector, userFullNameSelector],
  (id, username, userFullName): PresenceEntry => ({
    id: id ?? 0,
    username,
    userFullName,
    isMember: true,
    isActive: true,
  }),
);
