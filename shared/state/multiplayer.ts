import { createSlice } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import { createRequest } from "../actions/create-request.ts";

export const NAMESPACE = "multiplayer";

/** Someone who watches or shares a terminal. */
export interface Participant {
  participantId: string;
  peerId: string;
  /** A guest has none. */
  userId?: number;
  isHost: boolean;
  isControlOwner: boolean;
  username: string;
}

export interface ControlRequest {
  id: string;
  participantId: string;
  seenByHost: boolean;
}

/** One shared session that this user hosts or has joined. */
export interface SharedConnection {
  sessionId: string;
  terminalId: string;
  participants: Participant[];
  controlRequests: ControlRequest[];
  status: string;
  error: unknown;
  multiplayerTerminalMenuState: string;
  multiplayerTerminalMenuType: string;
  currentControlOwner: Participant | undefined;
  terminalConnectionId: string;
  hostId: number | undefined;
  inviteLink: string;
  windowId: number;
}

export interface StartMultiplayerMenu {
  isOpened: boolean;
  status: string;
}

export interface TabWidget {
  isOpened: boolean;
  state: string;
}

export interface MultiplayerState {
  /** By session id. */
  connections: Record<string, SharedConnection>;
  /** Terminal connections whose sharing is being set up. */
  connectionsInProcessing: Record<string, true>;
  /** By terminal id. */
  startMultiplayerMenu: Record<string, StartMultiplayerMenu>;
  tabWidget: Record<string, TabWidget>;
  /** By terminal connection id: teammates' live sessions, and their requests to join one. */
  connectionsPreview: Record<string, Record<string, unknown>>;
  startSharingTerminalRequests: Record<string, Record<string, unknown>>;
  isMultiplayerEnabled: boolean;
  centrifugeClientId?: string;
}

/** Menus that are open over the terminal. */
export const EXPANDED_MENU_TYPES = [
  "participant-viewing-expanded",
  "host-viewing-expanded",
  "requesting-control-expanded",
];

type NewConnection = Pick<
  SharedConnection,
  "sessionId" | "terminalId" | "terminalConnectionId" | "hostId" | "inviteLink" | "windowId"
>;

export function createNewConnection(connection: NewConnection): SharedConnection {
  const { sessionId, terminalId, terminalConnectionId, hostId, inviteLink, windowId } = connection;
  return {
    sessionId,
    terminalId,
    participants: [],
    controlRequests: [],
    status: "connecting",
    error: undefined,
    multiplayerTerminalMenuState: "hidden",
    multiplayerTerminalMenuType: "hidden",
    currentControlOwner: undefined,
    terminalConnectionId,
    hostId,
    inviteLink,
    windowId,
  };
}

/** Changes the given state in place, as a reducer may. */
export function closeOpenedStates(states: Record<string, { isOpened: boolean }>): void {
  for (const state of Object.values(states)) state.isOpened = false;
}

export function maybeCloseOpenedTabWidget(widgets: Record<string, TabWidget>, terminalId: string): void {
  for (const [id, widget] of Object.entries(widgets)) if (id !== terminalId) widget.isOpened = false;
}

const sharingAction = <Payload>(name: string) => createAction<Payload>(`${NAMESPACE}/${name}`);

export const grantControl = sharingAction<{
  sessionId: string;
  participantId: string;
  passedBy?: string;
  isOwner?: boolean;
}>("grantControl");
export const requestControl = sharingAction<{ sessionId: string; source?: string }>("requestControl");
export const cancelControlRequest = sharingAction<{ sessionId: string; requestId: string }>(
  "cancelControlRequest",
);
export const acceptControl = sharingAction<{ sessionId: string; requestId: string; source?: string }>(
  "acceptControl",
);
export const rejectControl = sharingAction<{ sessionId: string; source?: string }>("rejectControl");
export const takeControlBack = sharingAction<{ sessionId: string; source?: string }>("takeControlBack");
export const giveUpControl = sharingAction<unknown>("giveUpControl");
export const sendInitTerminalBufferData = sharingAction<{
  sessionId: string;
  data: unknown;
  receivers: string[];
}>("sendInitTerminalBufferData");
export const sendUserConnected = sharingAction<{
  sessionId: string;
  userId?: number;
  participantId: string;
  participantUserName: string;
  peerId: string;
}>("sendUserConnected");
export const sendHostSettings = sharingAction<{
  sessionId: string;
  terminalSize: unknown;
  receivers: string[];
}>("sendHostSettings");
export const startMultiplayer = sharingAction<unknown>("startMultiplayer");
export const stopMultiplayer = sharingAction<{ id: string }>("stopMultiplayer");
export const joinMultiplayer = sharingAction<{
  hostId?: number;
  peerId: string;
  inviteLink: string;
  connectionId: string;
  userId?: number;
}>("joinMultiplayer");

interface SharingStart {
  connectionId: string;
  startSharingSource: string;
}

export const startMultiplayerRequest = createRequest<
  SharingStart & { hostId?: number },
  SharingStart & { sessionId: string },
  { connectionId: string }
>(startMultiplayer.type);

const initialState: MultiplayerState = {
  connections: {},
  connectionsInProcessing: {},
  startMultiplayerMenu: {},
  tabWidget: {},
  connectionsPreview: {},
  startSharingTerminalRequests: {},
  isMultiplayerEnabled: false,
};

const slice = createSlice({ name: NAMESPACE, initialState, reducers: {} });

export const multiplayer = slice.reducer;
