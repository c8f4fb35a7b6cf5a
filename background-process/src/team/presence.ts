import { call, put, select, takeEvery } from "typed-redux-saga";
import { setUserProfile } from "#shared/actions/account.ts";
import type { Action } from "#shared/actions/create-action.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { getTeamInvitesList, getTeamMembersList } from "#shared/actions/team.ts";
import type { ClientInfo } from "#shared/cloud/realtime.ts";
import type { TeamInviteRecord, TeamMemberRecord } from "#shared/cloud/team.ts";
import { deepEqual } from "#shared/deep-equal.ts";
import {
  initPresenceEffect,
  joinPresenceEffectChannel,
  leavePresenceEffectChannel,
  type PresenceEntry,
  setActiveTeammatesForPresenceEffect,
  updatePresenceEffect,
} from "#shared/state/presence.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import {
  isTeamSelector,
  userFullNameSelector,
  userIdSelector,
  usernameSelector,
} from "#shared/state/user.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import { serve } from "./team-failure.ts";

interface People {
  members: readonly TeamMemberRecord[];
  invites: readonly TeamInviteRecord[];
}

/** Keeps the list of the team's people, and of who of them is online. */
export function* watchPresence({ store }: ApiFacade): Workflow {
  /** By client id: a user is online for as long as any of their devices is. */
  let clients = new Map<string, ClientInfo>();
  let published: PresenceEntry[] | undefined;

  function* publish(people?: People): Workflow {
    const state: RootState = yield* select();
    const { team_members: members, team_invites: invites } = state.user;
    const online = new Set(clients.values().map(({ userId }) => userId));
    const entries = buildPresenceList(state, people ?? { members, invites }, online);
    // Every sync brings the profile anew.
    if (!people && deepEqual(entries, published)) return;
    published = entries;
    yield* put(updatePresenceEffect(entries));
  }

  yield* serve(initPresenceEffect, function* () {
    const [invites, members, avatars] = yield* call(() =>
      Promise.all([
        store.teamInviteRepository.getAll(),
        store.teamMemberRepository.getAll(),
        store.teamMemberAvatarRepository.getAll(),
      ]),
    );
    const people = { invites: invites as TeamInviteRecord[], members: members as TeamMemberRecord[] };
    yield* publish(people);
    return { ...people, avatars };
  });
  yield* takeEvery([setUserProfile, getTeamMembersList.success, getTeamInvitesList.success], () => publish());
  yield* takeEvery(
    [setActiveTeammatesForPresenceEffect, joinPresenceEffectChannel, leavePresenceEffectChannel],
    (action: Action) => {
      if (setActiveTeammatesForPresenceEffect.match(action))
        clients = new Map(Object.entries(action.payload));
      if (joinPresenceEffectChannel.match(action)) clients.set(action.payload.clientId, action.payload);
      if (leavePresenceEffectChannel.match(action)) clients.delete(action.payload.clientId);
      return publish();
    },
  );
}

/** The user first, then the teammates, then who is invited. */
function buildPresenceList(
  state: RootState,
  { members, invites }: People,
  online: ReadonlySet<number>,
): PresenceEntry[] {
  const userId = userIdSelector(state);
  if (!userId || !isTeamSelector(state)) return [];
  const own = { user_id: userId, email: usernameSelector(state), full_name: userFullNameSelector(state) };
  return [
    ...[own, ...members].map(({ user_id, email, full_name }) => ({
      id: user_id,
      username: email,
      userFullName: full_name,
      isMember: true,
      isActive: online.has(user_id),
    })),
    ...invites.map(({ id, email }) => ({
      id: -id,
      username: email,
      userFullName: "",
      isMember: false,
      isActive: false,
    })),
  ];
}
