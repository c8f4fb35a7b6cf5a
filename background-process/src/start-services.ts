import type { Saga } from "redux-saga";
import { analytics } from "#shared/actions/analytics.ts";
import { showDialog } from "#shared/actions/dialogs.ts";
import { SECURE_ENCLAVE_MODULE } from "#shared/channels.ts";
import { getStoredExperiments, setStoredExperiments } from "#shared/device-settings/local-storage.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import type { Link } from "#shared/link/link.ts";
import { logger } from "#shared/logger/logger.ts";
import type { Replica } from "#shared/relay/create-replica.ts";
import type { SecureEnclaveModule } from "#shared/secure-enclave/secure-enclave-operations.ts";
import { SepKeyService } from "#shared/secure-enclave/sep-key-service.ts";
import { keepRunning } from "#shared/workflow-errors.ts";
import { serveAccountRequests } from "./account/account-requests.ts";
import type { ApiFacade } from "./account/api-facade.ts";
import { continueStartup } from "./account/continue-startup.ts";
import { getDeviceToken } from "./account/device-info.ts";
import { watchForcedTwoFactor } from "./account/forced-two-factor.ts";
import { DecryptionKeyNotFoundError } from "./account/local-data.ts";
import { recoverFromLostKey } from "./account/lost-key-recovery.ts";
import { makeFacade } from "./account/make-facade.ts";
import { userProfileFromSettings } from "./account/user-profile.ts";
import { backfillDeprecatedUserId, watchSession } from "./account/watch-session.ts";
import { countUsage } from "./analytics/count-usage.ts";
import { readSystemFacts } from "./analytics/read-system-facts.ts";
import { watchAnalytics } from "./analytics/watch-analytics.ts";
import { serveCloudRequests } from "./clouds/cloud-requests.ts";
import { serveHistoryCommandRequests } from "./command-history/history-command-requests.ts";
import { ExperimentsManager } from "./experiments/experiments-manager.ts";
import { watchExperiments } from "./experiments/watch-experiments.ts";
import { serveHistoryRequests } from "./history/history-requests.ts";
import { serveHostRequests } from "./hosts/host-requests.ts";
import { serveImportRequests } from "./import/import-requests.ts";
import { serveBiometricKeys } from "./keychain/biometric-keys.ts";
import { serveKeychainRemoval } from "./keychain/keychain-removal.ts";
import { serveKeychainRequests } from "./keychain/keychain-requests.ts";
import { watchKeyloom } from "./keyloom/watch-keyloom.ts";
import { serveKnownHostRequests } from "./known-hosts/known-host-requests.ts";
import { serveLocalTerminalRequests } from "./local-terminal/local-terminal-requests.ts";
import { watchFullScreenMessages } from "./messages/full-screen-messages.ts";
import { serveMessageRequests } from "./messages/message-requests.ts";
import { watchSurvey } from "./messages/watch-survey.ts";
import { serveRuleRequests } from "./port-forwarding/rule-requests.ts";
import { watchRealtime } from "./realtime/watch-realtime.ts";
import { watchSessionLogs } from "./session-logs/watch-session-logs.ts";
import { shareWithTeam, watchSharing } from "./sharing/watch-sharing.ts";
import { serveShellAssistRequests } from "./shell-assist/shell-assist-requests.ts";
import { serveSnippetRequests } from "./snippets/snippet-requests.ts";
import { DatabaseError } from "./storage/database/database-error.ts";
import { StorageIntegrityDetector } from "./storage/local-tables/storage-integrity-detector.ts";
import type { Store } from "./storage/store.ts";
import { retryFailedSyncs } from "./sync/retry-failed-syncs.ts";
import { monitorStorage } from "./sync/storage-monitor.ts";
import { serveSyncRequests } from "./sync/sync-requests.ts";
import { serveTagRequests } from "./tags/tag-requests.ts";
import { watchTags } from "./tags/watch-tags.ts";
import { watchTeam } from "./team/watch-team.ts";
import { serveVaultChanges } from "./vaults/vault-change-requests.ts";
import { serveTemplateRequests } from "./workspaces/template-requests.ts";

