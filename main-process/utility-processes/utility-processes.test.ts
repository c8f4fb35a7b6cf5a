/*
 * Tests the orchestrator with real child processes and sockets. Each test has its own data folder,
 * where a reachable process shows as a file named `app.` and its IPC id; `ipcIds` counts these
 * files to learn when processes have started or ended. The spare service process counts too, so
 * one client makes two files. Most tests run the small scripts in `test-processes`, and the last
 * one runs the program's own.
 */
import assert from "node:assert/strict";
import { execFileSync, fork } from "node:child_process";
import { once } from "node:events";
import { chmodSync, readdirSync, statSync, watch, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { configureStore, Tuple } from "@reduxjs/toolkit";
import createSagaMiddleware from "redux-saga";
import { logout } from "#shared/actions/account.ts";
import type { Action } from "#shared/actions/create-action.ts";
import type { UtilityProcesses } from "#shared/bridge-modules.ts";
import { UTILITY_PROCESSES_MODULE } from "#shared/channels.ts";
import { DeviceSettings } from "#shared/device-settings/device-settings.ts";
import { environmentArgument } from "#shared/environment/environment.ts";
import { socketPathOf } from "#shared/ipc-socket/socket-path.ts";
import { crashReporting } from "#shared/logger/logger.ts";
import { connectIpcSocket } from "#shared/node/ipc-socket.ts";
import { SettingsFile } from "#shared/node/settings-file.ts";
import { OutOfProcessServiceClient } from "#shared/service-protocol/service-client.ts";
import { openServedPage } from "#testing/browser-page.ts";
import { connectedLinks } from "#testing/connected-links.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { testConnection } from "#testing/ssh-connection.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { NodeProcessOrchestrator } from "./node-process-orchestrator.ts";
import type {} from "./test-processes/flood.page.ts";

const testProcesses = join(import.meta.dirname, "test-processes");

/**
 * Sets up an orchestrator with a store that records its actions. Without a `scriptFolder` the
 * program's own scripts run.
 */
function startOrchestrator(test: TestContext, scriptFolder: string | undefined) {
  const { userDataPath } = useTestEnvironment(test);
  // Wider than wanted, so that the first test can show that the folder ends up as 0o700.
  chmodSync(userDataPath, 0o755);
  // A stale socket, as left by a program that was killed with all its processes.
  writeFileSync(join(userDataPath, "app.000000000000"), "");
  const actions: Action[] = [];
  const runner = createSagaMiddleware();
  const store = configureStore({
    // Pushes into the one `actions` array, so tests can read it directly. It also holds the
    // store's own first action, hence the filtering by type.
    reducer: (taken: Action[] = actions, action: Action) => {
      taken.push(action);
      return taken;
    },
    // Replaces the default middleware, which includes a check against changed state, and this
    // reducer changes its state.
    middleware: () => new Tuple(runner),
  });
  const orchestrator = new NodeProcessOrchestrator({
    runner,
    dispatch: store.dispatch,
    settingsFile: new SettingsFile(userDataPath, new DeviceSettings()),
    scriptFolder,
  });
  // Must follow the creation of the store: the saga middleware can run nothing before it is
  // mounted. This call also removes the stale socket, which would otherwise spoil every count.
  orchestrator.watchProcesses();
  // Ends the spare process too, which no client would ever close.
  test.after(() => orchestrator.closeAllProcesses());

  /** A page's or a process's link to the main process. */
  const openWindow = () => {
    const [near, far] = connectedLinks();
    // Not awaited, since it lasts as long as the link.
    orchestrator.serve(far);
    return near.use<UtilityProcesses>(UTILITY_PROCESSES_MODULE);
  };
  return { orchestrator, store, actions, openWindow, userDataPath };
}

/** Waits until this many processes are reachable, and returns their IPC ids. */
async function ipcIds({ userDataPath }: { userDataPath: string }, count: number): Promise<string[]> {
  // Has no time limit of its own: if the count is never reached, the promise stays pending.
  const { promise, resolve } = Promise.withResolvers<string[]>();
  const look = () => {
    const names = readdirSync(userDataPath).filter((name) => name.startsWith("app."));
    if (names.length === count) resolve(names.map((name) => name.slice("app.".length)));
  };
  // Watches before the first look, so that no change between the two is missed. Further calls of
  // `resolve` have no effect.
  const watcher = watch(userDataPath, look);
  look();
  return promise.finally(() => watcher.close());
}

test("each client gets its own service process, a spare one waits, and a logout ends them all", async (t) => {
  const main = startOrchestrator(t, testProcesses);
  const [one, other] = [main.openWindow(), main.openWindow()];
  const ids = await Promise.all([one.requestServiceProcess(), other.requestServiceProcess()]);
  // Two clients and a spare: the pool starts with A, hands it out and starts B, then hands out B
  // and starts C.
  const all = await ipcIds(main, 3);
  assert.equal(new Set(ids).size, 2);
  assert.ok(ids.every((id) => /^[0-9a-f]{12}$/.test(id) && all.includes(id)));
  assert.equal(statSync(main.userDataPath).mode & 0o777, 0o700);
  assert.equal(statSync(socketPathOf(ids[0]!)).mode & 0o777, 0o600);

  const client = await connectIpcSocket(ids[0]!);
  // Reaches the orchestrator through the saga that `watchProcesses` started.
  main.store.dispatch(logout.success({}, "1"));
  await client.closed;
  await ipcIds(main, 0);
  // The logout dropped the old pool, so this request builds a new one, and the id must be none of
  // the three before.
  const later = await one.requestServiceProcess();
  assert.ok(!all.includes(later));
});

test("a killed process is noticed by its client and reported", async (t) => {
  const reported = Promise.withResolvers<string>();
  t.after(crashReporting.start(({ message }) => reported.resolve(message)));
  const client = await connectIpcSocket(
    await startOrchestrator(t, testProcesses).openWindow().requestFidoProcess(),
  );
  // Looks only among the children of this test process. Exactly one may match, because two lines
  // of output would not convert to a number.
  const children = execFileSync("pgrep", ["-P", String(process.pid), "-f", "fido-process"], {
    encoding: "utf8",
  });
  process.kill(Number(children), "SIGKILL");
  await client.closed;
  // The process was not asked to end, so its exit by a signal is logged as an exception.
  assert.match(await reported.promise, /has ended by itself: SIGKILL/);
});

test("the FIDO process is shared while it lives", async (t) => {
  const main = startOrchestrator(t, testProcesses);
  const [one, other] = [main.openWindow(), main.openWindow()];
  // The allocator stores the process before it waits for anything, so the second request finds it.
  const [first, same] = await Promise.all([one.requestFidoProcess(), other.requestFidoProcess()]);
  assert.equal(first, same);
  const client = await connectIpcSocket(first);
  // Without clients the process exits, and the allocator forgets it only then. The loop therefore
  // asks until a new id comes.
  client.close();
  // While the process is exiting its id can still be handed out, and the client then asks again.
  while ((await one.requestFidoProcess()) === first);
});

test("a process that cannot start fails its request, and the next request tries again", async (t) => {
  const scriptFolder = temporaryFolder(t);
  const main = startOrchestrator(t, scriptFolder);
  const window = main.openWindow();
  const failure = /ended before it could be reached/;
  // The folder is still empty, so the child exits without ever sending an IPC id.
  await assert.rejects(Promise.all([window.requestFidoProcess(), window.requestFidoProcess()]), failure);
  await assert.rejects(window.requestServiceProcess(), failure);
  // This script does load, but its preparation fails. The import needs a full path because the
  // script lies in a temporary folder.
  const broken = `
    import { runUtilityProcess } from "${join(testProcesses, "../../../utilities-process/utility-process.ts")}";
    await runUtilityProcess(() => Promise.reject(new Error("no such library")));
  `;
  writeFileSync(join(scriptFolder, "fido-process.ts"), broken);
  await assert.rejects(window.requestFidoProcess(), failure);
  // The same orchestrator must recover: the failed process was forgotten when it exited.
  writeFileSync(join(scriptFolder, "fido-process.ts"), `import "${join(testProcesses, "fido-process.ts")}";`);
  assert.equal((await window.requestFidoProcess()).length, 12);
});

test("a service process reports to main, and ends with its last client", async (t) => {
  const main = startOrchestrator(t, testProcesses);
  const id = await main.openWindow().requestServiceProcess();
  // The client's process and the spare.
  await ipcIds(main, 2);
  const [client, other] = [await connectIpcSocket(id), await connectIpcSocket(id)];
  // One client remains, so the process must go on and answer the calls below.
  client.close();
  await other.use<{ report(): void }>("test").report();
  // The report travels to main on another link than the answer to this client, so one answer does
  // not prove its arrival. A second round trip gives the first report more time.
  await other.use<{ report(): void }>("test").report();
  const reports = main.actions.filter(({ type }) => type === "@analytics/execChannelOpenFailed");
  assert.deepEqual(reports[0]!.payload, { softwareVersion: "S", comment: undefined });
  other.close();
  // Only the spare is left.
  await ipcIds(main, 1);
  // The socket file itself is gone, not just its listener.
  await assert.rejects(connectIpcSocket(id), { code: "ENOENT" });
});

test("service processes end by themselves when the main process is killed", async (t) => {
  const environment = useTestEnvironment(t);
  // The child gets the same environment, so its sockets appear in this test's data folder.
  const main = fork(join(testProcesses, "main.child.ts"), [environmentArgument(environment)]);
  const [id] = await once(main, "message");
  await ipcIds(environment, 2);
  const client = await connectIpcSocket(id);
  main.kill("SIGKILL");
  await client.closed;
  // No orchestrator is left to delete the files, so the processes, the spare included, must have
  // removed their own sockets.
  await ipcIds(environment, 0);
});

test("50 MB reach a page in order, no faster than it takes them", async (t) => {
  const main = startOrchestrator(t, testProcesses);
  const { page, pages } = await openServedPage(t, join(testProcesses, "flood.page.ts"));
  // Must come before the page opens its connection to `/ipc/<id>`.
  main.orchestrator.connectPages(pages);
  const id = await main.openWindow().requestServiceProcess();
  // 800 chunks of 65,536 bytes make 52,428,800 bytes.
  const result = await page.evaluate((ipcId) => receiveFlood(ipcId, 800, 65_536), id);
  assert.deepEqual([result.bytes, result.isInOrder], [800 * 65_536, true]);
  // About 18 chunks. A sender that ignored the page's pace could pile up far more.
  assert.ok(result.mostWaiting < 1_200_000, `${result.mostWaiting} bytes waited`);
  // The page closed its link after the flood, so that process has ended and the spare remains.
  await ipcIds(main, 1);
});

test("a service process runs local shells, and the FIDO process takes clients", async (t) => {
  const main = startOrchestrator(t, undefined);
  const window = main.openWindow();
  const client = new OutOfProcessServiceClient(await connectIpcSocket(await window.requestServiceProcess()));
  const { connection } = testConnection(t, {}, {}, { protocol: "local", shellPath: "/bin/bash" });
  // The shell has to calculate, so 42 cannot be a mere echo of the command.
  assert.equal((await client.exec(connection, "echo $((6 * 7))")).data.trim(), "42");
  const keys = await connectIpcSocket(await window.requestFidoProcess());
  // Listens before the message is sent, so the refusal cannot be missed.
  const refusal = new Promise<Error>((resolve) => keys.on("reject", resolve));
  // An incomplete message: its refusal shows that the process reads requests, with no security key
  // needed.
  keys.emit("sign", { id: "a" });
  assert.match((await refusal).message, /Invalid sign message/);
});
