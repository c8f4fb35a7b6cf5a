/*
 * Exercises how requests, actions and snapshots travel between a main store and its replicas, all
 * inside one test process and over linked pairs of ends. The first three tests get their processes
 * from a shared helper, while the last two wire a feed by hand because they dispatch on the main
 * store directly. A replica is created from its boot data and starts to follow last; the feed
 * buffers what is dispatched in between. Actions arrive in order, so several tests send a final
 * marker and take its arrival as proof that everything before it has been handled.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Saga } from "redux-saga";
import { put, take, takeEvery } from "typed-redux-saga";
import { analytics } from "#shared/actions/analytics.ts";
import { type Action, createDirectedAction } from "#shared/actions/create-action.ts";
import { createRequest } from "#shared/actions/create-request.ts";
import { dispatchRequest, serveRequests } from "#shared/actions/requests.ts";
import { settleAbandonedRequests } from "#shared/actions/settle-abandoned-requests.ts";
import type { BootData } from "#shared/boot-data.ts";
import { ACTION_CHANNEL, RECORDS_WANTED_CHANNEL } from "#shared/channels.ts";
import { HttpError, UserCancelDialogueError } from "#shared/errors.ts";
import { receiveBootData } from "#shared/receive-boot-data.ts";
import type { HostFields } from "#shared/records/host.ts";
import { createReplica } from "#shared/relay/create-replica.ts";
import { analyticsServiceFound } from "#shared/state/analytics-service.ts";
import { patchEntities, updateEntities } from "#shared/state/entities.ts";
import { fanOutPath } from "#shared/state/navigation.ts";
import { backgroundProcessId } from "#shared/window-ids.ts";
import { connectedLinks } from "#testing/connected-links.ts";
import { createMainStore } from "../application/main-store.ts";
import { ActionRetranslator } from "./action-retranslator.ts";
import { ReplicaFeed } from "./replica-feed.ts";

/** A main process with a link to another process, which can start and be lost at any time. */
function startMain() {
  const retranslator = new ActionRetranslator();
  const { store, runner } = createMainStore(retranslator);
  runner.run(settleAbandonedRequests);
  return (windowId: number) => {
    // The feed outlives its links. It buffers from here on, even before a first connection, and
    // calling the inner function again connects a new replica to the same feed.
    const feed = new ReplicaFeed(store, () => ({ windowId, deviceSettings: {} }) as BootData);
    retranslator.subscribe(feed, windowId);
    return async (...workflows: Saga[]) => {
      const [near, far] = connectedLinks();
      feed.connect(far);
      const { runner, follow } = createReplica(near, await receiveBootData<BootData>(near));
      // Workflows start before follow(), so that they also see the actions which the feed has
      // buffered since its snapshot.
      for (const workflow of workflows) runner.run(workflow);
      follow();
      return { runner, link: near };
    };
  };
}

test("a window's request waits for the background process, fails with its error, and ends when the process is lost", async () => {
  const startProcess = startMain();
  const startBackground = startProcess(backgroundProcessId);
  const window = await startProcess(3)();
  const open = createRequest<string, number>("OPEN");

  // The background feed is subscribed but has no link yet, so both requests wait in its buffer
  // until a replica reports that it is ready.
  const early = dispatchRequest(window.runner, open, "vault");
  const failing = dispatchRequest(window.runner, open, "");
  const serve = () =>
    serveRequests<string, number>(open, async (name) => {
      if (name === "for ever") return new Promise(() => {});
      if (!name) throw new HttpError({ status: 404, statusText: "gone" });
      return name.length;
    });
  const background = await startBackground(serve);
  assert.equal(await early, 5);
  const error: HttpError = await failing.then(
    () => assert.fail(),
    (reason) => reason,
  );
  assert.ok(error instanceof HttpError && HttpError.ignorableAPIError(error));
  assert.deepEqual([error.status, error.message], [404, "gone"]);

  // Sent before "a" and never answered. The answer 1 for "a" therefore shows that an open request
  // does not block the next one, and that the background process already holds this one when its
  // link closes.
  const endless = dispatchRequest(window.runner, open, "for ever");
  assert.equal(await dispatchRequest(window.runner, open, "a"), 1);
  // The feed notices the closed link, takes a new snapshot and dispatches processLost for this
  // window id, which makes the open request fail.
  background.link.close();
  await assert.rejects(endless, UserCancelDialogueError);
  // The rejection above came after the feed had started over, so this request lands in the new
  // buffer and the second background process answers it.
  const later = dispatchRequest(window.runner, open, "four");
  await startBackground(serve);
  assert.equal(await later, 4);
});

test("a product event leaves its process only while somebody receives it", async () => {
  const startProcess = startMain();
  const heard: string[] = [];
  const background = await startProcess(backgroundProcessId)(function* () {
    yield* takeEvery("*", ({ type }: Action) => void heard.push(type));
  });
  // Must run before the window sends anything, or END could pass unnoticed and the test would
  // hang.
  const ended = background.runner.run(() => take("END")).toPromise();
  const window = await startProcess(3)();
  window.runner.run(function* () {
    yield* put(analytics("early"));
    yield* put(analyticsServiceFound());
    // Waits until the action has come back to this window. Without the wait, "late" could be put
    // before the window knows of a receiver and would stay inside like "early".
    yield* take(analyticsServiceFound.type);
    yield* put(analytics("late"));
    yield* put({ type: "END" });
  });
  await ended;
  assert.deepEqual(heard, [analyticsServiceFound.type, "@analytics/late", "END"]);
});

