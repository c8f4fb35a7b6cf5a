/*
 * Checks the order of two steps at the end of a terminal: its sessions finish writing, then the
 * log is uploaded. The test decides when the sessions are over through a promise, and request
 * handlers that it serves itself record the upload.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Action } from "#shared/actions/create-action.ts";
import { deactivateHistory, prepareSessionLogsUpload, pushHistory } from "#shared/actions/entities.ts";
import { dispatchRequest, serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { closeTerminal } from "#shared/actions/terminal.ts";
import { ACTION_CHANNEL } from "#shared/channels.ts";
import { Connection } from "#shared/connecting/connection.ts";
import { createSessionLogData } from "#shared/connecting/session-log-data.ts";
import { Host } from "#shared/records/host.ts";
import { createReplica } from "#shared/relay/create-replica.ts";
import { markLocal } from "#shared/relay/mark-local.ts";
import { setAuthorized } from "#shared/state/authorized.ts";
import { rootReducer } from "#shared/state/root-reducer.ts";
import { connectedLinks } from "#testing/connected-links.ts";
import { useTestEnvironment } from "#testing/environment.ts";

// A page's modules read their window's identity from its address.
Object.assign(globalThis, { location: new URL("http://localhost/?type=primary&id=3") });
/**
 * Static imports run before any other code of a module, so these two must be loaded dynamically to
 * find the address set above.
 */
const { watchHistories } = await import("./watch-histories.ts");
const { preCreateHistory } = await import("./connection-actions.ts");

test("the log of a closed terminal is uploaded only once its last bytes are on the disk", async (t) => {
  useTestEnvironment(t);
  const [near, far] = connectedLinks();
  // The far end plays the process that receives the page's actions and sends each one back, marked
  // as local.
  far.on<Action>(ACTION_CHANNEL, (action) => far.emit(ACTION_CHANNEL, markLocal(action)));
  const state = rootReducer(undefined, { type: "start" });
  const { store, runner, follow } = createReplica(near, { windowId: 3, state });
  follow();
  const steps: string[] = [];
  const sessionsOver = Promise.withResolvers<void>();
  const isUploaded = Promise.withResolvers<void>();
  runner.run(function* (): Workflow {
    yield* serveRequests(pushHistory, () => 1);
    yield* serveRequests(deactivateHistory, () => {});
    yield* serveRequests(prepareSessionLogsUpload, () => {
      steps.push("uploaded");
      isUploaded.resolve();
    });
  });
  // The log may count as written only when this promise resolves, which the test puts off until
  // the end.
  const mediator = { untilSessionsAreOver: () => sessionsOver.promise };
  runner.run(watchHistories, { mediatorPool: { find: () => mediator } } as never);

  const connection = new Connection({ protocol: "ssh", host: new Host({ address: "192.0.2.1" }) });
  connection.sessionLogData = createSessionLogData(connection);
  store.dispatch(setAuthorized(true));
  store.dispatch(preCreateHistory({ terminalId: "one", connection }));
  store.dispatch(closeTerminal("one"));
  // Longer than the entry needs for its end.
  for (let round = 0; round < 5; round++)
    await dispatchRequest(runner, deactivateHistory, { localIds: [], prepareLog: false });
  // Noted before the sessions are over. An upload that didn't wait for them would already stand in
  // the list, ahead of this entry.
  steps.push("written");
  sessionsOver.resolve();
  await isUploaded.promise;
  assert.deepEqual(steps, ["written", "uploaded"]);
});
