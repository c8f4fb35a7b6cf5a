import { createSelector } from "@reduxjs/toolkit";
import { allHostsSelector } from "#shared/state/entity-selectors.ts";
import { findTeamVaultId } from "#shared/state/multiplayer-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isShareable } from "#shared/state/terminal-record.ts";
import { allVaultsSelector } from "#shared/state/vaults.ts";

/** A terminal of this device that teammates may see and join. */
export interface LiveTerminal {
  connectionId: string;
  windowId: number;
  hostId: number;
  /** Only those who may view this vault hear of the terminal. */
  vaultId: number;
  participantAmount: number;
  /** Set while it is being shared. */
  session: { peerId: string; inviteLink: string } | undefined;
}

/** By connection id. */
export const liveTerminalsSelector = createSelector(
  [
    (state: RootState) => state.terminals.all,
    (state: RootState) => state.multiplayer.connections,
    allHostsSelector,
    allVaultsSelector,
  ],
  (terminals, sessions, hosts, vaults): ReadonlyMap<string, LiveTerminal> => {
    const live = new Map<string, LiveTerminal>();
    for (const terminal of Object.values(terminals)) {
      const { id, connectionId, windowId, host, isSharingStopped } = terminal;
      if (!host?.id || !isShareable(terminal) || isSharingStopped) continue;
      const vaultId = findTeamVaultId(hosts, vaults, host.id);
      if (vaultId === undefined) continue;
      const shared = Object.values(sessions).find(({ terminalId }) => terminalId === id);
      live.set(connectionId, {
        connectionId,
        windowId,
        hostId: host.id,
        vaultId,
        participantAmount: shared?.participants.length ?? 1,
        session: shared && { peerId: shared.sessionId, inviteLink: shared.inviteLink },
      });
    }
    return live;
  },
);
