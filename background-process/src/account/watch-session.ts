import type { Task } from "redux-saga";
import { call, put, select, take, takeEvery } from "typed-redux-saga";
import { logout, refreshUserProfile, setUserProfile, signedIn } from "#shared/actions/account.ts";
import type { Action } from "#shared/actions/create-action.ts";
import { callShowDialog, closeAllDialogsByName } from "#shared/actions/dialogs.ts";
import { reLogin } from "#shared/actions/keys.ts";
import type { Workflow, WorkflowRunner } from "#shared/actions/requests.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { logger } from "#shared/logger/logger.ts";
import { isAuthorizedSelector } from "#shared/state/authorized.ts";
import { isUserAuthorizedSelector } from "#shared/state/user.ts";
import type { ApiFacade } from "./api-facade.ts";
import { refreshStoreFromDatabase, signInGate } from "./sign-in-gate.ts";
import { userProfileFromSettings } from "./user-profile.ts";

/** Starts a workflow unless it is already running; later callers wait for the same run. */
function oneAtATime(runner: WorkflowRunner, workflow: () => Workflow): () => Promise<unknown> {
  let running: Task | undefined;
  return () => {
    running = running?.isRunning() ? running : runner.run(workflow);
    return running.toPromise();
  };
}

/**
 * Reacts to what the service reports about the session, and keeps the windows up to date. Returns the function that
 * asks the user to sign in: however many requests find the session expired, the user is asked only once.
 */
export function watchSession(runner: WorkflowRunner, facade: ApiFacade): () => Promise<unknown> {
  const askToSignIn = oneAtATime(runner, () => signInGate(facade, false));
  const blockAccess = oneAtATime(runner, () => showBlockedAccess(facade));
  const refreshProfile = oneAtATime(runner, refreshProfileOfUser);
  // Each workflow reports its own failure.
  const inBackground = (start: () => Promise<unknown>) => () => void start().catch(() => {});
  facade.on("UNAUTHORIZED_401", inBackground(askToSignIn));
  facade.on("BLOCK_ACCESS", inBackground(blockAccess));
  facade.on("FORBIDDEN_403", inBackground(refreshProfile));

  runner.run(function* watchSignInState(): Workflow {
    yield* takeEvery(reLogin, inBackground(askToSignIn));
    yield* takeEvery(signedIn, handleSignedIn, facade);
    yield* takeEvery(logout.success, handleLoggedOut, facade);
  });
  return askToSignIn;
}

function* refreshProfileOfUser(): Workflow {
  const isSignedIn = yield* select(isUserAuthorizedSelector);
  if (isSignedIn) yield* put(refreshUserProfile.request());
}

function* showBlockedAccess({ store }: ApiFacade): Workflow {
  const hasUnsyncedEntities = store.syncApiService.hasUnsyncedEntities();
  const props = { logout: true, hasUnsyncedEntities };
  try {
    yield* callShowDialog({ dialog: "BlockAccess", target: "all-windows", props });
  } catch {
    // If the user closes the dialog, the next request shows it again.
  }
}

function* handleSignedIn(facade: ApiFacade): Workflow {
  yield* put(closeAllDialogsByName("SignInScreen"));
  // The sign-in gate that asked for this sign-in publishes the data itself.
  const isOpen = yield* select(isAuthorizedSelector);
  if (!isOpen) return;
  yield* reported(function* (): Workflow {
    yield* put(userProfileFromSettings(facade.settings));
    yield* refreshStoreFromDatabase(facade);
  });
}

/** The program goes on without an account. */
function* handleLoggedOut(facade: ApiFacade): Workflow {
  for (const name of ["SignInScreen", "OTPFlowDialog", "LogOut"] as const)
    yield* put(closeAllDialogsByName(name));
  yield* reported(function* (): Workflow {
    LocalStorage.clearKnownHosts();
    yield* signInGate(facade, true);
    yield* call(() => facade.store.historyService.cleanUpSessionLogsDirectory());
  });
}

/** Logs a failure instead of throwing it, so that the next sign-in or logout is still handled. */
function* reported(work: () => Workflow): Workflow {
  try {
    yield* work();
  } catch (error) {
    logger.exception("The windows could not follow the session", error);
  }
}

/** An older version stored only the user's name; the id is taken from the next profile. */
export function* backfillDeprecatedUserId({ settings }: ApiFacade): Workflow {
  if (!settings.getDeprecatedUserStr() || settings.getDeprecatedUserId()) return;
  const action: Action = yield* take(
    (each: Action) =>
      logout.success.match(each) || (setUserProfile.match(each) && Boolean(each.payload.account.user_id)),
  );
  if (setUserProfile.match(action))
    yield* call(() => settings.setDeprecatedUserId(action.payload.account.user_id!));
}
