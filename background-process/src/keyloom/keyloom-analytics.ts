import { put, select, takeEvery } from "typed-redux-saga";
import { analytics } from "#shared/actions/analytics.ts";
import type { Action } from "#shared/actions/create-action.ts";
import * as requests from "#shared/actions/keyloom.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import type { Failure } from "#shared/failure.ts";
import { sendKeyloomDetailsScreenOpened, sendSetupKeyloomWizardPresented } from "#shared/state/keyloom.ts";
import { keyloomAnalyticsDataSelector } from "#shared/state/keyloom-devices.ts";

const setupSteps = {
  SendingKeyloomCreateRequest: requests.setupKeyloom,
  GeneratingCA: requests.generateKeyloomCAKey,
  EncryptingCA: requests.encryptKeyloomCAKey,
  GeneratingPasskeys: requests.generateKeyloomPasskeys,
  UploadingPasskeys: requests.uploadKeyloomPasskeys,
  SavingPasskeys: requests.storeKeyloomPasskeysLocally,
  CompletingKeyloomSetup: requests.markKeyloomSetupAsCompleted,
};

/** Reports the failed steps of a set-up, and the opening of Keyloom's screens. */
export function* watchKeyloomSetupFailures(): Workflow {
  for (const [KeyloomSetUpStep, { failure }] of Object.entries(setupSteps)) {
    yield* takeEvery(failure.type, function* ({ payload }: Action<Failure>): Workflow {
      const { wizardID: WizardID } = yield* select(keyloomAnalyticsDataSelector);
      yield* put(
        analytics("Keyloom Setup Failed", {
          WizardID,
          KeyloomSetUpStep,
          KeyloomSetupError: payload?.message,
        }),
      );
    });
  }
  yield* takeEvery(sendKeyloomDetailsScreenOpened, function* (): Workflow {
    yield* put(analytics("keyloomDetailsScreenOpened"));
  });
  yield* takeEvery(sendSetupKeyloomWizardPresented, function* ({ payload }): Workflow {
    yield* put(analytics("setupKeyloomWizardPresented", payload));
  });
}
