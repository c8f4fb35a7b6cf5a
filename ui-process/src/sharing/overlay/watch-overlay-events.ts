/*
 * Keeps the overlay state in the store in step with a session's events, the terminal's buffer and
 * the tab widget. Most triggers end in `settle`, which works out the resting state afresh from the
 * API and the store; a few show a particular state directly. Both go through `show`, which derives
 * the type from the current position, so state and type are stored as a pair. The buffer and store
 * subscriptions last until the session's lifetime aborts.
 */
import {
  type OverlayState,
  setMultiplayerTerminalMenuState,
  updateControlRequestsSeen,
} from "#shared/state/multiplayer.ts";
import { getConnectionByHostPeerId, isTabWidgetOpen } from "#shared/state/multiplayer-selectors.ts";
import { getTerminal, isTerminalOnScreenSelector } from "#shared/state/terminals-selectors.ts";
import { DisposableStore } from "../../base/events/disposable-store.ts";
import type { MultiplayerShellBridge } from "../session/multiplayer-shell-bridge.ts";
import { getOverlayType, type Position } from "./overlay-type.ts";

/** Opens and closes a session's overlay as things happen around it. What the user's keys do is the overlay's own. */
export function watchOverlayEvents(
  { multiplayerApi: api, context: { store }, terminalApi }: MultiplayerShellBridge,
  sessionId: string,
): void {
  const { connectionEvents: events, participantId: ownId } = api;
  const { id: terminalId } = terminalApi;

  // Read anew at each call, because control and requests change during the session.
  const getPosition = (): Position => ({
    isHost: api.isHost,
    hasControl: api.hasControl,
    hasOwnRequest: api.controlRequests.has(ownId),
    areOthersAsking: [...api.controlRequests.keys()].some((id) => id !== ownId),
  });
  const getShown = () => getConnectionByHostPeerId(store.getState(), sessionId)?.multiplayerTerminalMenuState;
  const isWidgetOpen = () => isTabWidgetOpen(store.getState(), terminalId);
  const isInUse = () =>
    isTerminalOnScreenSelector(store.getState(), terminalId) &&
    getTerminal(store.getState(), terminalId)?.isActive === true;
  const hasRequestsToAnswer = () => api.canManageControlOwnership && getPosition().areOthersAsking;

  function show(state: OverlayState): void {
    store.dispatch(
      setMultiplayerTerminalMenuState({ sessionId, state, type: getOverlayType(state, getPosition()) }),
    );
  }

  /** The state that the overlay has when nothing has just happened. An open widget shows all of this itself. */
  function settle(): void {
    // The order matters: a terminal out of use or with its widget open stays closed even if
    // requests wait, and requests win over the reasons to hide.
    if (!isInUse() || isWidgetOpen()) show("closed");
    else if (hasRequestsToAnswer()) show("full");
    else show(api.hasControl || terminalApi.bufferType === "alternate" ? "hidden" : "compact");
  }

  events.onSessionStateUpdate.subscribe(settle);
  events.onControlRequestCancelled.subscribe(settle);
  events.onControlRequestsRejected.subscribe(settle);
  events.onControlRequested.subscribe(({ participantId }) => {
    // The user's own request keeps the overlay as open as it was and only renews its type. A
    // compact one goes from "viewing-collapsed" to "requesting-control-collapsed".
    if (participantId !== ownId) settle();
    else if (isInUse()) show(getShown() ?? "hidden");
  });
  events.onControlGranted.subscribe(({ participantId }) =>
    participantId === ownId && isInUse() ? show("full") : settle(),
  );

  let wasInUse = isInUse();
  let wasWidgetOpen = false;
  const listeners = new DisposableStore()
    .add(
      terminalApi.onBufferChange.subscribe(({ type }) => {
        if (type === "alternate") show("hidden");
        else settle();
      }),
    )
    .add(
      store.subscribe(() => {
        const hasUseChanged = wasInUse !== isInUse();
        // A rule that has opened the overlay closes the widget too, and its state must stay.
        const hasWidgetMadeRoom = wasWidgetOpen && !isWidgetOpen() && getShown() === "closed";
        // Both flags must be updated before `settle`, whose dispatch calls this listener again.
        // The inner call then finds no change and stops; with the old flags it would settle over
        // and over.
        wasInUse = isInUse();
        wasWidgetOpen = isWidgetOpen();
        if (hasUseChanged || hasWidgetMadeRoom) settle();
        // `wasInUse` holds the new value here, so this runs when the terminal comes into use, not
        // when it leaves it.
        if (hasUseChanged && wasInUse)
          store.dispatch(updateControlRequestsSeen({ sessionId, seenByHost: true }));
      }),
    );
  api.lifetime.addEventListener("abort", () => listeners.dispose());
}
