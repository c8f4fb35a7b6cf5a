/*
 * Keeps the state of shared terminals: running sessions, the menu and widget of each terminal,
 * previews of teammates' live terminals and pending requests to join them. A session begins with
 * `connectionEstablished` and ends with `removeConnection` or with its window; in between, most
 * changes go through `inSession`, which ignores a session that is no longer there. Menus and
 * widgets are keyed by terminal id and must be created before they can be opened. The actions made
 * with `sharingAction` are commands for other code, and of these the reducer handles only
 * `forgetWindowSharing`.
 */
import { createSlice, isAnyOf, type PayloadAction } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import { createRequest } from "../actions/create-request.ts";
import { windowDestroyed } from "../actions/windows.ts";
import type { YesOrNo } from "../analytics/flags.ts";
import type { Failure } from "../failure.ts";
import type { MultiplayerSessionPeer } from "../sharing/messages.ts";
import { removeTerminal } from "./terminals.ts";

const NAMESPACE = "multiplayer";

/** Someone who watches or shares a terminal. One without an account has no `userId`. */
export type Participant = MultiplayerSessionPeer;

interface ControlRequest {
  id: string;
  participantId: string;
  seenByHost: boolean;
}

/** "closed": the terminal is not in view, or its tab's widget has taken over. */
export type OverlayState = "hidden" | "closed" | "compact" | "full";

export type OverlayType =
  | "hidden"
  | "viewing-collapsed"
  | "requesting-control-collapsed"
  | "start-typing-expanded"
  | "host-viewing-expanded"
  | "participant-viewing-expanded"
  | "requesting-control-expanded"
  | "control-requested-by-participants";

/** One shared session that this user hosts or has joined. */
export interface SharedConnection {
  /** The host's peer id. */
  sessionId: string;
  terminalId: string;
  /** By ascending `userId`; those without an account come last. */
  participants: Participant[];
  /**
   * The `participantId` of this user's entry in `participants`, set when the session is
   * established.
   */
  ownParticipantId: string;
  controlRequests: ControlRequest[];
  status: "connecting" | "connected";
  multiplayerTerminalMenuState: OverlayState;
  /**
   * Which panel the overlay shows, whereas the state above says how much of it is visible. The two
   * can be set separately.
   */
  multiplayerTerminalMenuType: OverlayType;
  currentControlOwner: Participant | undefined;
  terminalConnectionId: string;
  hostId: number | undefined;
  inviteLink: string;
  /**
   * When this window is destroyed or its page replaced, the session is dropped from the state.
   */
  windowId: number;
}

export interface StartMultiplayerMenu {
  /**
   * Menus are created closed, and opening one closes the others, so at most one is open.
   */
  isOpened: boolean;
  status: "default" | "loading" | "success";
}

export interface TabWidget {
  isOpened: boolean;
  state: "inactive" | "shared" | "you-control-owner" | "member-control-owner" | "requesting-control";
}

/** A live terminal on one of the team's hosts, and the device that runs it. */
export interface ConnectionPreview {
  connectionId: string;
  hostId: number;
  userId: number;
  deviceId: number;
  centrifugeClientId: string;
  participantAmount: number;
  /** Only for a terminal of this device. */
  windowId?: number;
}

/** The user waits for the link of a teammate's terminal. */
interface StartSharingRequest {
  connectionId: string;
  hostId: number;
  windowId: number;
}

export interface MultiplayerState {
  /** By session id. */
  connections: Record<string, SharedConnection>;
  /** Terminal connections whose sharing is being set up. */
  connectionsInProcessing: Record<string, true>;
  /** By terminal id, like the next. */
  startMultiplayerMenu: Record<string, StartMultiplayerMenu>;
  tabWidget: Record<string, TabWidget>;
  /** By terminal connection id, like the next. */
  connectionsPreview: Record<string, ConnectionPreview>;
  startSharingTerminalRequests: Record<string, StartSharingRequest>;
  isMultiplayerEnabled: boolean;
  /** Set while this device is on the team's channel. */
  centrifugeClientId?: string;
}

