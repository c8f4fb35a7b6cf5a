import assert from "node:assert/strict";
import { test } from "node:test";
import { Host } from "#shared/records/host.ts";
import { startTestCloud } from "../api/test-cloud.ts";
import { TestDevice } from "./test-account.ts";

test("what one device saves, the next one finds", async (t) => {
  const service = await startTestCloud(t);
  const here = await TestDevice.start(t, "here", service);
  await here.signUp();
  await here.facade.store.setHost(
    new Host({
      label: "web",
      address: "192.0.2.1",
      ssh_config: { identity: { is_visible: false, password: "pw" } },
    }),
  );
  await here.sync();
  const there = await TestDevice.start(t, "there", service);
  await there.signIn();
  await there.sync();
  const [host] = there.facade.store.getHosts();
  assert.equal(host?.label, "web");
  assert.equal(host?.getMergedSshConfig().identity.password, "pw");
});
