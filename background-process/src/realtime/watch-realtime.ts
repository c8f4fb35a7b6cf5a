import { buffers, type Task } from "redux-saga";
import { actionChannel, call, fork, put, race, take, takeEvery } from "typed-redux-saga";
import { loggedIn, logout, setUserDevices, signedIn } from "#shared/actions/account.ts";
import { type Action, createLocalAction } from "#shared/actions/create-action.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import type { NoticeKind } from "#shared/cloud/realtime.ts";
import { attemptAsync } from "#shared/result.ts";
import { setAuthorized } from "#shared/state/authorized.ts";
import { getInAppMessagesOnPushNotification } from "#shared/state/in-app-messages.ts";
import { sync, syncOnPushNotification } from "#shared/state/sync.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import { refreshTeam } from "../team/refresh-team.ts";
import { keepTeamChannels, type TeamChannelCompanion } from "./channels.ts";
import { RealtimeClient } from "./realtime-client.ts";

/** The service says that something of this kind has changed. Every connect counts as one of each kind. */
const noticeReceived = createLocalAction<NoticeKind>("REALTIME_NOTICE_RECEIVED");

export const noticeOf = (kind: NoticeKind) => (action: Action) =>
  noticeReceived.match(action) && action.payload === kind;

/** Keeps a signed-in device connected, and fetches what the notices announce. */
export function* watchRealtime(
  facade: ApiFacade,
  companions: readonly TeamChannelCompanion[] = [],
): Workflow {
  yield* takeEvery(noticeOf("records"), function* () {
    yield* put(syncOnPushNotification.request(undefined));
  });
  yield* fork(followAccount, facade);
  let connection: Task | undefined;
  while (true) {
    // A device that starts without the service is only authorized; a sync that works revives a client that has stopped.
    const action = yield* take([loggedIn, logout.success, signedIn, setAuthorized, sync.success]);
    // Between a log-in and "signed in" the keys are not there yet, and a sync would ask the user to sign in again.
    const isOver =
      loggedIn.match(action) || (setAuthorized.match(action) && !action.payload) || facade.isLoggedOut();
    if (isOver) connection?.cancel();
    else if (!connection?.isRunning()) connection = yield* fork(stayConnected, facade, companions);
  }
}

function* stayConnected(facade: ApiFacade, companions: readonly TeamChannelCompanion[]): Workflow {
  const client = new RealtimeClient(facade.api);
  client.on("notice", (kind) => facade.dispatch(noticeReceived(kind)));
  try {
    yield* race([call(keepTeamChannels, facade, client, companions), call(() => client.run())]);
  } finally {
    client.disconnect();
  }
}

/** All notices that come while one is followed make one more round. */
function* followAccount(facade: ApiFacade): Workflow {
  const notices = yield* actionChannel(noticeOf("account"), buffers.sliding(1));
  while (true) {
    yield* take(notices);
    yield* refreshTeam(facade);
    if (facade.isLoggedOut()) continue;
    yield* put(getInAppMessagesOnPushNotification());
    yield* put(syncOnPushNotification.request(undefined));
    const devices = yield* call(() => attemptAsync(() => facade.api.getDevices()));
    if (devices.ok) yield* put(setUserDevices(devices.value));
  }
}
