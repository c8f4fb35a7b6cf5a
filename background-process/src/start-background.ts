import type { Saga } from "redux-saga";
import { takeEvery } from "redux-saga/effects";
import { analytics } from "#shared/actions/analytics.ts";
import type { Action } from "#shared/actions/create-action.ts";
import { readFamilyMember } from "#shared/actions/create-request.ts";
import { showDialog } from "#shared/actions/dialogs.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { FINISH_CHANNEL, SECURE_ENCLAVE_MODULE } from "#shared/channels.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { allowAllToggles } from "#shared/feature-toggles.ts";
import { Link } from "#shared/link/link.ts";
import { processChannel } from "#shared/link/process-channel.ts";
import { logger } from "#shared/logger/logger.ts";
import { startCrashReporting } from "#shared/logger/start-crash-reporting.ts";
import { receiveBootData } from "#shared/receive-boot-data.ts";
import { createReplica } from "#shared/relay/create-replica.ts";
import type { SecureEnclaveModule } from "#shared/secure-enclave/secure-enclave-operations.ts";
import { SepKeyService } from "#shared/secure-enclave/sep-key-service.ts";
import { keepRunning, watchCrashReportUser } from "#shared/workflow-errors.ts";
import { serveAccountRequests } from "./account/account-requests.ts";
import type { ApiFacade } from "./account/api-facade.ts";
import { continueStartup } from "./account/continue-startup.ts";
import { makeFacade } from "./account/make-facade.ts";
import { userProfileFromSettings } from "./account/user-profile.ts";
import { backfillDeprecatedUserId, watchSession } from "./account/watch-session.ts";
import { serveHistoryRequests } from "./history/history-requests.ts";
import { serveHostRequests } from "./hosts/host-requests.ts";
import { serveKeychainRequests } from "./keychain/keychain-requests.ts";
import { serveKnownHostRequests } from "./known-hosts/known-host-requests.ts";
import { persistState } from "./persisted-state/persist-state.ts";
import { publishShortcuts } from "./shortcuts/publish-shortcuts.ts";
import { StorageIntegrityDetector } from "./storage/storage-integrity-detector.ts";
import type { Store } from "./storage/store.ts";
import { monitorStorage } from "./sync/storage-monitor.ts";
import { serveSyncRequests } from "./sync/sync-requests.ts";
import { serveTemplateRequests } from "./workspaces/template-requests.ts";

startCrashReporting("background", getEnvironment().userDataPath);
// The service's certificate is checked here: a developer must be able to do without.
if (process.env.VELLMAR_DEVELOPER_TOOLS) allowAllToggles();
logger.info("main has started");
const mainLink = new Link(processChannel(process));
const finished = new Promise<void>((resolve) => {
  mainLink.on(FINISH_CHANNEL, () => resolve());
});
const bootData = await receiveBootData(mainLink);
const { store, runner, follow } = createReplica(mainLink, bootData);
runner.run(keepRunning(watchCrashReportUser));
runner.run(keepRunning(logEveryAction));
/** What windows ask for before the records are open; it is answered then. */
const early: Action[] = [];
const holding = runner.run(function* holdRequests(): Workflow {
  yield takeEvery(
    (action: Action) => readFamilyMember(action)?.member === "request",
    (request: Action) => void early.push(request),
  );
});
follow();
// A process that takes the place of a dead one finds the state of the others, and their sessions go on.
const isProgramStart = !store.getState().lifecycle.hydrated;
const stopPersisting = persistState(store, bootData.state.app.userDataPath);
publishShortcuts(store.dispatch);

startBackground().then(
  () => logger.info("main has finished"),
  (error) => logger.exception("Cannot start the application", error),
);
await Promise.race([finished, mainLink.closed]);
stopPersisting();
await logger.flush(2000);
process.exit(0);

async function startBackground(): Promise<void> {
  const sepKeys = new SepKeyService(mainLink.use<SecureEnclaveModule>(SECURE_ENCLAVE_MODULE));
  const facade = makeFacade({ mainLink, store, runner, sepKeys });
  await facade.localData.tryToMigrateSnapLocalKey();
  await openRecords(facade);
  runner.run(backfillDeprecatedUserId, facade);

  const askToSignIn = watchSession(runner, facade);
  const records = facade.store as Store;
  for (const serve of [
    serveHistoryRequests,
    serveHostRequests,
    serveKeychainRequests,
    serveKnownHostRequests,
    serveTemplateRequests,
  ]) {
    runner.run(keepRunning(serve) as Saga, records);
  }
  for (const serve of [serveAccountRequests, serveSyncRequests]) runner.run(keepRunning(serve), facade);
  holding.cancel();
  for (const request of early) store.dispatch(request);

  void monitorStorage(getEnvironment().userDataPath, store.dispatch);
  logger.info("Application started");
  runner.run(continueStartup, { facade, sepKeys, askToSignIn });
}

/** While the key of this device cannot be had, nothing is opened, made or deleted. */
async function openRecords(facade: ApiFacade): Promise<void> {
  for (;;) {
    try {
      await facade.settings.initializeStorage();
      store.dispatch(userProfileFromSettings(facade.settings));
      const issue = await new StorageIntegrityDetector(facade.store.databaseMetadataRepository).detect();
      await facade.init({ isProgramStart });
      if (issue) {
        store.dispatch(analytics("storageIntegrityIssueDetected", { storageIntegrityIssueType: issue.kind }));
      }
      return;
    } catch (error) {
      logger.exception("The user's records cannot be opened", error);
      facade.store.database.close();
      const request = { dialog: "RecordsUnreachable", target: "all-windows" } as const;
      await showDialog(runner, request).catch(UserCancelDialogueError.swallow);
    }
  }
}

function* logEveryAction(): Workflow {
  yield takeEvery("*", ({ type }: Action) => logger.info(type));
}