/** Panels that fold back by themselves once the user has stopped typing. */
export const EXPANDED_MENU_TYPES: readonly OverlayType[] = [
  "participant-viewing-expanded",
  "host-viewing-expanded",
  "requesting-control-expanded",
];

/**
 * The slice builds its own types with the same prefix, as in "multiplayer/addParticipant". A name
 * used here must therefore differ from the reducers' names, or the command would run that reducer
 * too.
 */
const sharingAction = <Payload>(name: string) => createAction<Payload>(`${NAMESPACE}/${name}`);

type Session = { sessionId: string };

// The window that holds the session carries these out. A source is a label for analytics.
export const grantControl = sharingAction<
  Session & { participantId: string; passedBy: string; isOwner: YesOrNo }
>("grantControl");
export const requestControl = sharingAction<Session & { source: string }>("requestControl");
export const cancelControlRequest = sharingAction<Session & { requestId: string }>("cancelControlRequest");
export const acceptControl = sharingAction<Session & { requestId: string; source: string }>("acceptControl");
export const rejectControl = sharingAction<Session & { source?: string }>("rejectControl");
export const takeControlBack = sharingAction<Session & { source?: string }>("takeControlBack");
export const giveUpControl = sharingAction<Session>("giveUpControl");
/** `id` is the terminal connection's. */
export const stopMultiplayer = sharingAction<{ id: string }>("stopMultiplayer");

export const sendStartSharingRequest = sharingAction<{ preview: ConnectionPreview; windowId: number }>(
  "sendStartSharingRequest",
);
/** The window that holds the terminal with this id comes forward and shows it. */
export const jumpToTerminal = sharingAction<string>("jumpToTerminal");
/** The page of this window has been replaced, and its sessions have gone with the old one. */
export const forgetWindowSharing = sharingAction<number>("forgetWindowSharing");

interface SharingStart {
  connectionId: string;
  startSharingSource: string;
}

/** What `startMultiplayerRequest` fails with. */
export interface SharingFailure extends Failure {
  connectionId: string;
}

/**
 * Success hands back the two fields of the start with the session id and the link. The reducer
 * does not handle this request; the session enters the state through `connectionEstablished`.
 */
export const startMultiplayerRequest = createRequest<
  SharingStart & { hostId?: number; targetWindowId: number },
  SharingStart & Session & { inviteLink: string }
>(`${NAMESPACE}/startMultiplayer`);

const initialState: MultiplayerState = {
  connections: {},
  connectionsInProcessing: {},
  startMultiplayerMenu: {},
  tabWidget: {},
  connectionsPreview: {},
  startSharingTerminalRequests: {},
  isMultiplayerEnabled: false,
};

/** A reducer of one session; it does nothing when that has ended. */
const inSession =
  <Payload>(change: (session: SharedConnection, payload: Payload, state: MultiplayerState) => void) =>
  (state: MultiplayerState, { payload }: PayloadAction<Payload & Session>) => {
    // Messages about a session can arrive after it was removed, and then the lookup gives
    // `undefined` and the state stays as it is. The whole state is passed on as well, because some
    // changes also touch the terminal's widget.
    const session = state.connections[payload.sessionId];
    if (session) change(session, payload, state);
  };

/**
 * A participant without an account gets the largest safe integer and so sorts behind every real
 * id. With user ids 5, none and 2 the order becomes 2, 5, none.
 */
const rank = ({ userId }: Participant) => userId ?? Number.MAX_SAFE_INTEGER;
/**
 * Sorts in place. The sort is stable, so those without an account keep the order in which they
 * were listed.
 */
const sortParticipants = ({ participants }: SharedConnection) =>
  void participants.sort((one, other) => rank(one) - rank(other));

/**
 * Writes the flag on every participant, not just the new owner, so that the former owner loses it
 * in the same step. The owner is kept a second time in `currentControlOwner`, which has to agree
 * with the flags.
 */
function markControlOwner(session: SharedConnection, ownerId: string): void {
  for (const each of session.participants) {
    each.isControlOwner = each.participantId === ownerId;
    if (each.isControlOwner) session.currentControlOwner = each;
  }
}

