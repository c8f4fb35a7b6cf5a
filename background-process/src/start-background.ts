import { takeEvery } from "typed-redux-saga";
import type { Action } from "#shared/actions/create-action.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { FINISH_CHANNEL } from "#shared/channels.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { allowAllToggles } from "#shared/feature-toggles.ts";
import { Link } from "#shared/link/link.ts";
import { processChannel } from "#shared/link/process-channel.ts";
import { logger } from "#shared/logger/logger.ts";
import { reachDistantHosts } from "#shared/node/reach-distant-hosts.ts";
import { startCrashReporting } from "#shared/node/start-crash-reporting.ts";
import { receiveBootData } from "#shared/receive-boot-data.ts";
import { createReplica } from "#shared/relay/create-replica.ts";
import { doWaitingWork } from "#shared/undo.ts";
import { keepRunning, watchCrashReportUser } from "#shared/workflow-errors.ts";
import { holdRequests } from "./hold-requests.ts";
import { persistState } from "./persisted-state/persist-state.ts";
import { publishShortcuts } from "./shortcuts/publish-shortcuts.ts";

startCrashReporting("background", getEnvironment().userDataPath);
reachDistantHosts();
// This process checks the service's certificate, and a developer must be able to turn that off.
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
const releaseRequests = holdRequests({ store, runner });
follow();
const isProgramStart = !store.getState().lifecycle.hydrated;
const stopPersisting = persistState(store, bootData.state.app.userDataPath);
publishShortcuts(store.dispatch);

// The first window waits for the settings above, so all the other code loads only now.
import("./start-services.ts")
  .then(({ startServices }) => startServices({ mainLink, store, runner, isProgramStart, releaseRequests }))
  .then(
    () => logger.info("main has finished"),
    (error) => logger.exception("Cannot start the application", error),
  );
await Promise.race([finished, mainLink.closed]);
// All of it is on disk when this returns, since records are written synchronously.
store.dispatch(doWaitingWork());
stopPersisting();
await logger.flush(2000);
process.exit(0);

function* logEveryAction(): Workflow {
  yield* takeEvery("*", ({ type }: Action) => logger.info(type));
}
