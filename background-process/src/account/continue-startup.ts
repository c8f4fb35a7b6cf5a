import { call, fork, put } from "typed-redux-saga";
import { analytics } from "#shared/actions/analytics.ts";
import { cleanupSepKeys } from "#shared/actions/entities.ts";
import { callRequest, type Workflow } from "#shared/actions/requests.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { wasWelcomeFlowSeen } from "#shared/device-settings/welcome-flow.ts";
import { failureOf } from "#shared/failure.ts";
import { logger } from "#shared/logger/logger.ts";
import { attemptAsync } from "#shared/result.ts";
import type { SepKeyService } from "#shared/secure-enclave/sep-key-service.ts";
import { showOnboarding } from "#shared/state/navigation.ts";
import { initSyncOptions } from "#shared/state/sync.ts";
import { maybeShowWhatsNew } from "../messages/whats-new.ts";
import type { ApiFacade } from "./api-facade.ts";
import { describeDevice } from "./device-info.ts";
import { signInGate } from "./sign-in-gate.ts";

interface StartUp {
  facade: ApiFacade;
  sepKeys: SepKeyService;
  askToSignIn: () => Promise<unknown>;
}

/** Runs once the records are open: restores the remembered user or asks who is using the program. */
export function* continueStartup({ facade, sepKeys, askToSignIn }: StartUp): Workflow {
  const { settings, store } = facade;
  const lastSync = settings.getDeprecatedLastSync();
  yield* put(
    initSyncOptions({
      lastSyncDate: lastSync === undefined ? null : new Date(lastSync),
      syncKeysAndIdentities: settings.isSyncingKeys(),
    }),
  );
  const hasSecureEnclave = yield* call(() => sepKeys.isAvailable("SHALLOW_CHECK"));
  if (hasSecureEnclave) yield* put(cleanupSepKeys());

  const isNewcomer =
    !wasWelcomeFlowSeen() && !settings.getDeprecatedUserStr() && !store.syncApiService.hasSyncableEntities();
  if (isNewcomer) {
    yield* showWelcomeScreen();
    return yield* signInGate(facade, true);
  }

  LocalStorage.setDeprecatedUserSentAcquisitionChannel();
  const userId = settings.getDeprecatedUserId() ?? undefined;
  const { isRestored, isFreeUser } = yield* call(() => facade.tryToRestoreUser(userId));
  if (isRestored) yield* signInGate(facade, true);
  else yield* call(askToSignIn);
  if (!isRestored || isFreeUser) return;
  yield* fork(maybeShowWhatsNew);
  yield* signInRememberedUser(facade);
}

/** The program is usable afterwards, however the welcome flow ends. */
function* showWelcomeScreen(): Workflow {
  logger.info("Show onboarding");
  try {
    if (!LocalStorage.isDeprecatedWelcomeScreenOpenedEventSend()) {
      yield* put(analytics("welcomeScreenOpened", {}));
      LocalStorage.setDeprecatedWelcomeScreenOpenedEventSend();
    }
    yield* callRequest(showOnboarding, "WelcomeScreen");
  } catch {
    logger.info("The onboarding was left");
  }
}

/** Failures here are left to the next sync; meanwhile the user works with the local data. */
function* signInRememberedUser(facade: ApiFacade): Workflow {
  const { auth, api } = facade;
  const profile = yield* call(() => attemptAsync(() => auth.updateUserProfile()));
  if (!profile.ok) {
    const { status } = failureOf(profile.error);
    if (status === 401) logger.info("Unauthorized user");
    else if (status === undefined) logger.exception("Failed to update user profile", profile.error);
    else logger.info(`Unable to update user profile: ${status}`);
    return;
  }
  logger.info("Updated user profile");
  facade.signedIn({ isRestored: true });
  logger.info("Signed in a remembered user");

  const update = yield* call(() => attemptAsync(() => api.updateDevice(describeDevice())));
  if (update.ok) return;
  const { status } = failureOf(update.error);
  if (status === undefined) logger.exception("Failed to update user device", update.error);
  else logger.info(`Unable to update user device: ${status}`);
}
