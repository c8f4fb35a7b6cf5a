import { createSelector } from "@reduxjs/toolkit";
import { inVault } from "../vaults/vault-record.ts";
import { allHostsSelector } from "./entity-selectors.ts";
import type { ConnectionPreview, Participant, SharedConnection } from "./multiplayer.ts";
import type { RootState } from "./root-reducer.ts";
import { allVaultsSelector } from "./vaults.ts";

export const isMultiplayerEnabled = (state: RootState): boolean => state.multiplayer.isMultiplayerEnabled;
export const getAllConnections = createSelector(
  (state: RootState) => state.multiplayer.connections,
  (connections) => Object.values(connections),
);

export const getConnectionByHostPeerId = (
  state: RootState,
  sessionId: string,
): SharedConnection | undefined => state.multiplayer.connections[sessionId];

export const getConnectionByTerminalConnectionId = (state: RootState, connectionId: string) =>
  getAllConnections(state).find(({ terminalConnectionId }) => terminalConnectionId === connectionId);

export const getConnectionByTerminalId = (state: RootState, id: string) =>
  getAllConnections(state).find(({ terminalId }) => terminalId === id);

export const isTabWidgetOpen = (state: RootState, terminalId: string): boolean =>
  state.multiplayer.tabWidget[terminalId]?.isOpened ?? false;

export const getTabWidgetState = (state: RootState, terminalId: string) =>
  state.multiplayer.tabWidget[terminalId]?.state ?? "inactive";

export const isMultiplayerMenuOpen = (state: RootState, terminalId: string): boolean =>
  state.multiplayer.startMultiplayerMenu[terminalId]?.isOpened ?? false;

export const getMultiplayerMenuStatus = (state: RootState, terminalId: string) =>
  state.multiplayer.startMultiplayerMenu[terminalId]?.status ?? "default";

/** The team vault that holds a host now; a terminal's own copy of the host may be older than a move. */
export function findTeamVaultId(
  hosts: ReturnType<typeof allHostsSelector>,
  vaults: ReturnType<typeof allVaultsSelector>,
  hostId: number,
): number | undefined {
  const host = hosts.find(({ id }) => id === hostId);
  return (host?.is_shared && vaults.find((vault) => inVault(host, vault))?.id) || undefined;
}

/** The live terminals whose users may view the vault of the host: anybody in the team can claim to have one there. */
export const previewsSelector = createSelector(
  [(state: RootState) => state.multiplayer.connectionsPreview, allHostsSelector, allVaultsSelector],
  (previews, hosts, vaults): ConnectionPreview[] =>
    Object.values(previews).filter(
      ({ hostId, vaultId }) => vaultId !== undefined && findTeamVaultId(hosts, vaults, hostId) === vaultId,
    ),
);

export const getPreviewsByHostId = (state: RootState, hostId: number | null): ConnectionPreview[] =>
  previewsSelector(state).filter((preview) => preview.hostId === hostId);

const getOwnParticipant = ({ participants, ownParticipantId }: SharedConnection): Participant | undefined =>
  participants.find(({ participantId }) => participantId === ownParticipantId);

/** The terminal is in a shared session in which somebody else holds control, so it takes no input. */
export function isControlledByAnother(state: RootState, terminalId: string): boolean {
  const session = getConnectionByTerminalId(state, terminalId);
  return session !== undefined && !getOwnParticipant(session)?.isControlOwner;
}
