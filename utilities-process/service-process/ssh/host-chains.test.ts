import assert from "node:assert/strict";
import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { test } from "node:test";
import type { Init } from "#shared/records/base-entity.ts";
import { withConnectionPath } from "#shared/records/connection-path.ts";
import { Host, type HostFields } from "#shared/records/host.ts";
import {
  emptyKeyloomConnectionContext,
  getHostContextKey,
  type KeyloomConnectionContext,
} from "#shared/records/keyloom-context.ts";
import { startHttpProxy } from "#testing/http-proxy.ts";
import { ownUserName, testConnection, testHost } from "#testing/ssh-connection.ts";
import { openShell } from "#testing/test-shell.ts";
import { makeSshProvider, startTestHost, untilNobodyIsLoggedIn } from "./test-host.ts";

const withPath = (hops: Init<HostFields>[], target: Init<HostFields>) =>
  new Host({ ...target, connectionPath: [...hops, target].map((host) => new Host(host)) });

test("reaches a host through two others and a proxy, and leaves nobody logged in", async (t) => {
  const [first, second, target] = await Promise.all([startTestHost(t), startTestHost(t), startTestHost(t)]);
  const proxy = await startHttpProxy(t);
  const proxied = new Host(target.host);
  const identity = { username: "guest", password: "open" };
  const host = withPath([first.host, second.host], {
    ...proxied,
    ssh_config: {
      ...proxied.ssh_config,
      proxy: { hostname: "127.0.0.1", port: proxy.port, type: "http", identity },
    },
  });

  const provider = makeSshProvider(t);
  const servers: number[] = [];
  const stages: number[] = [];
  const { connection, ends } = testConnection(t, host, {
    hostVerifier(server, _result, _hash, _key, _type, answer) {
      servers.push(server.port);
      answer(true);
    },
    handleHostChainConnection: (stage) => stages.push(stage.port!),
  });
  const ports = [first, second, target].map(({ sshd }) => sshd.port);
  for (const _ of ["once", "again"]) {
    servers.length = 0;
    const open = await openShell(provider, connection);
    assert.deepEqual(servers, ports);
    open.sendData("echo $SSH_CONNECTION there\r");
    await open.waitFor(` ${target.sshd.port} there`);
    open.sendData("exit\r");
    await open.done;
  }
  assert.deepEqual(proxy.targets, Array(2).fill(`127.0.0.1:${target.sshd.port}`));
  assert.deepEqual(new Set(stages), new Set(ports));
  assert.deepEqual(ends, ["disconnected", "disconnected"]);
  for (const { sshd } of [first, second, target]) await untilNobodyIsLoggedIn(sshd);
});

test("a jump host whose own group leads through it is logged in to once", async (t) => {
  const { sshd, host } = await startTestHost(t);
  const bastion = { ...host, local_id: 1 };
  const group = { ssh_config: { host_chain: { hosts_chain: [bastion] } } };
  const servers: number[] = [];
  const { connection, ends } = testConnection(
    t,
    withConnectionPath(new Host({ ...bastion, group } as never), [bastion]),
    {
      hostVerifier(server, _result, _hash, _key, _type, answer) {
        servers.push(server.port);
        answer(true);
      },
    },
  );
  const { data } = await makeSshProvider(t).exec(connection, "echo there");
  assert.deepEqual([data, servers, ends], ["there\n", [sshd.port], ["disconnected"]]);
});

test("a login that a proxy refuses is not one to repeat", async (t) => {
  const http = await startHttpProxy(t);
  // This proxy asks for a password, and says that it is wrong.
  const socks = createServer((socket) => socket.resume().write(Buffer.of(5, 2, 1, 1))).listen(0, "127.0.0.1");
  await once(socks, "listening");
  t.after(() => socks.close());
  const provider = makeSshProvider(t);
  for (const [type, { port }] of [
    ["http", http],
    ["socks", socks.address() as AddressInfo],
  ] as const) {
    const proxy = { hostname: "127.0.0.1", port, type, identity: { username: "guest", password: "old" } };
    const { connection, failures } = testConnection(t, testHost(1, { proxy } as never));
    await assert.rejects(openShell(provider, connection));
    assert.match(failures[0]!.message, /^The proxy has refused/);
    assert.deepEqual([failures.length, failures[0]!.isLoginRefused], [1, true], type);
  }
});

