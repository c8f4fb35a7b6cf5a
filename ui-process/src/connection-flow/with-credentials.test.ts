/*
 * Checks that writing credentials to a host keeps what its group gives it, and that the user's own
 * secrets stay out of a login which a team shares.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Host } from "#shared/records/host.ts";
import { withCredentials } from "./with-credentials.ts";

test("a password that is typed for a host keeps the rest of the Keychain identity which its group gives it", () => {
  const identity = { local_id: 5, is_visible: true, username: "deploy", password: "old" };
  // The host has no SSH config, an empty one, or one with a hidden, empty identity. None of these
  // may hide the group's user name.
  for (const ssh_config of [null, {}, { identity: { local_id: 6, is_visible: false } }]) {
    const host = new Host({ address: "192.0.2.1", ssh_config, group: { ssh_config: { identity } } } as never);
    const login = withCredentials(host, "ssh", { password: "new" }).getMergedSshConfig().identity;
    assert.deepEqual([login.username, login.password], ["deploy", "new"]);
  }
});

test("a host whose login its team shares gets no password from the user's own identity", () => {
  const identity = { local_id: 5, is_visible: true, username: "kim", password: "my own" };
  const place = { is_shared: true, encrypted_with: 2 };
  for (const isShared of [false, true]) {
    const group = { ssh_config: { identity: { ...identity, ...(isShared && place) } } };
    const host = new Host({ ...place, credentials_mode: "credentials_sharing", group } as never);
    const own = withCredentials(host, "ssh", {}).ssh_config!.identity!;
    // The user name goes along both times, the password only if the group's identity lies in the
    // same shared place as the host.
    assert.deepEqual([own.username, own.password || ""], ["kim", isShared ? "my own" : ""]);
  }
});
