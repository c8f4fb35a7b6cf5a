import assert from "node:assert/strict";
import { test } from "node:test";
import { Host } from "#shared/records/host.ts";
import { withCredentials } from "./with-credentials.ts";

test("a password that is typed for a host keeps the rest of the Keychain identity which its group gives it", () => {
  const identity = { local_id: 5, is_visible: true, username: "deploy", password: "old" };
  for (const ssh_config of [null, {}, { identity: { local_id: 6, is_visible: false } }]) {
    const host = new Host({ address: "192.0.2.1", ssh_config, group: { ssh_config: { identity } } } as never);
    const login = withCredentials(host, "ssh", { password: "new" }).getMergedSshConfig().identity;
    assert.deepEqual([login.username, login.password], ["deploy", "new"]);
  }
});