test("a login that a proxy refuses is sent once for all hosts that are opened together", async (t) => {
  const proxy = await startHttpProxy(t);
  const provider = makeSshProvider(t);
  // Two proxies have just refused that of the test above, so a third one would not even get it.
  const identity = { username: "guest", password: "outdated" };
  const settings = { proxy: { hostname: "127.0.0.1", port: proxy.port, type: "http", identity } } as never;
  const attempts = Array.from({ length: 6 }, () => testConnection(t, testHost(1, settings)));
  const [first, ...others] = attempts.map(
    ({ connection }) =>
      () =>
        assert.rejects(openShell(provider, connection)),
  );
  // A window opens its terminals one after the other.
  await first!();
  await Promise.all(others.map((open) => open()));
  assert.equal(proxy.refusals, 1);
  for (const { failures } of attempts) assert.equal(failures[0]!.isLoginRefused, true);
});

test("hosts that are closed while they wait for a proxy's verdict hold up no others", async (t) => {
  const proxy = await startHttpProxy(t);
  proxy.deadPort = 2;
  const provider = makeSshProvider(t);
  const identity = { username: "guest", password: proxy.password };
  const settings = { proxy: { hostname: "127.0.0.1", port: proxy.port, type: "http", identity } } as never;
  // The others would go on after a while, anyway.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const [first, second, third] = [2, 2, 1].map((port) => {
    const { connection } = testConnection(t, testHost(port, settings));
    return { connection, failed: assert.rejects(openShell(provider, connection)) };
  });
  while (proxy.targets.length === 0) await new Promise(setImmediate);
  first!.connection.abort();
  second!.connection.abort();
  await third!.failed;
  assert.deepEqual(proxy.targets, ["127.0.0.1:2", "127.0.0.1:1"]);
});

test("a failure at any hop is reported once, and the hops before it are logged out", async (t) => {
  const [hop, target, closed] = await Promise.all([
    startTestHost(t),
    startTestHost(t),
    startTestHost(t, ["AllowTcpForwarding no"]),
  ]);
  const provider = makeSshProvider(t);
  const refused = {
    ...target.host,
    ssh_config: { port: target.sshd.port, identity: { username: ownUserName } },
  };
  const cases: [label: string, host: Host, end: RegExp, abort?: true][] = [
    ["the first hop", withPath([testHost(1)], target.host), /^error: Connection refused/],
    [
      "the host behind a hop",
      withPath([hop.host], testHost(1)),
      /^error: 127.0.0.1:1 can not be reached through .*: Connection refused$/,
    ],
    [
      "a hop that leads nowhere",
      withPath([closed.host], target.host),
      /server does not forward connections$/,
    ],
    ["a refused login", withPath([hop.host], refused), /^error: The server has refused/],
    ["a cancelled question", withPath([hop.host], refused), /^Forced to close by user/, true],
    [
      "a chain whose hosts are unknown",
      new Host({ ...target.host, ssh_config: { host_chain: { hosts_chain: [{ local_id: 1 }] } } } as never),
      /^error: The hosts on the way/,
    ],
  ];
  for (const [label, host, end, isAborted] of cases) {
    const { connection, ends } = testConnection(t, host, {
      requestAuthMethod: (_methods, answer) => (isAborted ? connection.abort() : answer({ method: "none" })),
    });
    await assert.rejects(openShell(provider, connection), label);
    assert.equal(ends.length, 1, `${label}: ${ends}`);
    assert.match(ends[0]!, end, label);
  }
  await untilNobodyIsLoggedIn(hop.sshd);
  await untilNobodyIsLoggedIn(target.sshd);
});

test("while a hop waits for a choice of passkeys, no earlier hop stays logged in", async (t) => {
  const [hop, target] = await Promise.all([startTestHost(t), startTestHost(t)]);
  const provider = makeSshProvider(t);
  const guarded = new Host(
    testHost(target.sshd.port, { identity: { username: ownUserName, keyloom_mode: "default" } }),
  );
  const context: KeyloomConnectionContext = {
    ...emptyKeyloomConnectionContext(),
    keyloomMode: "default",
    securityPasskeys: [{ passkey: { public_key: "on a security key" }, state: "to-use" }],
  };
  const asked = Promise.withResolvers<void>();
  const { connection, ends } = testConnection(
    t,
    withPath([hop.host, guarded], target.host),
    { chooseKeyloomSecurityPasskeys: () => asked.resolve() },
    { perHostKeyloomContexts: new Map([[getHostContextKey(guarded), context]]) },
  );
  await assert.rejects(openShell(provider, connection));
  await asked.promise;
  assert.deepEqual(ends, []);
  await untilNobodyIsLoggedIn(hop.sshd);
});
