import assert from "node:assert/strict";
import { test } from "node:test";
import { withConnectionPath } from "./connection-path.ts";
import { attachChildrenHosts, getAllChildrenGroups } from "./group-tree.ts";
import { GroupWithChildren } from "./group-with-children.ts";
import { History } from "./history.ts";
import { HistoryCommand } from "./history-command.ts";
import { Host } from "./host.ts";
import { Identity } from "./identity.ts";
import { getHostContextKey } from "./keyloom-context.ts";
import { parseLocalPath } from "./local-path.ts";
import { parsePasskeyToPasskeyMeta } from "./passkey-types.ts";
import { PortForwardingRule } from "./port-forwarding-rule.ts";
import { identityPresenter, snippetPresenter, snippetsPackagePresenter } from "./presenters.ts";
import { Proxy } from "./proxy.ts";
import { parseBackendTimeFormat, toBackendTimeFormat } from "./server-time.ts";
import { Snippet } from "./snippet.ts";
import { SnippetsPackage } from "./snippets-package.ts";
import { SshConfig } from "./ssh-config.ts";
import { TelnetConfig } from "./telnet-config.ts";

test("clones distinguish a move to another vault from a copy and from an edit", () => {
  const host = new Host({ local_id: 1, id: 2, ssh_config: { port: 1 } });
  const moved = host.clone({ encrypted_with: 5 }).clone({ label: "new", is_shared: true });
  assert.deepEqual(moved.changedFields, ["is_shared", "encrypted_with"]);
  moved.ssh_config!.port = 2;
  assert.deepEqual([host.ssh_config!.port, host.label, host.changedFields], [1, "", []]);
});

test("local paths are parsed as far as they are valid", () => {
  const cases = [
    ["host/12", "host", 12],
    ["12", null, 12],
    ["host/abc", "host", null],
    ["host/0", "host", null],
    ["a/b/7", "a", 7],
    [null, null, null],
  ] as const;
  for (const [path, entityType, localId] of cases)
    assert.deepEqual(parseLocalPath(path), { entityType, localId });
  assert.equal(new Host().entityLocalPath, "host/new");
});

test("a duplicated host keeps what it refers to and owns nothing that is stored", () => {
  const stored = { local_id: 1, id: 10 };
  const visible = { ...stored, is_visible: true, username: "admin" };
  const inline = { ...stored, is_visible: false, username: "root" };
  const host = new Host({
    ...stored,
    os_name: "debian",
    cloud_instance_id: "i-1",
    label: "db",
    tags: ["eu"],
    group: stored,
    ssh_config: {
      ...stored,
      identity: visible,
      startup_snippet: stored,
      proxy: { ...stored, identity: inline },
      host_chain: { ...stored, hosts_chain: [stored] },
    },
    telnet_config: { ...stored, identity: inline },
  });
  const copy = host.clone();
  copy.prepareForDuplicate();

  const { ssh_config: ssh, telnet_config: telnet } = copy;
  const owned = [copy, ssh, ssh?.proxy, ssh?.proxy?.identity, ssh?.host_chain, telnet, telnet?.identity];
  for (const record of owned)
    assert.deepEqual([record?.local_id, record?.id], [null, null], record?.entityName);
  const referred = [copy.group, ssh?.identity, ssh?.startup_snippet, ssh?.host_chain?.hosts_chain[0]];
  for (const record of referred) assert.deepEqual([record?.local_id, record?.id], [1, 10]);
  assert.deepEqual([copy.label, copy.tags, copy.os_name, copy.cloud_instance_id], ["db", ["eu"], "", null]);
  assert.equal(host.ssh_config?.proxy?.identity?.local_id, 1);
});

test("only settings without any value are empty, and only some can be reset", () => {
  assert.ok(new SshConfig({ local_id: 1, charset: "" }).isEmpty() && new TelnetConfig({ id: 1 }).isEmpty());
  assert.ok(!new SshConfig({ env_variables: [] }).isEmpty() && !new TelnetConfig({ port: 0 }).isEmpty());
  const config = new SshConfig({ port: 1, charset: "KOI8-R" });
  for (const name of ["port", "charset", "local_id"]) config.resetField(name);
  assert.deepEqual([config.port, config.charset], [null, "KOI8-R"]);
});

