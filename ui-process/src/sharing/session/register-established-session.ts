/*
 * Mirrors a running session into the store. The API changes its own fields first and then emits,
 * and the listeners here turn those events into actions; the widget's state is worked out anew
 * from the API each time, not from the store. The user's own entry, the connection and the widget
 * have to be in place before the listeners are added. When the session's lifetime aborts, the
 * connection is taken out again.
 */
import { invariant } from "#shared/invariant.ts";
import {
  addControlRequest,
  addParticipant,
  clearControlRequests,
  connectionEstablished,
  type Participant,
  removeConnection,
  removeControlRequest,
  removeParticipant,
  type SharedConnection,
  setCurrentControlOwner,
  setMultiplayerWidgetState,
  type TabWidget,
  updateConnectionData,
} from "#shared/state/multiplayer.ts";
import { setMultiplayerNotification } from "#shared/state/tabs.ts";
import { updateTerminal } from "#shared/state/terminals.ts";
import { getTerminal, selectTabByTerminalId } from "#shared/state/terminals-selectors.ts";
import { windowId } from "../../base/window/window-identity.ts";
import { watchOverlayEvents } from "../overlay/watch-overlay-events.ts";
import { serveControlActions } from "./control-actions.ts";
import { isInActiveTab } from "./is-in-active-tab.ts";
import type { MultiplayerApi } from "./multiplayer-api.ts";
import type { MultiplayerShellBridge } from "./multiplayer-shell-bridge.ts";
import { reportSessionEvents } from "./session-analytics.ts";

type Established = Pick<SharedConnection, "inviteLink" | "terminalConnectionId" | "hostId"> &
  Pick<Participant, "userId" | "username">;

/**
 * The order of the checks matters: a waiting request of the user's own comes first, then control
 * that lies with the host or with nobody known. If a guest has control, that guest gets
 * "you-control-owner" and the others get "member-control-owner", unless they are asking for
 * control themselves.
 */
function widgetStateOf(api: MultiplayerApi): TabWidget["state"] {
  if (api.controlRequests.has(api.participantId)) return "requesting-control";
  const owner = api.participants.get(api.controlOwnerId ?? "");
  if (!owner || owner.isHost) return "shared";
  return api.hasControl ? "you-control-owner" : "member-control-owner";
}

/** Puts a session that has just begun into the state, and keeps it there, up to date, until it ends. */
export function registerEstablishedSession(
  bridge: MultiplayerShellBridge,
  { userId, username, ...fields }: Established,
): void {
  const { multiplayerApi: api, context, terminalApi } = bridge;
  const { dispatch, getState } = context.store;
  const { sender, participantId, isHost, connectionEvents: events } = api;
  invariant(sender);
  // Kept as a constant because dispose() has already cleared the sender when the abort listener
  // below needs the id.
  const { hostPeerId: sessionId, peerId } = sender;
  const { id: terminalId } = terminalApi;

  const participant = { participantId, peerId, userId, username, isHost, isControlOwner: isHost };
  // Comes before the listeners, so the user's own entry reaches the store through
  // connectionEstablished and is not counted as a viewer by reportSessionEvents().
  api.addParticipant(participant);
  dispatch(updateTerminal({ id: terminalId, changes: { isMultiplayer: true, isSharingStopped: false } }));
  dispatch(connectionEstablished({ ...fields, sessionId, terminalId, participant, windowId: windowId() }));
  // The first only creates the widget's entry.
  dispatch(setMultiplayerWidgetState({ terminalId }));
  dispatch(setMultiplayerWidgetState({ terminalId, state: "shared" }));

  function flagTab(hasMultiplayerNotification: boolean): void {
    const tab = selectTabByTerminalId(getState(), terminalId);
    if (tab) dispatch(setMultiplayerNotification({ tabId: tab.id, hasMultiplayerNotification }));
  }

  function showControl(): void {
    dispatch(setMultiplayerWidgetState({ terminalId, state: widgetStateOf(api) }));
    // The flag stays while at least one request waits: of two requests, cancelling one leaves it
    // on.
    if (api.controlRequests.size === 0) flagTab(false);
  }

  events.onParticipantJoined.subscribe((joined) =>
    dispatch(addParticipant({ sessionId, participant: joined })),
  );
  events.onParticipantLeft.subscribe((left) => dispatch(removeParticipant({ sessionId, ...left })));
  events.onSessionStateUpdate.subscribe((update) => {
    dispatch(updateConnectionData({ sessionId, ...update }));
    showControl();
  });
  events.onControlRequested.subscribe((request) => {
    const seenByHost = isInActiveTab(getState(), terminalId);
    dispatch(addControlRequest({ sessionId, ...request, seenByHost }));
    // Only somebody who can answer the request is alerted. The request is already in the API's
    // map, so showControl() does not take the flag off again.
    if (!seenByHost && api.canManageControlOwnership) flagTab(true);
    showControl();
  });
  events.onControlRequestCancelled.subscribe(({ requestId }) => {
    dispatch(removeControlRequest({ sessionId, requestId }));
    showControl();
  });
  events.onControlRequestsRejected.subscribe(() => {
    dispatch(clearControlRequests({ sessionId }));
    showControl();
  });
  // Covers takeControl() too, which goes through grantControl(). That has emptied the requests
  // before it emits, so showControl() also clears the tab's flag.
  events.onControlGranted.subscribe((owner) => {
    dispatch(setCurrentControlOwner({ sessionId, ...owner }));
    showControl();
  });

  watchOverlayEvents(bridge, sessionId);
  serveControlActions(bridge, sessionId, fields.terminalConnectionId);
  reportSessionEvents(bridge, fields.terminalConnectionId);

  api.lifetime.addEventListener("abort", () => {
    dispatch(removeConnection({ sessionId }));
    // The terminal may be gone from the state by now; the connection has to be removed in either
    // case.
    if (!getTerminal(getState(), terminalId)) return;
    dispatch(updateTerminal({ id: terminalId, changes: { isMultiplayer: false } }));
    flagTab(false);
  });
}
