import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate as settle } from "node:timers/promises";
import { configureStore } from "@reduxjs/toolkit";
import createSagaMiddleware from "redux-saga";
import { logout } from "#shared/actions/account.ts";
import type { Action } from "#shared/actions/create-action.ts";
import { RequestError } from "#shared/failure.ts";
import { syncHistory } from "#shared/state/history.ts";
import { type SyncFailure, sync } from "#shared/state/sync.ts";
import { startTeam, Teammate } from "#testing/team.ts";
import { startTestCloud } from "../api/test-cloud.ts";
import { makeHost } from "../storage/test-actions.ts";
import { retryFailedSyncs } from "./retry-failed-syncs.ts";

test("what a failed sync has left goes out though nothing else happens", async (t) => {
  const service = await startTestCloud(t);
  const here = await Teammate.signUp(t, service, "ada");
  const there = await Teammate.signIn(t, service, here.email);
  const watching = here.device.runner.run(retryFailedSyncs, here.facade, { firstMs: 1 });
  t.after(() => watching.cancel());
  await here.store.setHost(makeHost("unlucky"));
  service.answerNext("sync", 503, 503, 503, 503);
  await assert.rejects(here.ask(sync, "does-not-block-ui"), { status: 503 });
  await here.until(
    () => here.facade.store.syncApiService.countUnsent({ syncKeysAndIdentities: false }) === 0,
  );
  await there.sync();
  assert.deepEqual(
    there.store.getHosts().map(({ label }) => label),
    ["unlucky"],
  );

  // What another device announces is fetched, too, though the request before the sync has failed.
  await there.store.setHost(makeHost("announced"));
  await there.sync();
  service.answerNext("bulkAccount", 503, 503);
  await assert.rejects(here.sync(), { status: 503 });
  await here.until(() => here.store.getHosts().length === 2);
});

test("a sync ends though every request that it sends fails at first, but nothing else is sent again", async (t) => {
  const service = await startTestCloud(t);
  const { owner } = await startTeam(t, service);
  await owner.store.setHost(makeHost("host"));
  const needed = ["bulkAccount", "getSettings", "getKeyPair", "getVaultKeys", "sync", "syncHistory"];
  for (const operation of needed) service.answerNext(operation, 503);
  await owner.ask(sync, "does-not-block-ui");
  await owner.ask(syncHistory, undefined);
  assert.deepEqual(
    needed.filter((operation) => service.countWaiting(operation) > 0),
    [],
  );
  assert.equal(owner.facade.store.syncApiService.hasUnsyncedEntities(), false);

  service.answerNext("sendEmailCode", 502);
  await assert.rejects(owner.facade.api.sendEmailCode("new@example.com"), { status: 502 });
});

test("a sync fails that cannot learn of the team's vaults, and says so", async (t) => {
  const service = await startTestCloud(t);
  const { owner } = await startTeam(t, service);
  for (const kind of ["does-not-block-ui", "sync-all-data"] as const) {
    await owner.store.setHost(makeHost(kind));
    service.answerNext("getVaultKeys", 503, 503);
    await assert.rejects(owner.ask(sync, kind), { status: 503 });
  }
});

test("a failed sync is repeated within half a minute, then less and less often, and never in vain", async (t) => {
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const runner = createSagaMiddleware();
  let requests = 0;
  let isLoggedOut = false;
  const { dispatch } = configureStore({
    reducer: (_, action: Action) => {
      if (sync.request.match(action)) requests++;
      return null;
    },
    middleware: (standard) => standard({ serializableCheck: false }).concat(runner),
  });
  const task = runner.run(retryFailedSyncs, { isLoggedOut: () => isLoggedOut });
  t.after(() => task.cancel());
  const fail = (failure: Partial<SyncFailure>) => dispatch(sync.failure(new RequestError(failure), "1"));
  /** How many syncs are asked for within this time. */
  const within = async (seconds: number) => {
    const before = requests;
    t.mock.timers.tick(seconds * 1000);
    await settle();
    return requests - before;
  };

  fail({ status: 503 });
  assert.equal(await within(30), 1);
  fail({ status: 0 });
  assert.deepEqual([await within(29), await within(31)], [0, 1]);
  for (let failures = 0; failures < 20; failures++) {
    fail({ status: null });
    assert.equal(await within(60 * 60), 1);
  }
  dispatch(syncHistory.success(undefined, "1"));
  dispatch(syncHistory.failure(new RequestError({ status: 503 }), "1"));
  assert.equal(await within(30), 1);

  for (const failure of [{ wasCancelled: true }, { status: 401 }, { status: 490 }] as const) {
    fail(failure);
    assert.equal(await within(60 * 60), 0);
  }
  for (let edits = 0; edits < 10; edits++) {
    fail({ status: 503 });
    dispatch(sync.request("does-not-block-ui"));
    assert.equal(await within(60 * 60), 0, "another sync has taken its place");
  }
  fail({ status: 503 });
  assert.equal(await within(30), 1);
  fail({ status: 503 });
  dispatch(logout.success({} as never, "1"));
  assert.equal(await within(60 * 60), 0, "the user has logged out");
  isLoggedOut = true;
  fail({ status: null });
  assert.equal(await within(60 * 60), 0, "there is no account");
});
