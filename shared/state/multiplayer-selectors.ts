import { createSelector } from "@reduxjs/toolkit";
import type { ConnectionPreview, Participant, SharedConnection } from "./multiplayer.ts";
import type { RootState } from "./root-reducer.ts";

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

export const getPreviewsByHostId = (state: RootState, hostId: number | null): ConnectionPreview[] =>
  Object.values(state.multiplayer.connectionsPreview).filter((preview) => preview.hostId === hostId);

const getOwnParticipant = ({ participants, ownParticipantId }: SharedConnection): Participant | undefined =>
  participants.find(({ participantId }) => participantId === ownParticipantId);

/** The terminal is in a shared session in which somebody else holds control, so it takes no input. */
export function isControlledByAnother(state: RootState, terminalId: string): boolean {
  const session = getConnectionByTerminalId(state, terminalId);
  return session !== undefined && !getOwnParticipant(session)?.isControlOwner;
}