test("environment variables are read from a JSON object and from nothing else", () => {
  const text = SshConfig.stringifyEnvVariables([
    { name: "A", value: "1" },
    { name: "B", value: "" },
    { name: "A", value: "2" },
  ]);
  assert.equal(text, '{"A":"2","B":""}');
  assert.deepEqual(SshConfig.parseEnvVariables(text), [
    { name: "A", value: "2" },
    { name: "B", value: "" },
  ]);
  assert.deepEqual(SshConfig.parseEnvVariables('{"A":1}'), [{ name: "A", value: "" }]);
  for (const unreadable of ["", null, "{", "null", "[1]", "5", '"A"']) {
    assert.equal(SshConfig.parseEnvVariables(unreadable), null);
  }
});

test("proxies take the port of their type and are compared by what the host form shows", () => {
  const ports = [{}, { type: "socks" }, { port: 0 }].map((fields) => new Proxy(fields as object).port);
  assert.deepEqual(ports, [3128, 1080, 0]);
});

test("only an identity inside settings can be empty", () => {
  const inline = new Identity({ local_id: 1, is_visible: false, password: "" });
  assert.ok(inline.isEmpty() && !new Identity().isEmpty());
});

test("a host's connection path follows its effective chain", () => {
  const hosts = [{ local_id: 3, address: "bastion", connectionPath: [{ address: "older" }] }];
  const group = {
    ssh_config: { host_chain: { hosts_chain: [{ local_id: 3 }, { local_id: 4, address: "gone" }] } },
  };
  const host = withConnectionPath(new Host({ address: "db", group }), hosts);
  // Computing the path again does not make it longer.
  const again = withConnectionPath(host, hosts);
  assert.deepEqual(
    again.connectionPath.map(({ address }) => address),
    ["bastion", "gone", "db"],
  );
  assert.ok(again.connectionPath.every(({ connectionPath }) => connectionPath.length === 0));
  assert.deepEqual([again.getHostChainCount(), again.firstChain?.address], [2, "bastion"]);
  assert.deepEqual(withConnectionPath(host.clone({ group: null }), hosts).connectionPath, []);
});

test("a jump host is not reached through itself, nor through those behind it", () => {
  const chain = { hosts_chain: [{ local_id: 1, address: "outer" }, { local_id: 2, address: "inner" }, {}] };
  const group = { ssh_config: { host_chain: chain } };
  const pathOf = (local_id: number | null, address: string) =>
    withConnectionPath(new Host({ local_id, address, group }), []).connectionPath.map((hop) => hop.address);
  assert.deepEqual(pathOf(1, "outer"), ["outer"]);
  assert.deepEqual(pathOf(2, "inner"), ["outer", "inner"]);
  // A host that is not saved is none of the chain's, not even of one whose entry has been lost.
  for (const local_id of [3, null]) assert.deepEqual(pathOf(local_id, "db"), ["outer", "inner", "", "db"]);
});

test("group trees are walked level by level, and once, even in a loop", () => {
  const group = (local_id: number, parent?: number) =>
    new GroupWithChildren({ local_id, parent_group: parent ? { local_id: parent } : null });
  const groups = [
    group(4, 2),
    group(1),
    group(2, 1),
    group(3, 1),
    group(5),
    group(7, 6),
    group(6, 7),
    new GroupWithChildren(),
  ];
  const idsBelow = (local_id: number | null) =>
    getAllChildrenGroups({ local_id }, groups).map((found) => found.local_id);
  assert.deepEqual([idsBelow(1), idsBelow(6), idsBelow(9), idsBelow(null)], [[1, 2, 3, 4], [6, 7], [], []]);

  const hosts = [4, 1, 7].map((local_id) => new Host({ local_id, group: { local_id } }));
  const parents = new Map(groups.map(({ local_id, parent_group }) => [local_id!, parent_group?.local_id]));
  // Twice, since lists of an earlier call must not remain.
  for (const _ of [1, 2]) attachChildrenHosts(groups, [...hosts, new Host()], parents);
  const hostIds = groups.map(({ children_hosts }) => children_hosts.map(({ local_id }) => local_id));
  assert.deepEqual(hostIds, [[4], [4, 1], [4], [], [], [7], [7], []]);
});