function closeOpenedStates(states: Record<string, { isOpened: boolean }>): void {
  for (const state of Object.values(states)) state.isOpened = false;
}

/** Opening one closes the others. */
function toggleOpened(states: Record<string, { isOpened: boolean }>, id: string): void {
  // With "a" open, toggling "b" closes "a" and opens "b"; toggling "b" again leaves both closed.
  // An id without an entry creates none, it only closes the others.
  for (const [key, state] of Object.entries(states)) state.isOpened = key === id && !state.isOpened;
}

/**
 * Both records are keyed by terminal id and would otherwise outlive the terminal or its session.
 */
function forgetTerminal(state: MultiplayerState, terminalId: string): void {
  delete state.tabWidget[terminalId];
  delete state.startMultiplayerMenu[terminalId];
}

/**
 * What the caller must supply; the reducer fills in the remaining fields of the session.
 */
type Established = Pick<
  SharedConnection,
  "sessionId" | "terminalId" | "terminalConnectionId" | "hostId" | "inviteLink" | "windowId"
> & { participant: Participant };

const slice = createSlice({
  name: NAMESPACE,
  initialState,
  reducers: {
    // The list starts with the own participant alone, and others follow through `addParticipant`
    // or `updateConnectionData`. A session with the same id is overwritten. No widget is created
    // here, so `setMultiplayerWidgetState` has to do that.
    connectionEstablished(state, { payload: { participant, ...fields } }: PayloadAction<Established>) {
      state.connections[fields.sessionId] = {
        ...fields,
        participants: [participant],
        ownParticipantId: participant.participantId,
        controlRequests: [],
        status: "connected",
        multiplayerTerminalMenuState: "hidden",
        multiplayerTerminalMenuType: "hidden",
        currentControlOwner: participant.isControlOwner ? participant : undefined,
      };
    },
    /** A guest takes over the host's list, with its order and the name under which the others see them. */
    updateConnectionData: inSession<{ controlOwnerId: string; peers: Participant[] }>(
      (session, { controlOwnerId, peers }) => {
        // The entries are copied because the next call writes `isControlOwner` on them, which
        // would otherwise change the objects in the action's payload.
        session.participants = peers.map((peer) => ({ ...peer }));
        markControlOwner(session, controlOwnerId);
        sortParticipants(session);
      },
    ),
    renewInviteLink: inSession<{ inviteLink: string }>((session, { inviteLink }) => {
      session.inviteLink = inviteLink;
    }),
    removeConnection: inSession<unknown>(({ sessionId, terminalId }, _, state) => {
      delete state.connections[sessionId];
      forgetTerminal(state, terminalId);
    }),
    updateProcessingConnection(
      state,
      { payload }: PayloadAction<{ terminalConnectionId: string; isProcessing: boolean }>,
    ) {
      // An entry exists only while the setup is running, so the key's presence is the whole
      // information and ending it deletes the key.
      if (payload.isProcessing) state.connectionsInProcessing[payload.terminalConnectionId] = true;
      else delete state.connectionsInProcessing[payload.terminalConnectionId];
    },

    addParticipant: inSession<{ participant: Participant }>((session, { participant }) => {
      // Somebody already listed is not added again, and the existing entry keeps its values.
      const isListed = session.participants.some((each) => each.participantId === participant.participantId);
      // A copy, since `markControlOwner` later writes on the listed entries.
      if (!isListed) session.participants.push({ ...participant });
      if (participant.isControlOwner) session.currentControlOwner = participant;
      // The new entry was appended, so the order by account has to be restored.
      sortParticipants(session);
    }),
    removeParticipant: inSession<{ participantId: string }>((session, { participantId }) => {
      // Participants and control requests both carry a `participantId`, so one test serves both
      // lists. Whoever leaves takes their open request along, and the host is not asked to answer
      // somebody who is gone.
      const isOfAnother = (each: { participantId: string }) => each.participantId !== participantId;
      session.participants = session.participants.filter(isOfAnother);
      session.controlRequests = session.controlRequests.filter(isOfAnother);
    }),

    addControlRequest: inSession<{ participantId: string; requestId: string; seenByHost: boolean }>(
      ({ controlRequests }, { participantId, requestId: id, seenByHost }) => {
        // One open request for each participant. A second one is dropped with its id, so the first
        // id stays the one by which the request can be removed.
        const hasAsked = controlRequests.some((each) => each.participantId === participantId);
        if (!hasAsked) controlRequests.push({ id, participantId, seenByHost });
      },
    ),
    removeControlRequest: inSession<{ requestId: string }>((session, { requestId }) => {
      session.controlRequests = session.controlRequests.filter(({ id }) => id !== requestId);
    }),
    clearControlRequests: inSession<unknown>((session) => {
      session.controlRequests = [];
    }),
    updateControlRequestsSeen: inSession<{ seenByHost: boolean }>(({ controlRequests }, { seenByHost }) => {
      for (const request of controlRequests) request.seenByHost = seenByHost;
    }),
    setCurrentControlOwner: inSession<{ participantId: string }>((session, { participantId }) => {
      markControlOwner(session, participantId);
      // Handing over control settles every open request, including those of participants who did
      // not get it.
      session.controlRequests = [];
    }),

    setMultiplayerTerminalMenuState: inSession<{ state?: OverlayState; type?: OverlayType }>(
      (session, { state, type }, { tabWidget }) => {
        // Either field may be left out. A type alone changes the panel and leaves both the
        // visibility and the widget untouched.
        if (type) session.multiplayerTerminalMenuType = type;
        if (!state) return;
        const widget = tabWidget[session.terminalId];
        // Overlay and widget are not shown together, so making the overlay visible closes the
        // widget of the same terminal. "hidden" and "closed" leave the widget alone.
        if (widget && (state === "compact" || state === "full")) widget.isOpened = false;
        session.multiplayerTerminalMenuState = state;
      },
    ),
    makeMenuCompactIfExpanded: inSession<unknown>((session) => {
      const type = session.multiplayerTerminalMenuType;
      // Does nothing for other panels, so a collapsed one or "start-typing-expanded" stays as it
      // is.
      if (!EXPANDED_MENU_TYPES.includes(type)) return;
      session.multiplayerTerminalMenuState = "compact";
      // A pending request stays recognisable when folded. The other two types, such as
      // "host-viewing-expanded", both become "viewing-collapsed".
      session.multiplayerTerminalMenuType =
        type === "requesting-control-expanded" ? "requesting-control-collapsed" : "viewing-collapsed";
    }),

    enableMultiplayer(state) {
      state.isMultiplayerEnabled = true;
    },
    disableMultiplayer(state) {
      state.isMultiplayerEnabled = false;
    },
    updateCentrifugeClientId(state, { payload }: PayloadAction<string | undefined>) {
      state.centrifugeClientId = payload;
    },

    updateConnectionPreview({ connectionsPreview: previews }, { payload }: PayloadAction<ConnectionPreview>) {
      // Merges into the known preview, so a field that the update leaves out, such as `windowId`,
      // keeps its earlier value.
      previews[payload.connectionId] = Object.assign(previews[payload.connectionId] ?? {}, payload);
    },
    removeConnectionPreview(state, { payload }: PayloadAction<{ connectionId: string }>) {
      delete state.connectionsPreview[payload.connectionId];
    },
    clearAllConnectionPreviews(state) {
      state.connectionsPreview = {};
    },
    /** Keeps only this user's. */
    clearFilteredConnectionPreviewsByUserId(state, { payload }: PayloadAction<{ userId: number }>) {
      // `Object.values` returns a separate array, so entries can be deleted during the loop. The
      // deletion relies on each preview being stored under its own `connectionId`.
      for (const { connectionId, userId } of Object.values(state.connectionsPreview)) {
        if (userId !== payload.userId) delete state.connectionsPreview[connectionId];
      }
    },
    addRequestByPotentialParticipant(state, { payload }: PayloadAction<StartSharingRequest>) {
      // A repeated request for the same terminal connection replaces the earlier one, so the
      // latest window counts.
      state.startSharingTerminalRequests[payload.connectionId] = payload;
    },
    removeRequestByPotentialParticipant(state, { payload }: PayloadAction<{ connectionId: string }>) {
      delete state.startSharingTerminalRequests[payload.connectionId];
    },

    toggleStartMultiplayerMenuOpened(state, { payload }: PayloadAction<{ terminalId: string }>) {
      // A menu has to exist before it can open, and `updateStartMultiplayerMenuStatus` creates it.
      toggleOpened(state.startMultiplayerMenu, payload.terminalId);
    },
    /** A missing menu is only created. */
    updateStartMultiplayerMenuStatus(
      { startMultiplayerMenu: menus },
      { payload }: PayloadAction<{ terminalId: string; status?: StartMultiplayerMenu["status"] }>,
    ) {
      const menu = menus[payload.terminalId];
      // Leaving out the status resets the menu to "default".
      if (menu) menu.status = payload.status ?? "default";
      else menus[payload.terminalId] = { isOpened: false, status: "default" };
    },
    toggleMultiplayerWidgetOpened: inSession<unknown>((session, _, { tabWidget }) => {
      // Read before the toggle, but it is the same object that `toggleOpened` changes, so the
      // check two lines further down sees the new value.
      const widget = tabWidget[session.terminalId];
      if (!widget) return;
      toggleOpened(tabWidget, session.terminalId);
      // Only opening affects the overlay; closing the widget does not bring the overlay back.
      if (!widget.isOpened) return;
      session.multiplayerTerminalMenuState = "closed";
      session.multiplayerTerminalMenuType = "hidden";
    }),
    /** A missing widget is only created. */
    setMultiplayerWidgetState(
      { tabWidget },
      {
        payload: { terminalId, state, isOpened },
      }: PayloadAction<{ terminalId: string } & Partial<TabWidget>>,
    ) {
      const widget = tabWidget[terminalId];
      // The omitted fields are treated differently: a missing `state` becomes "inactive", while a
      // missing `isOpened` keeps its present value. An open widget updated with a terminal id
      // alone stays open but turns inactive.
      tabWidget[terminalId] = widget
        ? { state: state ?? "inactive", isOpened: isOpened ?? widget.isOpened }
        : { state: "inactive", isOpened: false };
    },
    // Closes the start menus as well as the widgets. The entries remain, with their state and
    // status.
    closeOpenedMultiplayerWidgets(state) {
      closeOpenedStates(state.tabWidget);
      closeOpenedStates(state.startMultiplayerMenu);
    },
  },
  // Actions from outside the slice. Removing a terminal drops its menu and widget but not the
  // session, which goes with `removeConnection` or its window.
  extraReducers: (builder) =>
    builder
      .addCase(removeTerminal, (state, { payload }) => forgetTerminal(state, payload))
      .addMatcher(isAnyOf(windowDestroyed, forgetWindowSharing), (state, { payload }) => {
        // Both actions carry a window id as payload. The values are collected before the loop, so
        // deleting sessions on the way skips none, and one window may hold several.
        for (const { windowId, sessionId, terminalId } of Object.values(state.connections)) {
          if (windowId !== payload) continue;
          delete state.connections[sessionId];
          forgetTerminal(state, terminalId);
        }
      }),
});

export const multiplayer = slice.reducer;

export const {
  connectionEstablished,
  updateConnectionData,
  renewInviteLink,
  removeConnection,
  updateProcessingConnection,
  addParticipant,
  removeParticipant,
  addControlRequest,
  removeControlRequest,
  clearControlRequests,
  updateControlRequestsSeen,
  setCurrentControlOwner,
  setMultiplayerTerminalMenuState,
  makeMenuCompactIfExpanded,
  enableMultiplayer,
  disableMultiplayer,
  updateCentrifugeClientId,
  updateConnectionPreview,
  removeConnectionPreview,
  clearAllConnectionPreviews,
  clearFilteredConnectionPreviewsByUserId,
  addRequestByPotentialParticipant,
  removeRequestByPotentialParticipant,
  toggleStartMultiplayerMenuOpened,
  updateStartMultiplayerMenuStatus,
  toggleMultiplayerWidgetOpened,
  setMultiplayerWidgetState,
  closeOpenedMultiplayerWidgets,
} = slice.actions;
