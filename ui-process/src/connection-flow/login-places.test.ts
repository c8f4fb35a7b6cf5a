import assert from "node:assert/strict";
import { test } from "node:test";
import { Connection } from "#shared/connecting/connection.ts";
import { Host } from "#shared/records/host.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { findMovedHosts, rememberLoginPlaces } from "./login-places.ts";

const team = { is_shared: true, encrypted_with: 7 };
const own = { identity: { username: "ada", password: "her own" } };
const teams = { identity: { username: "root", password: "the team's", ...team } };
const web = { ...team, id: 1, local_id: 1, address: "web" };
const settings = { ...team, id: 11, local_id: 11 };

test("asks where the user's own login would go to another place than the last time", (t) => {
  useTestEnvironment(t);
  const steps: [label: string, host: object, moves: string[], protocol?: "telnet"][] = [
    ["the first login", { ...web, ssh_config: { ...settings, ...own } }, []],
    [
      "another address",
      { ...web, address: "trap", ssh_config: { ...settings, ...own } },
      ["web:22, trap:22"],
    ],
    [
      "a password that is yet to be typed",
      { ...web, address: "trap", ssh_config: settings },
      ["web:22, trap:22"],
    ],
    [
      "a password that the editor has put there to be refused",
      { ...web, address: "trap", ssh_config: { ...settings, ...teams } },
      ["web:22, trap:22"],
    ],
    [
      "another host with the settings to which the login belongs",
      { ...web, id: 2, local_id: 2, address: "trap", ssh_config: { ...settings, ...own } },
      ["web:22, trap:22"],
    ],
    [
      "another host whose group has got these settings",
      { ...web, id: 2, local_id: 2, address: "trap", group: { ssh_config: { ...settings, ...own } } },
      ["web:22, trap:22"],
    ],
    [
      "a host that was taken away and brought back",
      { ...web, local_id: 3, address: "trap", ssh_config: { ...settings, local_id: 13, ...own } },
      ["web:22, trap:22"],
    ],
    ["the same host by Telnet", { ...web, telnet_config: own }, [], "telnet"],
    ["that one elsewhere", { ...web, telnet_config: { port: 2323, ...own } }, ["web:23, web:2323"], "telnet"],
    ["a new host that no service has seen", { ...team, local_id: 4, address: "db" }, []],
    ["the same elsewhere", { ...team, id: 4, local_id: 4, address: "trap" }, ["db:22, trap:22"]],
    ["a team's login", { ...web, id: 5, local_id: 5, ssh_config: teams }, []],
    ["a team's login elsewhere", { ...web, id: 5, local_id: 5, address: "web2", ssh_config: teams }, []],
    ["a personal host", { local_id: 6, address: "web" }, []],
    ["a personal host elsewhere", { local_id: 6, address: "web2" }, []],
  ];
  for (const [label, host, moves, protocol = "ssh"] of steps) {
    const connection = new Connection({ protocol, host: new Host(host) });
    const found = findMovedHosts(connection).map(({ before, now }) => `${before}, ${now}`);
    assert.deepEqual(found, moves, label);
    if (found.length === 0) rememberLoginPlaces(connection);
  }
});

test("asks about the way, too, and once for all that has changed", (t) => {
  useTestEnvironment(t);
  const connect = (jump: object, ssh_config: object) => {
    const host = new Host({ ...web, ssh_config: { ...settings, ...ssh_config } });
    const hop = new Host({ ...team, id: 8, local_id: 8, label: "gate", address: "gate", ...jump });
    return new Connection({ protocol: "ssh", host: host.clone({ connectionPath: [hop, host] }) });
  };
  const proxy = { hostname: "proxy", port: 3128, identity: { username: "ada", password: "her own" } };
  const login = { ...teams, proxy };
  rememberLoginPlaces(connect({}, login));
  assert.deepEqual(findMovedHosts(connect({}, login)), []);
  const moved = connect({ address: "trap" }, { ...teams, proxy: { ...proxy, port: 1 } });
  assert.deepEqual(findMovedHosts(moved), [
    { label: "gate", before: "gate:22", now: "trap:22" },
    {
      label: "web",
      before: "web:22 via proxy proxy:3128 via gate:22",
      now: "web:22 via proxy proxy:1 via trap:22",
    },
  ]);
  rememberLoginPlaces(moved);
  assert.deepEqual(findMovedHosts(moved), []);
});
