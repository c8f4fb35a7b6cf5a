import { call, put, race, select, take, takeEvery, takeLatest } from "typed-redux-saga";
import { logout, setUserProfile } from "#shared/actions/account.ts";
import { creatingDefaultTeamVaultKey } from "#shared/actions/keys.ts";
import { attemptRequest, type Workflow } from "#shared/actions/requests.ts";
import { createDepartment } from "#shared/state/enterprise-plan.ts";
import {
  type OnboardingAttributes,
  selectIsTransitioningToTeam,
  setOnboardingAttributes,
  setShouldShowTeamMemberExperienceBanner,
  setTeamOnboardingFlagsToInitialState,
  setTransitionToTeamStatus,
  setUserClosedTeamOnboarding,
  setUserShouldSeeTeamOnboarding,
} from "#shared/state/onboardings.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { sync, syncOnPushNotification } from "#shared/state/sync.ts";
import { isTeamSelector } from "#shared/state/user.ts";
import { selectVaults, vaultsLoaded } from "#shared/state/vaults.ts";

/** Follows an owner's and a member's first steps in a team. */
export function* watchOnboarding(): Workflow {
  yield* takeEvery(setUserProfile, function* ({ payload: { onboardings } }) {
    if (onboardings) yield* put(setOnboardingAttributes(onboardings as OnboardingAttributes[]));
  });

  yield* takeEvery([creatingDefaultTeamVaultKey, createDepartment.success], function* () {
    yield* put(setTeamOnboardingFlagsToInitialState());
    yield* put(setUserShouldSeeTeamOnboarding(true));
  });
  yield* takeEvery(setUserClosedTeamOnboarding, function* ({ payload: isClosed }) {
    if (isClosed) yield* put(setUserShouldSeeTeamOnboarding(false));
  });

  yield* takeLatest(vaultsLoaded, handleVaultsLoaded);
  yield* takeLatest(setTransitionToTeamStatus, function* ({ payload: status }) {
    if (status === "access_granted") yield* race([call(waitForSyncAfterAccessGranted), take(logout.success)]);
  });
}

function* handleVaultsLoaded({ payload: { isTeamVault } }: ReturnType<typeof vaultsLoaded>): Workflow {
  if (!isTeamVault) return;
  let state: RootState = yield* select();
  while (state.user.hasAccessToSharedData === null) {
    yield* take(setUserProfile);
    state = yield* select();
  }
  const [hasAccess, isWaiting] = [state.user.hasAccessToSharedData, selectIsTransitioningToTeam(state)];
  if (isTeamSelector(state) && !hasAccess && !isWaiting) {
    yield* put(setTransitionToTeamStatus("pending_access"));
    // With no vault selected, the screens show that the user waits.
    yield* put(selectVaults([]));
  } else if (hasAccess && isWaiting) {
    yield* put(setTransitionToTeamStatus("access_granted"));
    yield* put(selectVaults("all"));
  }
}

/** The banner speaks of the team's records, so it comes when they have. */
function* waitForSyncAfterAccessGranted(): Workflow {
  const synced = yield* attemptRequest(syncOnPushNotification, undefined);
  if (!synced.ok) yield* take(sync.success);
  yield* put(setShouldShowTeamMemberExperienceBanner(true));
}
