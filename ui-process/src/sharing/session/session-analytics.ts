/*
 * Turns the events of one session into analytics actions and keeps its count of viewers. The count
 * changes before it is reported, so a join includes the newcomer and a leave no longer includes
 * the one who left. It has to be called anew for each session, since dispose() replaces the
 * events, the figures and the participant id that are read here at the start.
 */
import { type AnalyticsProperties, analytics } from "#shared/actions/analytics.ts";
import { toYesOrNo } from "#shared/analytics/flags.ts";
import { isTerminalOnScreenSelector } from "#shared/state/terminals-selectors.ts";
import { isInActiveTab } from "./is-in-active-tab.ts";
import type { MultiplayerShellBridge } from "./multiplayer-shell-bridge.ts";

/** Counts a session's viewers, and reports what happens in it. */
export function reportSessionEvents(
  { multiplayerApi: api, context: { store }, terminalApi }: MultiplayerShellBridge,
  connectionID: string,
): void {
  const { connectionEvents: events, stats, participantId: ownId, isHost } = api;
  const isOwner = toYesOrNo(isHost);
  const report = (event: string, properties: AnalyticsProperties) =>
    store.dispatch(analytics(event, properties));
  const reportViewers = (event: string) =>
    report(event, {
      currentViewers: stats.currentViewers,
      isActiveTab: toYesOrNo(isInActiveTab(store.getState(), terminalApi.id)),
      connectionID,
    });
  const reportCancel = (authorId: string | undefined) => {
    // removeParticipant() deletes the participant before it cancels their request, so a request
    // that ends because its author has left finds nobody here and is not reported.
    const author = api.participants.get(authorId ?? "");
    if (author) report("remoteControlRequestCancelled", { cancelledBy: author.isHost ? "Owner" : "Viewer" });
  };

  events.onParticipantJoined.subscribe(() => {
    stats.addViewer();
    if (isHost) reportViewers("sharedTerminalViewerJoined");
  });
  events.onParticipantLeft.subscribe(() => {
    stats.removeViewer();
    reportViewers("sharedTerminalViewerLeft");
  });
  events.onControlRequested.subscribe(({ participantId }) => {
    // A request of one's own is sent, not received. For the others, addRequest() has stored the
    // request already, so the first one waiting reports 1.
    if (participantId === ownId) return;
    report("remoteControlRequestReceived", {
      numberOfActiveControlRequests: api.controlRequests.size,
      isActiveTab: toYesOrNo(isTerminalOnScreenSelector(store.getState(), terminalApi.id)),
      isOwner,
      connectionID,
    });
  });
  events.onControlRequestCancelled.subscribe(({ participantId }) => reportCancel(participantId));
  events.onControlRequestsRejected.subscribe(({ authorOfReject }) => reportCancel(authorOfReject));
  events.onControlGranted.subscribe(({ participantId }) => {
    if (participantId === ownId) report("remoteControlReceived", { isOwner });
  });
  events.onControlTaken.subscribe(({ previousControlOwnerId }) => {
    // Only the participant who has just lost control reports this; the id was read before
    // grantControl() put the new owner in its place.
    if (previousControlOwnerId !== ownId) return;
    report("remoteControlPassed", { controlPassedBy: "Taken By Owner", isOwner: "no", connectionID });
  });
}
