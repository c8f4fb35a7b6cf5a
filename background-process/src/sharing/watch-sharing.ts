import { buffers, channel as channelOf } from "redux-saga";
import { flush, fork, put, select, take, takeEvery } from "typed-redux-saga";
import type { Action } from "#shared/actions/create-action.ts";
import { openMultiplayerTerminal } from "#shared/actions/deep-links.ts";
import { serveRequests, type Workflow } from "#shared/actions/requests.ts";
import {
  clearAllConnectionPreviews,
  clearFilteredConnectionPreviewsByUserId,
  disableMultiplayer,
  enableMultiplayer,
  removeConnectionPreview,
  sendStartSharingRequest,
  updateCentrifugeClientId,
} from "#shared/state/multiplayer.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isTeamSelector, isUserAuthorizedSelector, userIdSelector } from "#shared/state/user.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import type { TeamChannel } from "../realtime/team-channel.ts";
import { liveTerminalsSelector } from "./live-terminals.ts";
import { openJoinedSession } from "./open-joined-session.ts";
import { serveSignalling } from "./serve-signalling.ts";
import { TeamSharing } from "./team-sharing.ts";

/** Such a user may always share. For a member of a team, the team's channel decides. */
const isSignedInWithoutTeam = (state: RootState) => isUserAuthorizedSelector(state) && !isTeamSelector(state);

/** Serves the windows' shared terminals, and opens invitations. */
export function* watchSharing(facade: ApiFacade): Workflow {
  yield* fork(serveSignalling, facade);
  yield* serveRequests(openMultiplayerTerminal, (link) => openJoinedSession(facade, link));

  let wasWithoutTeam: boolean | undefined;
  let formerLive: unknown;
  function* followState(): Workflow {
    const state: RootState = yield* select();
    const isWithoutTeam = isSignedInWithoutTeam(state);
    if (isWithoutTeam !== wasWithoutTeam) {
      wasWithoutTeam = isWithoutTeam;
      yield* put(isWithoutTeam ? enableMultiplayer() : disableMultiplayer());
    }
    // Off the channel the user's own marks stay, but only as long as their terminals.
    const { centrifugeClientId, connectionsPreview } = state.multiplayer;
    const marked = centrifugeClientId === undefined ? Object.keys(connectionsPreview) : [];
    if (marked.length === 0 || liveTerminalsSelector(state) === formerLive) return;
    formerLive = liveTerminalsSelector(state);
    for (const connectionId of marked) {
      if (!liveTerminalsSelector(state).has(connectionId))
        yield* put(removeConnectionPreview({ connectionId }));
    }
  }
  yield* takeEvery("*", followState);
  yield* followState();
}

/** The companion of the team's channel: shows teammates' live terminals, and announces this device's. */
export function* shareWithTeam(channel: TeamChannel): Workflow {
  yield* put(clearAllConnectionPreviews());
  yield* put(updateCentrifugeClientId(channel.ownInfo.clientId));
  yield* put(enableMultiplayer());
  const actions = channelOf<Action>(buffers.expanding());
  const sharing = new TeamSharing(channel, yield* select(), actions.put);
  try {
    yield* takeEvery("*", function* (): Workflow {
      sharing.follow(yield* select());
    });
    yield* takeEvery(sendStartSharingRequest, ({ payload }) =>
      sharing.sendStartSharingRequest(payload.preview, payload.windowId),
    );
    while (true) yield* put(yield* take(actions));
  } finally {
    sharing.dispose();
    for (const action of yield* flush(actions)) yield* put(action);
    const state: RootState = yield* select();
    const userId = userIdSelector(state);
    yield* put(updateCentrifugeClientId(undefined));
    if (!isSignedInWithoutTeam(state)) yield* put(disableMultiplayer());
    yield* put(
      userId === undefined
        ? clearAllConnectionPreviews()
        : clearFilteredConnectionPreviewsByUserId({ userId }),
    );
  }
}
