/*
 * Checks through `filterHostsWithTheSame` which hosts count as sharing a setting. In the first
 * test, the two settings of a table row go into a pair of hosts, and the search for the first must
 * find exactly the second or nothing. The second test puts one of two matching hosts in a group
 * and expects no result from either side.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Init } from "#shared/records/base-entity.ts";
import { Host } from "#shared/records/host.ts";
import type { SshConfigFields } from "#shared/records/ssh-config.ts";
import { filterHostsWithTheSame, type SharedField } from "./shared-settings.ts";

type Settings = Init<SshConfigFields>;

/**
 * Without a password `identity` is null, so the proxy has no credentials at all.
 */
const proxy = (password?: string): Settings => ({
  proxy: { hostname: "gate", identity: password ? { is_visible: false, username: "kim", password } : null },
});
const chain = (...ids: number[]): Settings => ({
  host_chain: { hosts_chain: ids.map((local_id) => ({ local_id })) },
});
const identity = (is_visible: boolean): Settings => ({
  identity: { local_id: 5, is_visible, username: "kim" },
});

test("a setting is shared only where a group could hold it for both hosts without changing either", () => {
  // The settings of the searching host come before those of the other. Port 23 is shared here
  // because the search runs for SSH, where 22 is the default.
  const cases: [string, SharedField, Settings, Settings, boolean][] = [
    ["the default port", "port", { port: 22 }, { port: 22 }, false],
    ["the default port of the other protocol", "port", { port: 23 }, { port: 23 }, true],
    ["a Keychain identity", "identity", identity(true), identity(true), true],
    ["typed credentials", "identity", identity(false), identity(false), false],
    ["the same chain", "chain", chain(7, 8), chain(7, 8), true],
    ["a chain in another order", "chain", chain(7, 8), chain(8, 7), false],
    ["proxies without credentials", "proxy", proxy(), proxy(), true],
    ["proxies with one password", "proxy", proxy("a"), proxy("a"), true],
    ["proxies with different passwords", "proxy", proxy("a"), proxy("b"), false],
  ];
  for (const [name, field, own, others, isShared] of cases) {
    const [host, other] = [
      new Host({ local_id: 1, ssh_config: own }),
      new Host({ local_id: 2, ssh_config: others }),
    ];
    assert.deepEqual(
      filterHostsWithTheSame([host, other], host, "ssh", field),
      isShared ? [other] : [],
      name,
    );
  }
});

test("hosts in a group neither get a suggestion nor count for one", () => {
  // A port other than the default, so that the group alone keeps these two from matching.
  const free = new Host({ local_id: 1, ssh_config: { port: 2222 } });
  const grouped = free.clone({ local_id: 2, group: { local_id: 9 } });
  for (const host of [free, grouped])
    assert.deepEqual(filterHostsWithTheSame([free, grouped], host, "ssh", "port"), []);
});
