import assert from "node:assert/strict";
import { test } from "node:test";
import type { Init } from "#shared/records/base-entity.ts";
import { withConnectionPath } from "#shared/records/connection-path.ts";
import { Host, type HostFields } from "#shared/records/host.ts";
import { followSavedHost } from "./follow-saved-host.ts";
import { withCredentials } from "./with-credentials.ts";

const chainOf = (...hops: Host[]): Record<string, unknown> => ({ host_chain: { hosts_chain: hops } });
const gateway = new Host({ local_id: 2, address: "gateway", ssh_config: { identity: { username: "me" } } });

/** A saved host whose password stands in its group. */
function save(
  { address = "server", username = "root", groupPassword = "", ...settings }: Record<string, unknown> = {},
  hops: Host[] = [],
): Host {
  const host = new Host({
    local_id: 1,
    address,
    group: { local_id: 3, ssh_config: { identity: { is_visible: false, password: groupPassword } } },
    ssh_config: { identity: { is_visible: false, username }, ...settings },
  } as Init<HostFields>);
  return withConnectionPath(host, hops);
}

test("a typed password is used again at the same login, and gives way to a corrected one", () => {
  const before = save();
  const answered = withCredentials(before, "ssh", { password: "typed" });
  const cases: [change: string, saved: Host, password: string][] = [
    ["none", save(), "typed"],
    ["another label", save().clone({ label: "new", os_name: "linux" }), "typed"],
    ["another address", save({ address: "elsewhere" }), ""],
    ["another port", save({ port: 2222 }), ""],
    ["another user", save({ username: "admin" }), ""],
    ["a proxy", save({ proxy: { type: "http", hostname: "proxy", port: 3128 } }), ""],
    ["a way through another host", save(chainOf(gateway), [gateway]), ""],
    ["the group's password", save({ groupPassword: "corrected" }), "corrected"],
    ["the answer itself was saved", save({ groupPassword: "typed" }), "typed"],
  ];
  for (const [change, saved, password] of cases) {
    const host = followSavedHost(saved, { before, answered, protocol: "ssh" });
    assert.equal(host.getMergedSshConfig().identity.password, password, change);
    assert.equal(host.address, saved.address, change);
  }
});

test("what the saved host lacks stays answered", () => {
  const before = save({ address: "", username: "" });
  const answered = withCredentials(before.clone({ address: "server" }), "ssh", { username: "me" }).clone({
    ssh_config: { port: 2222, identity: { is_visible: false, username: "me" } },
  });
  const host = followSavedHost(save({ address: "", username: "", charset: "GBK" }), {
    before,
    answered,
    protocol: "ssh",
  });
  const { port, identity, charset } = host.getMergedSshConfig();
  assert.deepEqual([host.address, port, identity.username, charset], ["server", 2222, "me", "GBK"]);
});

test("an answer to a host on the way ends with that host's place, and so do those behind it", () => {
  const chain = chainOf(gateway);
  const before = save(chain, [gateway]);
  const answered = withCredentials(before, "ssh", { password: "for the server" }).clone({
    connectionPath: [
      withCredentials(gateway, "ssh", { password: "for the gateway" }),
      ...before.connectionPath.slice(1),
    ],
  });
  const passwords = (saved: Host) => {
    const host = followSavedHost(saved, { before, answered, protocol: "ssh" });
    return [host.connectionPath[0]!, host].map((each) => each.getMergedSshConfig().identity.password);
  };
  assert.deepEqual(passwords(save(chain, [gateway])), ["for the gateway", "for the server"]);
  assert.deepEqual(passwords(save(chain, [gateway.clone({ address: "elsewhere" })])), ["", ""]);
});
