import { createSelector } from "@reduxjs/toolkit";
import { allHostsSelector } from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isShareable } from "#shared/state/terminal-record.ts";
import { allVaultsSelector } from "#shared/state/vaults.ts";
import { inVault } from "#shared/vaults/vault-record.ts";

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

/** The team vault that holds a host now; a terminal's own copy of the host may be older than a move. */
export function findTeamVaultId(
  hosts: ReturnType<typeof allHostsSelector>,
  vaults: ReturnType<typeof allVaultsSelector>,
  hostId: number,
): number | undefined {
  const host = hosts.find(({ id }) => id === hostId);
  return (host?.is_shared && vaults.find((vault) => inVault(host, vault))?.id) || undefined;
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
