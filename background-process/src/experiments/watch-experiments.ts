/*
 * Ties app events to the experiments manager, which does the lookups. The watchers are set up
 * before the first lookup, so events that arrive while it runs are not missed.
 */
import { call, select, takeEvery } from "typed-redux-saga";
import { logout, signedIn } from "#shared/actions/account.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { setAuthorized } from "#shared/state/authorized.ts";
import { startSignUpEmailVerificationExperiment } from "#shared/state/experiments.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isTeamSelector, userIdSelector, usernameSelector } from "#shared/state/user.ts";
import type { ExperimentsManager } from "./experiments-manager.ts";

/** Looks up the user's experiments at start-up and whenever the user changes. */
export function* watchExperiments(manager: ExperimentsManager): Workflow {
  function* ask(how: "connect" | "startSignUpEmailVerificationExperiment"): Workflow {
    const state: RootState = yield* select();
    const userType = isTeamSelector(state) ? "Team" : "Free";
    // The pair passes the manager as "this", which its private fields need. Without a user id the
    // manager gets undefined and falls back to the device token.
    yield* call([manager, how], userIdSelector(state)?.toString(), userType);
  }

  yield* takeEvery([signedIn.type, logout.success.type], ask, "connect");
  yield* takeEvery(
    startSignUpEmailVerificationExperiment.type,
    ask,
    "startSignUpEmailVerificationExperiment",
  );
  yield* takeEvery(setAuthorized, function* ({ payload: isOpen }): Workflow {
    const username = yield* select(usernameSelector);
    // Only closing while a username is still known counts as a re-login to come; opening leaves
    // the props alone.
    if (!isOpen && username) manager.setProps({ isUserReLogin: true });
  });
  yield* ask("connect");
}
