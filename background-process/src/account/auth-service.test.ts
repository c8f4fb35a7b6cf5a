import assert from "node:assert/strict";
import { test } from "node:test";
import { takeEvery } from "typed-redux-saga";
import { setUserTeamId } from "#shared/actions/account.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { startTestCloud } from "../api/test-cloud.ts";
import { email, password, TestDevice } from "./test-account.ts";

test("a sign-in records the team of a user who has one", async (t) => {
  const device = await TestDevice.start(t, "own", await startTestCloud(t));
  const recorded: unknown[] = [];
  device.runner.run(function* () {
    yield* takeEvery(setUserTeamId, ({ payload }) => void recorded.push(payload));
  });
  await device.signUp();
  assert.deepEqual(recorded, []);

  const { auth } = device.facade;
  const login = { username: email, password };
  const answer = await auth.login(login);
  const response = { ...answer, bulk_account: { ...answer.bulk_account, team: { id: 7 } } };
  await auth.afterLogin({ ...login, rememberPassword: false, isReLogin: false, response });
  assert.deepEqual(recorded, [{ userId: email, teamId: 7 }]);
});

test("a device notes at which service its account is", async (t) => {
  const service = await startTestCloud(t);
  const device = await TestDevice.start(t, "own", service);
  await device.signUp();
  LocalStorage.setJsonItem("custom_backend_api_url", service.address);
  t.after(() => LocalStorage.removeItem("custom_backend_api_url"));
  await device.facade.auth.updateUserProfile();
  assert.equal(LocalStorage.getServiceOfAccount(), service.address);
});