test("a connection's history starts with the settings in effect", () => {
  const host = new Host({
    address: "a",
    encrypted_with: 3,
    group: { ssh_config: { identity: { username: "root" } } },
  });
  const sessionLogData = { name: "1.log", secretKey: "key" };
  const start = (connection: object) =>
    History.createFromConnection({ host, ...connection }, new Date("2024-05-01T12:00:00.750Z"));
  const cases: [object, number, string, boolean, string][] = [
    [{ protocol: "telnet" }, 23, "UNKNOWN", true, ""],
    [{ protocol: "ssh", errorMsg: "refused" }, 22, "LOG_CREATE_FAILED", false, "root"],
    [{ protocol: "ssh", errorMsg: "refused", sessionLogData }, 22, "WRITING", false, "root"],
  ];
  for (const [connection, port, status, active, username] of cases) {
    const history = start(connection);
    assert.deepEqual(
      [history.port, history.log_status, history.active, history.username],
      [port, status, active, username],
    );
    assert.deepEqual([history.connected_at, history.encrypted_with], [Date.UTC(2024, 4, 1, 12), 3]);
  }
});

test("port-forwarding rules are described in one line and only start when complete", () => {
  const host = { local_id: 1, label: "db" };
  const cases = [
    [{ pf_type: "Dynamic Rule", local_port: 0, host }, true, "SOCKS proxy on local port 0 through db"],
    [
      { pf_type: "Local Rule", local_port: 0, remote_port: 80, hostname: "web", host },
      true,
      "Local:0 → db → web:80",
    ],
    [
      { pf_type: "Remote Rule", local_port: 1, remote_port: 80, host },
      false,
      "Port 1 on db → This device → :80",
    ],
    [
      { pf_type: "Dynamic Rule", local_port: 1, host: { label: "new" } },
      false,
      "SOCKS proxy on local port 1 through new",
    ],
    [{ host }, false, "Unknown port forwarding type"],
  ] as const;
  for (const [fields, isValid, text] of cases) {
    const rule = new PortForwardingRule(fields);
    assert.deepEqual([rule.isValid, rule.displayLabel], [isValid, text]);
  }
});

test("lists show the most informative text of a record", () => {
  const snippet = new Snippet({ script: "\n  ls -la\npwd" });
  assert.deepEqual(
    [snippetPresenter.label(snippet), snippetPresenter.description(snippet)],
    ["  ls -la", ""],
  );
  assert.equal(snippetPresenter.description(snippet.clone({ label: "list" })), "  ls -la");
  const count = (snippets_count?: number) =>
    snippetsPackagePresenter.description(new SnippetsPackage({ snippets_count }));
  assert.deepEqual([count(), count(1), count(2)], ["0 snippets", "1 snippet", "2 snippets"]);
  const identity = new Identity({ username: "root", password: "x", hardware_key: {} });
  assert.deepEqual(
    [identityPresenter.label(identity), identityPresenter.description(identity)],
    ["root", "Auth password and key"],
  );
});

test("values that arrive as text are parsed as far as they are valid", () => {
  const exitCodes = [
    ["0", 0],
    ["127 failed", 127],
    [" -1", -1],
    ["", null],
    ["x", null],
    [3.5, 3.5],
    [null, null],
  ] as const;
  for (const [exit_code, expected] of exitCodes)
    assert.equal(new HistoryCommand({ exit_code }).exit_code, expected);
  const time = "2024-05-01T12:00:00";
  assert.equal(parseBackendTimeFormat(time).getTime(), Date.UTC(2024, 4, 1, 12));
  assert.equal(toBackendTimeFormat(new Date(`${time}.999Z`)), time);
  assert.equal(parseBackendTimeFormat(`${time}.250+02:00`).getTime(), Date.UTC(2024, 4, 1, 10) + 250);
});

test("the identity service knows hosts by their id and passkeys by their type", () => {
  const host = new Host({ address: "a", group: { ssh_config: { port: 2222 } } });
  assert.deepEqual(
    [getHostContextKey(host), getHostContextKey(host.clone({ local_id: 4 }))],
    ["addr:a:2222", "id:4"],
  );
  const typeOf = (public_key: string, rest = {}) => parsePasskeyToPasskeyMeta({ public_key, ...rest })?.type;
  assert.equal(typeOf("ssh-ed25519 AAAA", { biometric_type: "TOUCHID" }), "ECDSA-SK");
  assert.deepEqual(
    [typeOf("ssh-ed25519 A"), typeOf("ecdsa-sha2-nistp384 A"), typeOf("ssh-dss A")],
    ["ED25519", "ECDSA", undefined],
  );
});
