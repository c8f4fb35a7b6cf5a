import type { Saga } from "redux-saga";
import { showDialog } from "#shared/actions/dialogs.ts";
import { FINISH_CHANNEL } from "#shared/channels.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { Link } from "#shared/link/link.ts";
import { processChannel } from "#shared/link/process-channel.ts";
import { logger } from "#shared/logger/logger.ts";
import { startCrashReporting } from "#shared/logger/start-crash-reporting.ts";
import { receiveBootData } from "#shared/receive-boot-data.ts";
import { createReplica } from "#shared/relay/create-replica.ts";
import { setAuthorized } from "#shared/state/authorized.ts";
import { updateEntities } from "#shared/state/entities.ts";
import { keepRunning, watchCrashReportUser } from "#shared/workflow-errors.ts";
import { serveHistoryRequests } from "./history/history-requests.ts";
import { serveHostRequests } from "./hosts/host-requests.ts";
import { serveKeychainRequests } from "./keychain/keychain-requests.ts";
import { serveKnownHostRequests } from "./known-hosts/known-host-requests.ts";
import { openRecordStore } from "./open-record-store.ts";
import { persistState } from "./persisted-state/persist-state.ts";
import { readRecordLists } from "./records/record-lists.ts";
import { publishShortcuts } from "./shortcuts/publish-shortcuts.ts";
import { serveSyncRequests } from "./sync/sync-requests.ts";
import { serveTemplateRequests } from "./workspaces/template-requests.ts";

startCrashReporting("background", getEnvironment().userDataPath);
const mainLink = new Link(processChannel(process));
const finished = new Promise<void>((resolve) => {
  mainLink.on(FINISH_CHANNEL, () => resolve());
});
const bootData = await receiveBootData(mainLink);
const { store, runner, follow } = createReplica(mainLink, bootData);
runner.run(keepRunning(watchCrashReportUser));
follow();
// A process that takes the place of a dead one finds the state of the others, and their sessions go on.
const isFirstOfRun = !store.getState().lifecycle.hydrated;
const stopPersisting = persistState(store, bootData.state.app.userDataPath);
publishShortcuts(store.dispatch);

void openRecords().catch((error) => logger.exception("The background process has failed to start", error));
await Promise.race([finished, mainLink.closed]);
stopPersisting();
await logger.flush(2000);
process.exit(0);

async function openRecords(): Promise<void> {
  const records = await openRecordStore(askToTryAgain);
  if (isFirstOfRun) await records.historyRepository.deactivateAllHistoryElements();
  const servers = [
    serveHistoryRequests,
    serveHostRequests,
    serveKeychainRequests,
    serveKnownHostRequests,
    serveSyncRequests,
    serveTemplateRequests,
  ];
  for (const serve of servers) runner.run(keepRunning(serve) as Saga, records);
  const histories = await records.historyService.getHistoryEntities();
  store.dispatch(updateEntities({ ...readRecordLists(records), histories }));
  store.dispatch(setAuthorized(true));
}

async function askToTryAgain(): Promise<void> {
  const request = { dialog: "RecordsUnreachable", target: "all-windows" } as const;
  await showDialog(runner, request).catch(UserCancelDialogueError.swallow);
}