test("an action for one process reaches no other", async () => {
  const startProcess = startMain();
  const greet = createDirectedAction<string>("GREET");
  // All three listeners write to this one list, so a single entry at the end means that exactly
  // one process received the action.
  const heard: Action[] = [];
  const end = () => take("END");
  const listen = function* () {
    yield* takeEvery("*", (action: Action) => void (action.type === greet.type && heard.push(action)));
  };
  const [background, third, fourth] = [
    await startProcess(backgroundProcessId)(listen),
    await startProcess(3)(listen),
    await startProcess(4)(listen),
  ];
  // END follows the greeting to every process. Once all three have it, a wrongly delivered
  // greeting would already be in the list.
  const ended = [background, third, fourth].map(({ runner }) => runner.run(end).toPromise());
  background.runner.run(function* () {
    yield* put(greet("window", 4));
    yield* put({ type: "END" });
  });
  await Promise.all(ended);
  assert.deepEqual(
    heard.map(({ payload, meta }) => [payload, meta!.receiver]),
    [["window", 4]],
  );
});

test("a page that stops reading is disconnected and resumes from a new snapshot", async () => {
  const retranslator = new ActionRetranslator();
  const { store } = createMainStore(retranslator);
  const feed = new ReplicaFeed(store, () => ({ windowId: 3, deviceSettings: {} }) as BootData);
  retranslator.subscribe(feed, 3);
  const connect = async () => {
    const [near, far] = connectedLinks();
    feed.connect(far);
    const replica = createReplica(near, await receiveBootData<BootData>(near));
    return { near, ...replica };
  };
  const hanging = await connect();
  hanging.follow();
  // A handler that never finishes simulates a hung page.
  hanging.near.on(ACTION_CHANNEL, () => new Promise(() => {}));

  // Sixteen of these payloads amount to the feed's limit of 128 MiB, so the bound of 100 rounds
  // leaves ample room before the test gives up.
  const noise = { type: "NOISE", payload: new Uint8Array(8 * 1024 * 1024) };
  let isCutOff = false;
  void hanging.near.closed.then(() => {
    isCutOff = true;
  });
  for (let count = 0; !isCutOff; count++) {
    assert.ok(count < 100, "The page is still connected.");
    store.dispatch(noise);
    // Yields to the event loop. In a loop without a pause, the callback that sets isCutOff could
    // never run.
    await new Promise(setImmediate);
  }

  // The cut-off has already taken the new snapshot, so this action goes into the buffer and not
  // into the state that the next link boots with.
  store.dispatch(fanOutPath({ path: "/pf", windowId: 4 }));
  const next = await connect();
  // Sent after the boot data but before follow(), so it is buffered behind "/pf". The replica must
  // apply both in this order to end with "/sftp".
  store.dispatch(fanOutPath({ path: "/sftp", windowId: 4 }));
  next.follow();
  const isLast = () => next.store.getState().navigation.global[0]?.path === "/sftp";
  while (!isLast()) await new Promise<void>((resolve) => next.store.subscribe(() => resolve()));
  assert.deepEqual(next.store.getState().navigation.global, store.getState().navigation.global);
});

test("a replica without records gets all of them when it asks, and every change after that", async () => {
  const retranslator = new ActionRetranslator();
  const { store } = createMainStore(retranslator);
  const host = (local_id: number, label: string) => ({ local_id, label }) as HostFields;
  const change = (changed: HostFields[], removed: number[]) =>
    store.dispatch(patchEntities({ hosts: { changed, removed } }));
  store.dispatch(updateEntities({ hosts: [host(1, "a"), host(2, "b"), host(5, "untouched")] }));
  const feed = new ReplicaFeed(store, () => ({ windowId: 2, deviceSettings: {} }) as BootData, {
    hasRecordsOnRequest: true,
  });
  retranslator.subscribe(feed, 2);
  const [near, far] = connectedLinks();
  feed.connect(far);
  const replica = createReplica(near, await receiveBootData<BootData>(near));
  // The main store already holds three hosts, but the boot data carries empty lists in their
  // place.
  assert.deepEqual(replica.store.getState().entities.hosts, []);

  replica.follow();
  // Reaches the replica while its lists are still empty. The main store now has hosts 2 "c", 3 "d"
  // and 5; the replica learns of 5 only from the full lists.
  change([host(2, "c"), host(3, "d")], [1]);
  // Comes after follow(), because the feed ignores this request until the hand-over is complete.
  near.emit(RECORDS_WANTED_CHANNEL);
  near.emit(ACTION_CHANNEL, fanOutPath({ path: "/pf", windowId: 2 }));
  // The path was sent after the records request on the same link, so once it shows in the main
  // store, the request has been handled too. Host 4 is then certain to arrive as a separate change
  // after the full lists.
  while (store.getState().navigation.global.length === 0) await new Promise(setImmediate);
  change([host(4, "e")], []);
  while (replica.store.getState().entities.hosts.at(-1)?.label !== "e") await new Promise(setImmediate);
  assert.deepEqual(replica.store.getState().entities, store.getState().entities);
});