interface StartFacts extends Pick<Replica, "store" | "runner"> {
  mainLink: Link;
  /** False in a restarted background process, where the windows' sessions are still running. */
  isProgramStart: boolean;
  /** Releases the requests that windows have sent in the meantime. */
  releaseRequests: () => void;
}

/** Opens the user's records and account, then starts serving the windows' requests. */
export async function startServices(facts: StartFacts): Promise<void> {
  const { mainLink, store, runner, isProgramStart, releaseRequests } = facts;
  const sepKeys = new SepKeyService(mainLink.use<SecureEnclaveModule>(SECURE_ENCLAVE_MODULE));
  const facade = makeFacade({ mainLink, store, runner, sepKeys });
  // Closing moves the latest writes out of the log file, where damage would drop them without a word.
  process.once("exit", () => facade.store.database.close());
  await facade.localData.tryToMigrateSnapLocalKey();
  await openRecords(facade, facts);
  runner.run(backfillDeprecatedUserId, facade);

  const askToSignIn = watchSession(runner, facade);
  const records = facade.store as Store;
  for (const serve of [
    serveHistoryCommandRequests,
    serveHistoryRequests,
    serveHostRequests,
    serveImportRequests,
    serveKeychainRequests,
    serveKnownHostRequests,
    serveRuleRequests,
    serveSnippetRequests,
    serveTagRequests,
    serveTemplateRequests,
    watchTags,
  ]) {
    runner.run(keepRunning(serve) as Saga, records);
  }
  for (const serve of [serveBiometricKeys, serveKeychainRemoval])
    runner.run(keepRunning(serve), records, sepKeys);
  for (const serve of [
    serveAccountRequests,
    serveCloudRequests,
    serveLocalTerminalRequests,
    serveMessageRequests,
    serveShellAssistRequests,
    watchForcedTwoFactor,
    watchFullScreenMessages,
    watchSurvey,
    serveSyncRequests,
    retryFailedSyncs,
    watchSessionLogs,
    watchTeam,
    watchSharing,
    serveVaultChanges,
  ])
    runner.run(keepRunning(serve), facade);
  runner.run(keepRunning(watchKeyloom), facade, sepKeys);
  runner.run(keepRunning(watchRealtime), facade, [shareWithTeam]);
  // Neither analytics nor experiments have a service: events are discarded, and the user is in no experiment.
  const { dispatch } = store;
  const experiments = { dispatch, getDeviceToken, getStoredExperiments, setStoredExperiments };
  runner.run(keepRunning(watchExperiments), new ExperimentsManager(experiments));
  runner.run(keepRunning(watchAnalytics), undefined, async () => readSystemFacts(records, store.getState()));
  runner.run(countUsage, isProgramStart);
  releaseRequests();

  void monitorStorage(getEnvironment().userDataPath, store.dispatch);
  logger.info("Application started");
  runner.run(continueStartup, { facade, sepKeys, askToSignIn });
}

/** While this device's key is unavailable, nothing is opened, created or deleted unless the user asks for it. */
async function openRecords(
  facade: ApiFacade,
  { store, runner, isProgramStart }: Omit<StartFacts, "mainLink" | "releaseRequests">,
): Promise<void> {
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
      if (error instanceof DecryptionKeyNotFoundError) {
        if (await runner.run(recoverFromLostKey, facade, error.problem).toPromise()) return;
        continue;
      }
      logger.exception("The user's records cannot be opened", error);
      facade.store.database.close();
      const props = error instanceof DatabaseError ? { databaseProblem: error.message } : {};
      const request = { dialog: "RecordsUnreachable", target: "all-windows", props } as const;
      await showDialog(runner, request).catch(UserCancelDialogueError.swallow);
    }
  }
}
