import assert from "node:assert/strict";
import { test } from "node:test";
import { removeLocalData } from "#shared/actions/account.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { RequestError } from "#shared/failure.ts";
import { initDataBase } from "#shared/state/lifecycle.ts";
import { recoverFromDecryptionError } from "#shared/state/navigation.ts";
import { isResolvingDecryptionError } from "#shared/state/sync.ts";
import { startTestCloud } from "../api/test-cloud.ts";
import { makeHost } from "../storage/test-actions.ts";
import { getDeviceToken } from "./device-info.ts";
import { recoverFromLostKey } from "./lost-key-recovery.ts";
import { password, TestDevice } from "./test-account.ts";

test("a recovery that fails says why, can be tried again, and only then lets the start go on", async (t) => {
  const device = await TestDevice.start(t, "here", await startTestCloud(t));
  const { facade, runner, state } = device;
  await device.signUp();
  await facade.store.setHost(makeHost("web"));
  const formerToken = getDeviceToken();
  const start = runner.run(recoverFromLostKey, facade, "missing");
  const remove = () => dispatchRequest(runner, removeLocalData, { password });
  const create = () => dispatchRequest(runner, initDataBase, undefined);
  const failOnce = (owner: object, method: string, failure: unknown) =>
    t.mock.method(owner as Record<string, () => unknown>, method, () => Promise.reject(failure), {
      times: 1,
    });
  const assertWaiting = () => {
    // A window that claims success too early must not start the program without a database.
    state.dispatch(recoverFromDecryptionError(true));
    assert.deepEqual([start.isRunning(), isResolvingDecryptionError(state.getState())], [true, false]);
  };

  failOnce(facade.gRPCApi, "login", new RequestError({ status: 487, message: "A code is required." }));
  await assert.rejects(remove(), { status: 487 });
  await assert.rejects(create());
  assert.deepEqual([facade.store.getHosts().length, getDeviceToken()], [1, formerToken]);
  assertWaiting();

  failOnce(facade, "removeUnreadableData", new Error("the disk is read-only"));
  await assert.rejects(remove(), { message: "The local data could not be removed: the disk is read-only" });
  assertWaiting();

  await remove();
  failOnce(facade, "init", new Error("the disk is full"));
  await assert.rejects(create(), { message: "The new database could not be created: the disk is full" });
  assertWaiting();

  await remove();
  await create();
  state.dispatch(recoverFromDecryptionError(true));
  await start.toPromise();
  assert.equal(facade.store.getHosts().length, 0);
  assert.notEqual(getDeviceToken(), formerToken);
});

test("a user who cannot log in any more starts over without the account", async (t) => {
  const device = await TestDevice.start(t, "here", await startTestCloud(t));
  const { facade, runner, state } = device;
  await device.signUp();
  await facade.store.setHost(makeHost("web"));
  LocalStorage.setAllKnownHosts({ "web.example": "a fingerprint" });
  LocalStorage.setLoginPlaces({ "a host": "web.example:22" });
  const start = runner.run(recoverFromLostKey, facade, "missing");
  await assert.rejects(dispatchRequest(runner, removeLocalData, { password: "forgotten" }), { status: 401 });
  assert.equal(facade.store.getHosts().length, 1);

  await dispatchRequest(runner, removeLocalData, undefined);
  await dispatchRequest(runner, initDataBase, undefined);
  state.dispatch(recoverFromDecryptionError(false));
  await start.toPromise();
  assert.deepEqual([facade.store.getHosts().length, state.getState().user.username], [0, ""]);
  assert.deepEqual([LocalStorage.getAllKnownHosts(), LocalStorage.getLoginPlaces()], [null, {}]);
  assert.deepEqual(await facade.tryToRestoreUser(undefined), { isRestored: true, isFreeUser: true });
});
