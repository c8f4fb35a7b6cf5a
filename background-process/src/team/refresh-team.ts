import { all, call } from "typed-redux-saga";
import { refreshUserProfile } from "#shared/actions/account.ts";
import { attemptRequest, type Workflow } from "#shared/actions/requests.ts";
import { getTeamInvitesList, getTeamMembersList } from "#shared/actions/team.ts";
import { hasStatus } from "#shared/failure.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import { refreshVaults } from "./load-vaults.ts";

/** Brings profile, vaults, members and invitations in the state up to date, as far as the service answers. */
export function* refreshTeam(facade: ApiFacade): Workflow {
  const profile = yield* attemptRequest(refreshUserProfile, undefined);
  // A service that is away is not waited for a second time.
  if (!profile.ok && hasStatus(profile.error, 0)) return;
  yield* all([call(refreshVaults, facade), call(refreshPeople)]);
}

export function* refreshPeople(): Workflow {
  yield* all([
    call(() => attemptRequest(getTeamMembersList, undefined)),
    call(() => attemptRequest(getTeamInvitesList, undefined)),
  ]);
}

/** Waits for a change, then until the state shows it. Should that fail, the change still counts. */
export function* refreshed<Answer>(facade: ApiFacade, change: Promise<Answer>): Workflow<Answer> {
  const answer = (yield* call(() => change)) as Answer;
  yield* refreshTeam(facade);
  return answer;
}
