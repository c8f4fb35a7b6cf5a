import assert from "node:assert/strict";
import { test } from "node:test";
import { Host } from "../records/host.ts";
import { getHostDefaultConnectAction, parseQuickConnectHost } from "./quick-connect.ts";

test("an address line gives the address, the user, the port and the protocol", () => {
  const lines: [
    line: string,
    address: string,
    user: string | null,
    port: number | null,
    protocol: string | null,
  ][] = [
    ["  ssh   root@db1 -p 2222 ", "db1", "root", 2222, "ssh"],
    ["ssh -p2222 db1 uptime", "db1", null, 2222, "ssh"],
    ["ssh -vp 2222 db1", "db1", null, 2222, "ssh"],
    ["ssh -p 22x db1", "db1", null, null, "ssh"],
    ["ssh -v db1", "db1", null, null, "ssh"],
    ["ssh -i key -oPort=1 --verbose db1", "db1", null, null, "ssh"],
    ["db1 -p 23", "db1", null, 23, null],
    ["10.10", "10.10", null, null, null],
    ["a@b@c", "b", "a", null, null],
    ["@db1", "db1", null, null, null],
    ["root@", "", "root", null, null],
    ["ssh", "", null, null, "ssh"],
    ["", "", null, null, null],
  ];
  for (const [line, ...wanted] of lines) {
    const host = parseQuickConnectHost(line);
    const { identity, port } = host.ssh_config!;
    const found = [host.address, identity?.username ?? null, port, getHostDefaultConnectAction(host)];
    assert.deepEqual(found, wanted, line);
    if (host.telnet_config) assert.equal(host.telnet_config.port, port, line);
  }
  assert.equal(parseQuickConnectHost("db1", { parseAsSsh: true }).telnet_config, null);
});

test("Mosh is the default of a host unless it is reached through others", () => {
  const ssh_config = { use_mosh: true };
  const group = { ssh_config: { host_chain: { hosts_chain: [{ local_id: 1, address: "hop" }] } } };
  const hop = { ssh_config, group, local_id: 1 };
  const hosts = [{ ssh_config }, { ssh_config, group }, hop, { telnet_config: {} }, {}];
  assert.deepEqual(
    hosts.map((fields) => getHostDefaultConnectAction(new Host(fields as never))),
    ["mosh", null, "mosh", "telnet", null],
  );
});
