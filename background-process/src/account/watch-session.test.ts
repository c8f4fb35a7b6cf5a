import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { takeEvery } from "typed-redux-saga";
import { refreshUserProfile } from "#shared/actions/account.ts";
import type { Action } from "#shared/actions/create-action.ts";
import { showDialogImpl } from "#shared/actions/dialogs.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { sync, toggleSyncKeysAndIdentities } from "#shared/state/sync.ts";
import { keepRunning } from "#shared/workflow-errors.ts";
import { startTestCloud } from "../api/test-cloud.ts";
import { serveSyncRequests } from "../sync/sync-requests.ts";
import { serveAccountRequests } from "./account-requests.ts";
import { email, TestDevice } from "./test-account.ts";
import { watchSession } from "./watch-session.ts";

/** Starts a device with the background workflows, and records the actions that they dispatch. */
async function startWatched(t: TestContext) {
  const service = await startTestCloud(t);
  const device = await TestDevice.start(t, "here", service);
  const { runner, state, facade } = device;
  const requests: Action[] = [];
  runner.run(function* () {
    yield* takeEvery("*", (action: Action) => void requests.push(action));
  });
  watchSession(runner, facade);
  for (const serve of [serveAccountRequests, serveSyncRequests]) runner.run(keepRunning(serve), facade);
  // A workflow that fails during its start is not restarted, so let the start pass.
  await new Promise((resolve) => setTimeout(resolve, 1));
  const requestsOf = ({ request }: { request: { type: string } }) =>
    requests.filter(({ type }) => type === request.type);
  const statusOf = (promise: Promise<unknown>) =>
    promise.then(
      () => undefined,
      (error) => error.status as number,
    );
  return { service, device, facade, state, runner, requestsOf, statusOf };
}

test("a blocked account shows one notice at a time, and a refused refresh does not trigger another", async (t) => {
  const { service, device, facade, state, requestsOf, statusOf } = await startWatched(t);
  await device.signUp();
  await device.sync();
  const { api } = facade;
  service.answerNext("getUserProfile", 490, 490, 490, 403);
  await Promise.all([statusOf(api.getUserProfile()), statusOf(api.getUserProfile())]);
  const dialogs = () => requestsOf(showDialogImpl) as Action<{ dialog: string }>[];
  assert.deepEqual(
    dialogs().map(({ payload }) => payload?.dialog),
    ["BlockAccess"],
  );
  state.dispatch(showDialogImpl.failure(new UserCancelDialogueError(), dialogs()[0]!.meta!.requestId!));
  await statusOf(api.getUserProfile());
  assert.equal(dialogs().length, 2);

  const former = requestsOf(refreshUserProfile).length;
  service.answerNext("bulkAccount", 403, 403, 403);
  assert.equal(await statusOf(api.getUserProfile()), 403);
  while (service.countWaiting("bulkAccount") === 3) await new Promise((resolve) => setTimeout(resolve, 5));
  await new Promise((resolve) => setTimeout(resolve, 100));
  assert.deepEqual(
    [requestsOf(refreshUserProfile).length - former, service.countWaiting("bulkAccount")],
    [1, 2],
  );
});

test("an interrupted login leaves nobody signed in, and the next one works", async (t) => {
  const { service, device, facade, state, statusOf } = await startWatched(t);
  service.answerNext("setKeyPair", 500);
  assert.equal(await statusOf(device.signUp()), 500);
  const { username, account } = state.getState().user;
  assert.deepEqual([username, account.user_id ?? null, facade.isLoggedOut()], ["", null, true]);
  assert.equal(facade.credentialsStorage.getRNCryptorSet(), null);

  // With enterprise sign-on the user has typed no name.
  const response = await facade.auth.login({ username: email, password: "correct horse" });
  const login = { username: "", password: "correct horse", rememberPassword: true, isReLogin: false };
  await facade.afterLogin({ ...login, response });
  assert.equal(facade.settings.getDeprecatedUserStr(), email);
  assert.equal(state.getState().user.username, email);
  assert.equal(facade.credentialsStorage.passwordRememberStatus(), "remembered");

  // The user logs out in another window while this one waits for the keys.
  await facade.logout();
  const interrupted = statusOf(device.signIn());
  while (!facade.credentialsStorage.getRNCryptorSet()) await new Promise(setImmediate);
  await facade.logout();
  await interrupted;
  assert.equal(facade.settings.getDeprecatedUserStr() ?? "", "");
  assert.deepEqual([facade.isLoggedOut(), facade.credentialsStorage.getRNCryptorSet()], [true, null]);
});

test("the key sync switch follows the service, and a failed workflow still serves the next request", async (t) => {
  const { service, device, facade, state, runner, statusOf } = await startWatched(t);
  await device.signUp();
  await dispatchRequest(runner, sync, "does-not-block-ui");
  const toggle = (isOn: boolean) => dispatchRequest(runner, toggleSyncKeysAndIdentities, isOn);
  const isOn = () => [facade.settings.isSyncingKeys(), state.getState().sync.syncKeysAndIdentities];
  assert.deepEqual(isOn(), [true, true]);
  service.answerNext("updateSettings", 500);
  assert.equal(await statusOf(toggle(false)), 500);
  assert.deepEqual(isOn(), [true, true]);
  await toggle(false);
  assert.deepEqual(isOn(), [false, false]);

  const fail = () => assert.fail("broken");
  t.mock.method(facade.store.collections.hosts, "takeWrittenRows", fail, { times: 1 });
  for (let round = 0; round < 2; round++) await dispatchRequest(runner, sync, "does-not-block-ui");
});
