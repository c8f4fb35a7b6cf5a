/*
 * Reads the sharing state for one terminal, session or host, and decides which teammates' live
 * terminals may be shown. Sessions are stored by session id, so a search by terminal or terminal
 * connection goes through the list that `getAllConnections` derives. Lookups by terminal id fall
 * back to a default when no widget or menu has been created yet.
 */
import { createSelector } from "@reduxjs/toolkit";
import { extractVisibleVaultMembers, inVault } from "../vaults/vault-record.ts";
import { allHostsSelector } from "./entity-selectors.ts";
import type { ConnectionPreview, Participant, SharedConnection } from "./multiplayer.ts";
import type { RootState } from "./root-reducer.ts";
import { allVaultsSelector } from "./vaults.ts";

export const isMultiplayerEnabled = (state: RootState): boolean => state.multiplayer.isMultiplayerEnabled;
/**
 * Memoised, so the array is rebuilt only when `connections` changes and the searches below can
 * share it.
 */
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

/**
 * A terminal without a widget counts as closed.
 */
export const isTabWidgetOpen = (state: RootState, terminalId: string): boolean =>
  state.multiplayer.tabWidget[terminalId]?.isOpened ?? false;

export const getTabWidgetState = (state: RootState, terminalId: string) =>
  state.multiplayer.tabWidget[terminalId]?.state ?? "inactive";

export const isMultiplayerMenuOpen = (state: RootState, terminalId: string): boolean =>
  state.multiplayer.startMultiplayerMenu[terminalId]?.isOpened ?? false;

export const getMultiplayerMenuStatus = (state: RootState, terminalId: string) =>
  state.multiplayer.startMultiplayerMenu[terminalId]?.status ?? "default";

/**
 * The live terminals of those who may view the vault of the host. Anybody in the team can claim to have one there, and
 * whoever loses the vault can no longer tell it that theirs has ended.
 */
export const previewsSelector = createSelector(
  [(state: RootState) => state.multiplayer.connectionsPreview, allHostsSelector, allVaultsSelector],
  (previews, hosts, vaults): ConnectionPreview[] =>
    Object.values(previews).filter(({ hostId, userId }) => {
      // A preview carries only a host id, so the vault is found in two steps, first the host and
      // then the vault that holds it.
      const host = hosts.find(({ id }) => id === hostId);
      const vault = host && vaults.find((each) => inVault(host, each));
      return extractVisibleVaultMembers(vault).some(({ user_id }) => user_id === userId);
    }),
);

/**
 * With `null` the result is empty, because a preview's `hostId` is a number.
 */
export const getPreviewsByHostId = (state: RootState, hostId: number | null): ConnectionPreview[] =>
  previewsSelector(state).filter((preview) => preview.hostId === hostId);

const getOwnParticipant = ({ participants, ownParticipantId }: SharedConnection): Participant | undefined =>
  participants.find(({ participantId }) => participantId === ownParticipantId);

/** The terminal is in a shared session in which somebody else holds control, so it takes no input. */
export function isControlledByAnother(state: RootState, terminalId: string): boolean {
  // No session means `false`. A session whose list lacks the own participant gives `true`, since a
  // missing entry is not a control owner.
  const session = getConnectionByTerminalId(state, terminalId);
  return session !== undefined && !getOwnParticipant(session)?.isControlOwner;
}
