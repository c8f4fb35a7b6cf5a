import { FINISH_CHANNEL } from "#shared/channels.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { Link } from "#shared/link/link.ts";
import { processChannel } from "#shared/link/process-channel.ts";
import { logger } from "#shared/logger/logger.ts";
import { startCrashReporting } from "#shared/logger/start-crash-reporting.ts";
import { receiveBootData } from "#shared/receive-boot-data.ts";
import { createReplica } from "#shared/relay/create-replica.ts";
import { setAuthorized } from "#shared/state/authorized.ts";
import { keepRunning, watchCrashReportUser } from "#shared/workflow-errors.ts";
import { persistState } from "./persisted-state/persist-state.ts";
import { publishShortcuts } from "./shortcuts/publish-shortcuts.ts";

startCrashReporting("background", getEnvironment().userDataPath);
const mainLink = new Link(processChannel(process));
const bootData = await receiveBootData(mainLink);
const { store, runner, follow } = createReplica(mainLink, bootData);
runner.run(keepRunning(watchCrashReportUser));
follow();
const stopPersisting = persistState(store, bootData.state.app.userDataPath);
store.dispatch(setAuthorized(true));
publishShortcuts(store.dispatch);

const finished = new Promise<void>((resolve) => {
  mainLink.on(FINISH_CHANNEL, () => resolve());
});
await Promise.race([finished, mainLink.closed]);
stopPersisting();
await logger.flush(2000);
process.exit(0);
