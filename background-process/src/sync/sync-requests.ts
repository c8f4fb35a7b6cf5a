import { call, fork, put, select, take } from "typed-redux-saga";
import { refreshUserProfile } from "#shared/actions/account.ts";
import { analytics } from "#shared/actions/analytics.ts";
import type { Action } from "#shared/actions/create-action.ts";
import { updateHistoryEntities } from "#shared/actions/entities.ts";
import { callRequest, handleRequest, serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { FailedToFetchUser, HttpError } from "#shared/errors.ts";
import { failureOf, RequestError } from "#shared/failure.ts";
import { logger } from "#shared/logger/logger.ts";
import { attemptAsync } from "#shared/result.ts";
import { syncHistory } from "#shared/state/history.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import {
  type SyncFailure,
  type SyncKind,
  sequentialSync,
  sync,
  syncOnPushNotification,
  toggleSyncKeysAndIdentities,
} from "#shared/state/sync.ts";
import { isTeamSelector, userSelector } from "#shared/state/user.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import { LoggedOutError } from "../api/logged-out-error.ts";

import { syncErrorReportContext } from "../api/sync-object-error.ts";
import { publishHistory } from "../history/publish-history.ts";
import { publishRecords } from "../records/serve-record-requests.ts";
import type { Store } from "../storage/store.ts";
import { applySettings, pendingSettings } from "./settings-changes.ts";
import { CancelledSyncError } from "./sync-service.ts";
import { SyncTurns } from "./sync-turns.ts";

type SyncAnswer = { lastSyncDate: Date | null };

/** Serves the requests to sync the user's data with the cloud service. */
export function* serveSyncRequests(facade: ApiFacade): Workflow {
  const turns = new SyncTurns();
  yield* fork(serveSync, facade, turns);
  yield* serveRequests(syncHistory, () => exchangeHistory(facade));

  yield* serveRequests(sequentialSync, (kind) => syncToTheEnd(facade, kind));
  yield* serveRequests(syncOnPushNotification, function* (): Workflow<unknown> {
    const wasInTeam = yield* select(isTeamSelector);
    if (!wasInTeam && !turns.hasWaiting) yield* callRequest(refreshUserProfile, undefined);
    return yield* turns.syncAfterRunning();
  });
  yield* serveRequests(toggleSyncKeysAndIdentities, (isOn) => toggleKeySync(facade, isOn));

  yield* serveRequests(updateHistoryEntities, (what) => publishHistory(facade.store, what));
}

function* serveSync(facade: ApiFacade, turns: SyncTurns): Workflow {
  while (true) {
    const request: Action<SyncKind> = yield* take(sync.request.type);
    yield* fork(function* (): Workflow {
      const work = (kind: SyncKind) =>
        turns.take(request.meta?.requestId, () => handleSyncRequest(facade, kind));
      yield* handleRequest<SyncKind, SyncAnswer>(sync, work, request);
      // Published after the answer, because long lists take a moment to read.
      yield* publishRecords(facade.store as Store);
    });
  }
}

/** Only a sync that starts after the request, and that no newer one replaces, has surely sent the current data. */
function* syncToTheEnd(facade: ApiFacade, kind: SyncKind): Workflow<unknown> {
  while (true) {
    yield* call(() => facade.synchronization.settled());
    try {
      return yield* callRequest(sync, kind);
    } catch (failure) {
      if (!failureOf<SyncFailure>(failure).wasCancelled || facade.isLoggedOut()) throw failure;
    }
  }
}

function* handleSyncRequest(facade: ApiFacade, kind: SyncKind): Workflow<SyncAnswer> {
  const { settings } = facade;
  const startedAt = Date.now();
  if (facade.isLoggedOut()) throw toFailure(new LoggedOutError(), LoggedOutError.name);
  const profile = yield* call(() => attemptAsync(() => facade.auth.updateUserProfile()));
  if (!profile.ok) throw toFailure(profile.error, new FailedToFetchUser().name);

  const state: RootState = yield* select();
  const changes = pendingSettings(state);
  const isFull = kind === "sync-all-data";
  const result = yield* call(() =>
    attemptAsync(() =>
      isFull
        ? facade.syncAllData(profile.value, changes, startedAt)
        : facade.sync(profile.value, changes, startedAt),
    ),
  );
  if (!result.ok) {
    report(result.error, isFull);
    throw toFailure(result.error, HttpError.networkError(result.error) ? "NetworkError" : null);
  }
  const { settingsChanges } = result.value ?? {};
  // The user may have changed a setting since the sync fetched them.
  if (settingsChanges) yield* applySettings(settings.getSettings() ?? settingsChanges, changes);
  yield* put(syncHistory.request());
  const date = settings.getDeprecatedLastSync();
  return { lastSyncDate: date === undefined ? null : new Date(date) };
}

function toFailure(error: unknown, reason: string | null): RequestError {
  const { status = null } = failureOf(error);
  const failure = {
    status,
    reason,
    ...(error instanceof CancelledSyncError && { wasCancelled: true as const }),
  };
  return new RequestError<SyncFailure>(failure, sync.failure.type);
}

/** The caller of a full upload must learn of a failure; an ordinary sync is simply retried later. */
function report(error: unknown, isFull: boolean): void {
  if (error instanceof CancelledSyncError) return;
  const context = syncErrorReportContext(error);
  if (isFull) logger.exception("Sync all data failed", error, context);
  else if (!HttpError.ignorableAPIError(error)) logger.exception("Sync failed", error, context);
}

function* exchangeHistory(facade: ApiFacade): Workflow {
  if (facade.isLoggedOut()) throw toFailure(new LoggedOutError(), LoggedOutError.name);
  const profile = yield* select(userSelector);
  yield* call(() => facade.syncHistory(profile));
  yield* publishHistory(facade.store, "changes");
}

function* toggleKeySync(facade: ApiFacade, isOn: boolean): Workflow {
  const { synchronization } = facade;
  // Update the service first, so that the device and the screen match it even after a failure.
  const settings = yield* call(() => synchronization.userSettings.push({ synchronize_key: isOn }));
  yield* applySettings(settings);
  const option = isOn ? "Enabled" : "Disabled";
  const properties = { syncKeysAndPasswordsOption: option, syncKeyPasswords: isOn ? "Yes" : "No" };
  yield* put(analytics("backUpYourDataButtonPressed", properties));
}
