/*
 * Connects the store's control actions to one session. Each handler picks out the actions meant
 * for this session, reports them to analytics where that applies, and passes them to the matching
 * function in the control module. Ending works differently for the two sides: a host disposes of
 * the API, a guest closes the terminal. When the API's lifetime aborts, the listeners go, and a
 * host reports the session's statistics.
 */
import { logout } from "#shared/actions/account.ts";
import { type AnalyticsProperties, analytics } from "#shared/actions/analytics.ts";
import { closeTerminal } from "#shared/actions/terminal.ts";
import { toYesOrNo } from "#shared/analytics/flags.ts";
import {
  acceptControl,
  cancelControlRequest,
  giveUpControl,
  grantControl,
  rejectControl,
  requestControl,
  stopMultiplayer,
  takeControlBack,
} from "#shared/state/multiplayer.ts";
import { updateTerminal } from "#shared/state/terminals.ts";
import { DisposableStore } from "../../base/events/disposable-store.ts";
import { listenToActions } from "../../kit/hooks/listen-to-actions.ts";
import {
  handleAcceptControl,
  handleCancelControlRequest,
  handleGiveUpControl,
  handleGrantControl,
  handleRejectControl,
  handleRequestControl,
  handleTakeControlBack,
} from "./control.ts";
import type { MultiplayerShellBridge } from "./multiplayer-shell-bridge.ts";

/** Carries out what the widget and the overlay ask of one session, until it ends. */
export function serveControlActions(
  { multiplayerApi: api, context, terminalApi, unheardTyping }: MultiplayerShellBridge,
  sessionId: string,
  connectionID: string,
): void {
  const { runner, store } = context;
  const { stats, isHost } = api;
  const listeners = new DisposableStore();
  const report = (event: string, properties: AnalyticsProperties) =>
    store.dispatch(analytics(event, properties));
  // Collects each listener in one store, so that a single `dispose` ends them all.
  const listen = <Payload>({ type }: { type: string }, handle: (payload: Payload) => void) =>
    listeners.add(listenToActions<Payload>(runner, type, ({ payload }) => void handle(payload!)));
  // Several sessions can listen to the same action types, so each one ignores payloads that carry
  // another session's id.
  const serve = <Payload extends { sessionId: string }>(
    maker: ((payload: Payload) => unknown) & { type: string },
    handle: (payload: Payload) => void,
  ) => listen<Payload>(maker, (payload) => payload.sessionId === sessionId && handle(payload));

  serve(requestControl, ({ source }) => {
    report("terminalControlRequested", { requestedBy: source, connectionID: sessionId });
    // Whoever turns to the control has noticed that their keys went nowhere.
    unheardTyping.end();
    handleRequestControl(api);
  });
  serve(cancelControlRequest, ({ requestId }) => handleCancelControlRequest(api, requestId));
  serve(acceptControl, ({ requestId, source }) => {
    report("remoteControlPassed", { controlPassedBy: source, isOwner: toYesOrNo(isHost), connectionID });
    handleAcceptControl(api, requestId);
  });
  // The overlay's rejection carries no source and is therefore reported under the default.
  serve(rejectControl, ({ source = "Autocomplete" }) => {
    report("rejectAllControlRequestsButtonPressed", { rejectAllButtonLocation: source, connectionID });
    handleRejectControl(api);
  });
  serve(grantControl, ({ participantId, passedBy, isOwner }) => {
    report("remoteControlPassed", { controlPassedBy: passedBy, isOwner, connectionID });
    handleGrantControl(api, participantId);
  });
  serve(takeControlBack, ({ source }) => {
    // The source is optional, and control is taken back without a report when it is missing.
    if (source) report("remoteControlTaken", { remoteControlTakeMethod: source });
    unheardTyping.end();
    handleTakeControlBack(api);
  });
  serve(giveUpControl, () => handleGiveUpControl(api));

  // Holds the reason until the abort handler reports it. It stays "Session Closed" unless the stop
  // action arrives first.
  let sharedSessionClosedBy = "Session Closed";
  const stop = () => (isHost ? api.dispose() : store.dispatch(closeTerminal(terminalApi.id)));
  // Logging out names no session, so it goes through `listen` without the id check and stops this
  // one whatever its id.
  listen(logout.success, stop);
  listen<{ id: string }>(stopMultiplayer, ({ id }) => {
    // This payload carries the connection's id, not the session's, which is why it is compared
    // here and not by `serve`.
    if (id !== connectionID) return;
    // The reason and the stopped mark are set before `stop`, because the abort handler reads the
    // reason once the session ends.
    sharedSessionClosedBy = "Stop Button";
    store.dispatch(updateTerminal({ id: terminalApi.id, changes: { isSharingStopped: true } }));
    stop();
  });
  api.lifetime.addEventListener("abort", () => {
    listeners.dispose();
    // Guests leave without a report, so the statistics come from the host's side alone.
    if (!isHost) return;
    report("sharedTerminalSessionStopped", { sharedSessionClosedBy, connectionID, ...stats.getAllStats() });
  });
}
