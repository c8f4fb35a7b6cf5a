import { createSelector } from "@reduxjs/toolkit";
import type { Host } from "#shared/records/host.ts";
import { allHostsSelector } from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { userIdSelector } from "#shared/state/user.ts";

export interface RecentConnection {
  /** The id of the history entry. */
  local_id: number;
  /** As it is saved now. */
  host: Host;
  protocol: string | null;
  connected_at: number | null;
}

/** The user's own entries of the history, newest first. */
const currentUserRecentConnectionsSelector = createSelector(
  [(state: RootState) => state.entities.histories, userIdSelector],
  (histories, userId) =>
    histories
      .filter(({ actorId }) => !actorId || actorId === userId)
      // Times are kept to the whole second.
      .sort((a, b) => (b.connected_at ?? 0) - (a.connected_at ?? 0) || (b.local_id ?? 0) - (a.local_id ?? 0)),
);

/** The latest connection to each host that still exists. */
export const recentConnectionsSelector = createSelector(
  [currentUserRecentConnectionsSelector, allHostsSelector],
  (histories, hosts): RecentConnection[] => {
    const unseenHosts = new Map(hosts.map((host) => [host.local_id, host]));
    return histories.flatMap(({ local_id, host: recorded, protocol, connected_at }) => {
      const host = typeof recorded?.local_id === "number" && unseenHosts.get(recorded.local_id);
      if (local_id === null || !host) return [];
      unseenHosts.delete(host.local_id);
      return { local_id, host, protocol, connected_at };
    });
  },
);
