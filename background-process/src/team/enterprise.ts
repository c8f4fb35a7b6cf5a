import { call, put, select, take, takeEvery, takeLeading } from "typed-redux-saga";
import { logout, setUserProfile } from "#shared/actions/account.ts";
import type { Action } from "#shared/actions/create-action.ts";
import { showDialogImpl } from "#shared/actions/dialogs.ts";
import { attemptRequest, type Workflow } from "#shared/actions/requests.ts";
import { HttpError, SafeToLogError } from "#shared/errors.ts";
import { isAuthorizedSelector } from "#shared/state/authorized.ts";
import { hasDialogOfNameSelector, signInDialogs } from "#shared/state/dialogs.ts";
import {
  createDepartment,
  ENTERPRISE_DIALOG,
  ENTERPRISE_PUT_OFF,
  enterpriseNameSelector,
  enterpriseStepSelector,
  enterpriseUserLocationSelector,
  getEnterpriseInfo,
  getEnterpriseUsageStatistics,
  getMap,
  getPlaceSuggestions,
  isEnterpriseAccessPendingSelector,
  joinDepartment,
  sendEnterpriseUsageReport,
  setPendingAccessFlag,
} from "#shared/state/enterprise-plan.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import {
  isAccessGrantedToUserSelector,
  isEnterprisePlanSelector,
  isTeamSelector,
} from "#shared/state/user.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import { refreshed } from "./refresh-team.ts";
import { serve } from "./team-failure.ts";

/** A profile that the service has sent, not the one from this device's settings. */
const isOfEnterprise = (action: Action) => setUserProfile.match(action) && Boolean(action.payload.enterprise);

/** Answers the requests of the enterprise's screens, and opens them for somebody who has no department yet. */
export function* watchEnterprise(facade: ApiFacade): Workflow {
  const { api, syncKeyManager } = facade;
  yield* serve(getEnterpriseInfo, (countryCode) => api.getEnterprise(countryCode));
  yield* serve(getPlaceSuggestions, (input) => api.retrievePlaceSuggestions({ input }));
  yield* serve(getMap, async (location) => (await api.getEnterpriseMap(location)).image);
  yield* serve(createDepartment, function* ({ name, location }) {
    const encrypted_key = yield* call(() => syncKeyManager.getEncryptedKeyForCreateDepartment());
    if (typeof encrypted_key !== "string") {
      const { error } = encrypted_key;
      throw error instanceof HttpError ? error : new SafeToLogError("Encrypted key is not found");
    }
    return yield* refreshed(
      facade,
      api.createEnterpriseDepartment({ create_departments: [{ name, location, encrypted_key }] }),
    );
  });
  yield* serve(joinDepartment, function* ({ department }) {
    yield* refreshed(facade, api.joinEnterpriseDepartment(department));
  });
  yield* serve(getEnterpriseUsageStatistics, () => api.getEnterpriseUsageStatistics());
  yield* serve(sendEnterpriseUsageReport, async () => {
    await api.sendEnterpriseUsageReport();
  });

  yield* takeEvery(isOfEnterprise, followProfile);
  // Until the next start, or the next account.
  let isPutOff = false;
  yield* takeEvery(logout.success, () => {
    isPutOff = false;
  });
  yield* takeLeading(isOfEnterprise, function* (): Workflow {
    if (!isPutOff) isPutOff = yield* showEnterpriseOnboardingDialog();
  });
}

function* followProfile(): Workflow {
  const state: RootState = yield* select();
  // Without a team the flag stays: it is how a user learns that they were declined while they were away.
  if (isTeamSelector(state)) {
    const isWaiting = !isAccessGrantedToUserSelector(state);
    if (isWaiting !== isEnterpriseAccessPendingSelector(state)) yield* put(setPendingAccessFlag(isWaiting));
  }
  if (!enterpriseNameSelector(state)) yield* put(getEnterpriseInfo.request(""));
}

/** Returns whether the user has put it off. */
function* showEnterpriseOnboardingDialog(): Workflow<boolean> {
  const isDue = (state: RootState) =>
    isEnterprisePlanSelector(state) && !isAccessGrantedToUserSelector(state);
  let state: RootState = yield* select();
  while (isDue(state) && (!isAuthorizedSelector(state) || hasDialogOfNameSelector(state, signInDialogs))) {
    yield* take("*");
    state = yield* select();
  }
  if (!isDue(state) || hasDialogOfNameSelector(state, [ENTERPRISE_DIALOG])) return false;
  // What is stored from an earlier run may name departments that are gone.
  if (enterpriseNameSelector(state)) {
    yield* put(getEnterpriseInfo.request(enterpriseUserLocationSelector(state).country_code));
  }
  const outcome = yield* attemptRequest(showDialogImpl, {
    dialog: ENTERPRISE_DIALOG,
    target: "all-windows",
    props: { initialStep: enterpriseStepSelector(state) },
    options: { closeOnBackdropClick: false },
  });
  return outcome.ok && outcome.value === ENTERPRISE_PUT_OFF;
}
