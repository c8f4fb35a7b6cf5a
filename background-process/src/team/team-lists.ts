import { call, put, select, takeLatest } from "typed-redux-saga";
import type { Workflow } from "#shared/actions/requests.ts";
import {
  getTeamInvitesList,
  getTeamMemberStaleEncryptionList,
  getTeamMembersList,
} from "#shared/actions/team.ts";
import type { AuthorizedKeys } from "#shared/cloud/team.ts";
import { hasStatus } from "#shared/failure.ts";
import { logger } from "#shared/logger/logger.ts";
import { attempt, attemptAsync } from "#shared/result.ts";
import { avatarsSelector, downloadAvatars, updateAvatars } from "#shared/state/avatars.ts";
import { type AuthorizedKeysOfUser, getAuthorizedKeys } from "#shared/state/multi-key.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isTeamSelector, userIdSelector } from "#shared/state/user.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import type {
  TeamInviteRepository,
  TeamMemberRepository,
  TeamPerson,
} from "../storage/local-tables/team-repositories.ts";
import { serve } from "./team-failure.ts";

/** Loads the team's people and their pictures, and keeps them for a start without the service. */
export function* serveTeamLists(facade: ApiFacade): Workflow {
  const { api, store } = facade;
  yield* serve(getTeamMembersList, function* () {
    const members = yield* loadPeople(api.getTeamMembers, store.teamMemberRepository, "members");
    const state: RootState = yield* select();
    const pictured = members.filter(({ has_avatar }) => has_avatar).map(({ user_id }) => user_id);
    const own = isTeamSelector(state) ? [userIdSelector(state)!] : [];
    // Pictures that are here are asked for, too: they may be gone.
    const ids = new Set([...own, ...pictured, ...avatarsSelector(state).map(({ id }) => id)]);
    if (ids.size > 0) yield* put(downloadAvatars([...ids]));
    return members;
  });
  yield* serve(getTeamInvitesList, () =>
    loadPeople(api.getTeamInvites, store.teamInviteRepository, "invites"),
  );
  yield* serve(getTeamMemberStaleEncryptionList, () => api.getTeamMemberStaleEncryption());
  yield* serve(getAuthorizedKeys, async () => groupAuthorizedKeys(await api.getAuthorizedKeys()));
  yield* takeLatest(downloadAvatars, function* ({ payload: userIds }) {
    yield* call(() => Promise.all(userIds.map((id) => attemptAsync(() => downloadAvatar(facade, id)))));
    const stored = yield* call(() => store.teamMemberAvatarRepository.getAll());
    yield* put(updateAvatars(stored.map(({ id, base64 }) => ({ id, base64 }))));
  });
}

function* loadPeople<Person extends TeamPerson>(
  ask: () => Promise<{ results: Person[] }>,
  repository: TeamInviteRepository | TeamMemberRepository,
  noun: "members" | "invites",
): Workflow<Person[]> {
  const people = (yield* select(isTeamSelector)) ? (yield* call(ask)).results : [];
  const stored = attempt(() => repository.replaceAll(people));
  if (!stored.ok) logger.exception(`Cannot update team ${noun} db collection`, stored.error);
  return people;
}

/** Any other failure than 404 leaves what is stored. */
async function downloadAvatar({ api, store }: ApiFacade, id: number): Promise<void> {
  const session = api.sessionSignal;
  try {
    const picture = await (await api.getUserAvatar(id)).bytes();
    session.throwIfAborted();
    await store.teamMemberAvatarRepository.set({ id, base64: Buffer.from(picture).toString("base64") });
  } catch (error) {
    if (hasStatus(error, 404)) await store.teamMemberAvatarRepository.delete([id]);
  }
}

function groupAuthorizedKeys({ users, devices, public_keys }: AuthorizedKeys): AuthorizedKeysOfUser[] {
  return users.map((user) => ({
    ...user,
    devices: devices
      .filter(({ user_id }) => user_id === user.id)
      .map((device) => ({
        ...device,
        public_key: public_keys.find(({ device_id }) => device_id === device.id),
      })),
  }));
}
