import { call, put } from "typed-redux-saga";
import { emailSignUp, refreshUserProfile } from "#shared/actions/account.ts";
import { callRequest, type Workflow } from "#shared/actions/requests.ts";
import * as requests from "#shared/actions/team.ts";
import { SafeToLogError } from "#shared/errors.ts";
import { UNEXPLAINED } from "#shared/failure.ts";
import { attemptAsync } from "#shared/result.ts";
import { syncOnPushNotification } from "#shared/state/sync.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import { toAuthFailure } from "../api/account-failure.ts";
import { loadVaults } from "./load-vaults.ts";
import { refreshed, refreshPeople } from "./refresh-team.ts";
import { serve } from "./team-failure.ts";

/** Makes, changes and leaves the team, and invites people into it. */
export function* serveTeamRequests(facade: ApiFacade): Workflow {
  const { api } = facade;
  yield* serve(requests.createTeam, (team) => createTeam(facade, team));
  yield* serve(
    requests.createTeamWithInvites,
    function* ({ createTeam: isNew, teamName, force2fa, invites }) {
      // A new team comes with both: a retry, or an owner who is here a second time, must not change the existing team.
      if (isNew) yield* callRequest(requests.createTeam, { teamName, force2fa });
      else yield* callRequest(requests.modifyTeam, { name: teamName, two_factor_auth: force2fa });
      return yield* inviteAll(facade, requests.getInvitesWithFilledEmails(invites));
    },
  );
  yield* serve(requests.signUpAndCreateTeam, function* ({ teamName, ...signUp }) {
    yield* callRequest(emailSignUp, signUp);
    yield* callRequest(requests.createTeam, { teamName });
  });
  yield* serve(requests.modifyTeam, function* (settings) {
    yield* refreshed(facade, api.modifyTeam(settings));
  });
  yield* serve(requests.leaveTeam, function* () {
    yield* refreshed(facade, api.leaveTeam());
    yield* put(syncOnPushNotification.request(undefined));
  });
  yield* serve(requests.getManageTeamLink, () => api.getManagementLink());

  yield* serve(requests.inviteTeamMember, function* (invite) {
    yield* inviteAll(facade, [invite]);
  });
  yield* serve(requests.resendTeamInvite, async ({ id }) => {
    await api.resendTeamInvite(id);
  });
  yield* serve(requests.generateInvitationLink, function* (wish) {
    if (wish.createTeam) yield* callRequest(requests.createTeam, { teamName: wish.teamName });
    return yield* call(() => api.generateInvitationLink());
  });
}

/** Fails unless the state has the default vault with its key: records are about to be moved there. */
function* createTeam(
  facade: ApiFacade,
  { teamName, force2fa }: { teamName: string; force2fa?: boolean },
): Workflow {
  yield* call(() => facade.api.createTeam({ name: teamName, two_factor_auth: force2fa }));
  const { account } = yield* callRequest(refreshUserProfile, undefined);
  yield* call(() => facade.convertUserAccountToTeamType({ userId: account.user_id! }));
  const { vaults } = yield* loadVaults(facade.api);
  if (!vaults.some(({ is_default, encryption_key_id }) => is_default && encryption_key_id)) {
    throw new SafeToLogError("The team's default vault has no key");
  }
  yield* refreshPeople();
}

/** Gives those who were not invited. Fails when there were some and no invitation has gone out. */
function* inviteAll(
  facade: ApiFacade,
  invites: readonly requests.Invite[],
): Workflow<requests.RefusedInvite[]> {
  if (invites.length === 0) return [];
  const sendAll = async () => {
    const send = (invite: requests.Invite) => attemptAsync(() => facade.api.inviteTeamMember(invite));
    const outcomes = await Promise.all(invites.map(send));
    return requests.refusedInvites(invites, outcomes, (error) => toAuthFailure(error).message || UNEXPLAINED);
  };
  return yield* refreshed(facade, sendAll());
}
