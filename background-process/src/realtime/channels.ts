import { buffers } from "redux-saga";
import { actionChannel, call, fork, race, select, take } from "typed-redux-saga";
import { setUserProfile } from "#shared/actions/account.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { presenceChannelName, teamChannelName } from "#shared/cloud/realtime.ts";
import { HttpError } from "#shared/errors.ts";
import { logger } from "#shared/logger/logger.ts";
import {
  joinPresenceEffectChannel,
  leavePresenceEffectChannel,
  setActiveTeammatesForPresenceEffect,
} from "#shared/state/presence.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import {
  isAccessGrantedToUserSelector,
  isTeamOwnerSelector,
  teamInfoSelector,
  teamMultiplayerSelector,
  userIdSelector,
} from "#shared/state/user.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import type { RealtimeClient } from "./realtime-client.ts";
import { TeamChannel } from "./team-channel.ts";

/** Runs while this device is on the team's channel, and is cancelled when it no longer is. */
export type TeamChannelCompanion = (channel: TeamChannel) => Workflow;

/** Stays on the team's two channels whenever the user may. */
export function* keepTeamChannels(
  facade: ApiFacade,
  client: RealtimeClient,
  companions: readonly TeamChannelCompanion[],
): Workflow {
  yield* fork(() =>
    whileInTeam(facade, client, "presence channel", (teamId) => followPresence(facade, client, teamId)),
  );
  yield* fork(() =>
    whileInTeam(facade, client, "team channel", (teamId) =>
      followTeamChannel(facade, client, teamId, companions),
    ),
  );
}

/** Whatever has ended a subscription, a fresh profile follows it: a connect does, and so does every change of rights. */
function* whileInTeam(
  facade: ApiFacade,
  client: RealtimeClient,
  name: string,
  follow: (teamId: number) => Workflow,
): Workflow {
  const profiles = yield* actionChannel(setUserProfile, buffers.sliding(1));
  try {
    while (true) {
      yield* take(profiles);
      const state: RootState = yield* select();
      const teamId = teamInfoSelector(state)?.id;
      if (!teamId || !isAccessGrantedToUserSelector(state) || !client.isConnected) continue;
      try {
        yield* call(follow, teamId);
      } catch (error) {
        // A logout takes the keys away before it ends the connection.
        if (!facade.isLoggedOut() && !HttpError.ignorableAPIError(error))
          logger.exception(`The ${name} could not be set up`, error);
      }
    }
  } finally {
    profiles.close();
  }
}

function* followPresence({ dispatch }: ApiFacade, client: RealtimeClient, teamId: number): Workflow {
  const subscription = yield* call(() => client.subscribe(presenceChannelName(teamId)));
  try {
    subscription.on("join", (info) => dispatch(joinPresenceEffectChannel(info)));
    subscription.on("leave", (info) => dispatch(leavePresenceEffectChannel(info)));
    dispatch(setActiveTeammatesForPresenceEffect(yield* call(() => subscription.presence())));
    yield* call(() => subscription.ended);
  } finally {
    subscription.unsubscribe();
    dispatch(setActiveTeammatesForPresenceEffect({}));
  }
}

function* followTeamChannel(
  { syncKeyManager }: ApiFacade,
  client: RealtimeClient,
  teamId: number,
  companions: readonly TeamChannelCompanion[],
): Workflow {
  const state: RootState = yield* select();
  if (!teamMultiplayerSelector(state)) return;
  const team = { canManageTeam: isTeamOwnerSelector(state) };
  const cryptor = yield* call(() => syncKeyManager.createTeamCryptor(userIdSelector(state)!, team));
  if (!cryptor) return;
  const subscription = yield* call(() => client.subscribe(teamChannelName(teamId)));
  const channel = new TeamChannel(subscription, cryptor);
  function* accompany(): Workflow {
    for (const companion of companions) yield* fork(companion, channel);
    yield* call(() => subscription.ended);
  }
  try {
    yield* race([call(() => subscription.ended), call(accompany)]);
  } finally {
    subscription.unsubscribe();
  }
}
