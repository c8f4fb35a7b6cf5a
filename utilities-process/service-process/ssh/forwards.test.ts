import assert from "node:assert/strict";
import { createHash, randomBytes } from "node:crypto";
import { subscribe, unsubscribe } from "node:diagnostics_channel";
import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { networkInterfaces } from "node:os";
import { type TestContext, test } from "node:test";
import { setImmediate } from "node:timers/promises";
import type { Connection } from "#shared/connecting/connection.ts";
import type { PortForwarding, PortForwardingHandle } from "#shared/connecting/service-provider.ts";
import { Host } from "#shared/records/host.ts";
import { freePort } from "#testing/free-port.ts";
import { pullCable } from "#testing/pull-cable.ts";
import { testConnection } from "#testing/ssh-connection.ts";
import { startTcpRelay } from "#testing/tcp-relay.ts";
import type { SshServiceProvider } from "./ssh-service-provider.ts";
import { makeSshProvider, startTestHost, untilNobodyIsLoggedIn } from "./test-host.ts";

const download = randomBytes(50_000_000);
const digest = (bytes: Buffer) => createHash("sha256").update(bytes).digest("hex");

/** Sends the download to every client that has said "go". */
async function startDownloads(
  t: TestContext,
  send: (to: Socket) => void = (to) => to.end(download),
): Promise<number> {
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    socket.on("error", () => {}).once("data", () => send(socket));
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  t.after(() => server.close());
  return (server.address() as AddressInfo).port;
}

/** Half-closes at once, as programs do that have nothing more to send. */
async function fetch(socket: Socket): Promise<Buffer> {
  const chunks: Buffer[] = [];
  socket.end("go");
  for await (const chunk of socket) chunks.push(chunk);
  return Buffer.concat(chunks);
}

/** Gathers the sockets that this process accepts on a port from now on. */
function gatherSockets(t: TestContext, port: number): Socket[] {
  const sockets: Socket[] = [];
  const notice = (message: unknown) => {
    const { socket } = message as { socket: Socket };
    if (socket.localPort === port) sockets.push(socket);
  };
  subscribe("net.server.socket", notice);
  t.after(() => unsubscribe("net.server.socket", notice));
  return sockets;
}

async function open(provider: SshServiceProvider, connection: Connection, rule: PortForwarding) {
  const started = Promise.withResolvers<PortForwardingHandle | undefined>();
  const events: string[] = [];
  const done = provider.portForwarding(connection, rule, {
    onStarted: started.resolve,
    onStopped: () => events.push("stopped"),
  });
  void done.then(() => started.resolve(undefined));
  return { handle: await started.promise, events, done };
}

/** Not every machine has the one of IPv6. */
const loopbackAddresses = Object.values(networkInterfaces())
  .flatMap((addresses) => addresses ?? [])
  .filter(({ internal, scopeid }) => internal && !scopeid)
  .map(({ address }) => address);

/** A port on the server's side is closed a moment after the login has ended. */
async function untilNobodyListens(port: number, address = "127.0.0.1") {
  for (let isOpen = true; isOpen; ) {
    const socket = connect(port, address);
    isOpen = await once(socket, "connect").then(
      () => true,
      () => false,
    );
    socket.destroy();
  }
}

/** Sends a SOCKS client's greeting, and returns the socket once the proxy has accepted it. */
async function throughSocks(port: number, greeting: number[][], answerLength: number): Promise<Socket> {
  const socket = connect(port, "127.0.0.1");
  for (const message of greeting) socket.write(Buffer.from(message));
  for (let received = 0; received < answerLength; ) {
    await once(socket, "readable");
    received += (socket.read() as Buffer | null)?.length ?? 0;
  }
  return socket;
}

test("local, remote and dynamic forwards carry a large download whole", async (t) => {
  const { sshd, host } = await startTestHost(t);
  const provider = makeSshProvider(t);
  const target = await startDownloads(t);
  const [high, low] = [target >> 8, target & 0xff];
  const name = [..."localhost"].map((letter) => letter.charCodeAt(0));
  const addresses = {
    "a name": [3, name.length, ...name],
    IPv4: [1, 127, 0, 0, 1],
    IPv6: [4, ...Array(10).fill(0), 255, 255, 127, 0, 0, 1],
  };
  const direct = async (port: number) => connect({ port, host: "127.0.0.1", allowHalfOpen: true });
  const cases: [label: string, Partial<PortForwarding>, (port: number) => Promise<Socket>][] = [
    ["local", { type: "local", bindAddress: "  ", port: 0 }, direct],
    ["local on all addresses", { type: "local", bindAddress: "*", port: 0 }, direct],
    ...loopbackAddresses.map((host): (typeof cases)[number] => [
      `local on localhost, reached at ${host}`,
      { type: "local", bindAddress: "localhost", port: 0 },
      async (port) => connect({ port, host, allowHalfOpen: true }),
    ]),
    ["remote", { type: "remote", port: 0 }, direct],
    ...Object.entries(addresses).map(([kind, address]): (typeof cases)[number] => [
      `SOCKS 5 with ${kind}`,
      { type: "dynamic", port: 0 },
      (port) =>
        throughSocks(
          port,
          [
            [5, 1, 0],
            [5, 1, 0, ...address, high, low],
          ],
          12,
        ),
    ]),
    [
      "SOCKS 4",
      { type: "dynamic", port: 0 },
      (port) => throughSocks(port, [[4, 1, high, low, 127, 0, 0, 1, 0]], 8),
    ],
  ];
  for (const [label, rule, dial] of cases) {
    const { connection, ends } = testConnection(t, host);
    const { handle, events, done } = await open(provider, connection, {
      host: " 127.0.0.1 ",
      hostPort: target,
      ...rule,
    } as PortForwarding);
    const expected = rule.bindAddress === "*" ? ["::", "0.0.0.0"] : ["127.0.0.1"];
    assert.ok(expected.includes(handle!.getBindAddress()), label);
    const copies = await Promise.all([1, 2].map(async () => fetch(await dial(handle!.getBindPort()))));
    for (const copy of copies) assert.equal(digest(copy), digest(download), label);
    handle!.close();
    await done;
    assert.deepEqual([events, ends], [["stopped"], ["disconnected"]], label);
    for (const address of loopbackAddresses) await untilNobodyListens(handle!.getBindPort(), address);
  }
  await untilNobodyIsLoggedIn(sshd);
});

test("a slow client gets the end of its download, too", async (t) => {
  const { host } = await startTestHost(t);
  const provider = makeSshProvider(t);
  const sending = Promise.withResolvers<Socket>();
  const hostPort = await startDownloads(t, sending.resolve);
  const { connection } = testConnection(t, host);
  const rule: PortForwarding = { type: "local", port: 0, host: "127.0.0.1", hostPort };
  const { handle } = await open(provider, connection, rule);
  const port = handle!.getBindPort();
  const sockets = gatherSockets(t, port);

  const client = connect({ port, host: "127.0.0.1", allowHalfOpen: true });
  client.end("go");
  const sender = await sending.promise;
  const [forwarding] = sockets;
  const sent: Buffer[] = [];
  // Until the system takes no more for this client, so that the last piece still waits in the forward.
  while (forwarding!.writableLength === 0) {
    sent.push(randomBytes(20_000));
    sender.write(sent.at(-1)!);
    while (forwarding!.bytesWritten < sent.length * 20_000) await setImmediate();
  }
  sender.end();
  while (!forwarding!.writableEnded) await setImmediate();
  const received = Buffer.concat(await client.toArray());
  assert.equal(digest(received), digest(Buffer.concat(sent)));
});

test("a forward that cannot start reports why; one whose target is unreachable closes the connection", async (t) => {
  const { host } = await startTestHost(t);
  const provider = makeSshProvider(t);
  const taken = await startDownloads(t);
  // Another program may have only the second address of "localhost".
  const takenAtSecond: number[] = [];
  if (loopbackAddresses.includes("::1")) {
    const other = createServer().listen(0, "::1");
    await once(other, "listening");
    t.after(() => other.close());
    takenAtSecond.push((other.address() as AddressInfo).port);
  }
  const isTaken = /^error: Port \d+ is already in use/;
  const rules: [PortForwarding, RegExp][] = [
    [{ type: "local", port: taken, host: "127.0.0.1", hostPort: 1 }, isTaken],
    [{ type: "remote", port: taken, host: "127.0.0.1", hostPort: 1 }, /^error: The server can not listen/],
    ...takenAtSecond.map((port): (typeof rules)[number] => [
      { type: "local", bindAddress: "localhost", port, host: "127.0.0.1", hostPort: 1 },
      isTaken,
    ]),
    [{ type: "sideways" as "local", port: 0 }, /^error: Unsupported type of port forwarding: sideways/],
  ];
  for (const [rule, end] of rules) {
    const { connection, ends } = testConnection(t, host);
    const { handle, done } = await open(provider, connection, rule);
    assert.equal(handle, undefined);
    await done;
    assert.equal(ends.length, 1);
    assert.match(ends[0]!, end);
    if (rule.bindAddress) await untilNobodyListens(rule.port);
  }

  const { connection } = testConnection(t, host);
  const { handle } = await open(provider, connection, {
    type: "local",
    port: 0,
    host: "127.0.0.1",
    hostPort: await freePort(),
  });
  const socket = connect(handle!.getBindPort(), "127.0.0.1").on("error", () => {});
  await once(socket, "close");
  connection.abort();
  await untilNobodyListens(handle!.getBindPort());
});

test("a SOCKS client that asks for what the proxy cannot do is refused and let go", async (t) => {
  const { host } = await startTestHost(t);
  const { handle } = await open(makeSshProvider(t), testConnection(t, host).connection, {
    type: "dynamic",
    port: 0,
  });
  const port = handle!.getBindPort();
  const sockets = gatherSockets(t, port);
  const requests = {
    "to listen": [5, 2, 0, 1, 127, 0, 0, 1, 0, 80],
    "an unknown kind of address": [5, 1, 0, 9, 0],
  };
  for (const [wish, request] of Object.entries(requests)) {
    const socket = connect(port, "127.0.0.1");
    socket.write(Buffer.from([5, 1, 0, ...request, ...Buffer.from("and more")]));
    assert.deepEqual([...Buffer.concat(await socket.toArray())].slice(0, 4), [5, 0, 5, 5], wish);
  }
  assert.equal(sockets.length, 2);
  while (!sockets.every(({ closed }) => closed)) await setImmediate();
});

test("a host is reached through a SOCKS proxy, here the end of another forward", async (t) => {
  const { sshd, host } = await startTestHost(t);
  const provider = makeSshProvider(t);
  const way = testConnection(t, host);
  const { handle } = await open(provider, way.connection, { type: "dynamic", port: 0 });
  const proxy = { hostname: "127.0.0.1", port: handle!.getBindPort(), type: "socks" };
  const { connection, ends } = testConnection(t, {
    ...host,
    ssh_config: { ...host.ssh_config, proxy },
  } as never);
  const { data } = await provider.exec(connection, "echo $SSH_CONNECTION");
  assert.match(data, new RegExp(` ${sshd.port}\n$`));
  assert.deepEqual(ends, ["disconnected"]);
});

test("files and forwards give up a line that has died, while a session behind a jump host waits for its own", async (t) => {
  const provider = makeSshProvider(t);
  const [jumpHost, target] = await Promise.all([startTestHost(t), startTestHost(t)]);
  const { port } = await startTcpRelay(t, jumpHost.sshd.port);
  const lines = gatherSockets(t, port);
  const first = new Host({
    ...jumpHost.host,
    ssh_config: { ...jumpHost.host.ssh_config, port },
  } as never);
  const behind = new Host({
    ...target.host,
    connectionPath: [first, new Host(target.host)],
  } as never);
  t.mock.timers.enable({ apis: ["setInterval"] });
  const session = await provider.login(testConnection(t, behind).connection);
  const [forwarding, browsing] = [testConnection(t, first), testConnection(t, first)];
  const rule = { type: "local", port: 0, host: "127.0.0.1", hostPort: target.sshd.port } as const;
  const { handle, done: forwarded } = await open(provider, forwarding.connection, rule);
  const client = connect(handle!.getBindPort(), "127.0.0.1")
    .on("error", () => {})
    .resume();
  const closed = once(client, "close");
  const ready = Promise.withResolvers<unknown>();
  const browsed = provider.fs(browsing.connection, { onReady: ready.resolve, onFinished() {} });
  await ready.promise;

  const [plugIn] = lines.map((line) => pullCable(t, line));
  const answer = session.exec("echo back");
  for (let minute = 1; minute <= 4; minute++) {
    assert.deepEqual([...forwarding.ends, ...browsing.ends], []);
    t.mock.timers.tick(60_000);
    await setImmediate();
  }
  await Promise.all([closed, forwarded, browsed]);
  const silence = "error: The server does not answer";
  assert.deepEqual([forwarding.ends, browsing.ends], [[silence], [silence]]);
  plugIn!();
  assert.equal((await answer).data, "back\n");
});

test("a forward whose upload holds up the answers to keepalives goes on while anything arrives", async (t) => {
  const provider = makeSshProvider(t);
  const { sshd, host } = await startTestHost(t);
  const { port } = await startTcpRelay(t, sshd.port);
  const lines = gatherSockets(t, port);
  const target = createServer().listen(0, "127.0.0.1");
  await once(target, "listening");
  t.after(() => target.close());
  t.mock.timers.enable({ apis: ["setInterval"] });
  const { connection, ends } = testConnection(t, { ...host, ssh_config: { ...host.ssh_config, port } });
  const hostPort = (target.address() as AddressInfo).port;
  const rule = { type: "local", port: 0, host: "127.0.0.1", hostPort } as const;
  const { handle } = await open(provider, connection, rule);
  const client = connect(handle!.getBindPort(), "127.0.0.1").on("error", () => {});
  const [sender] = (await once(target, "connection")) as [Socket];

  lines[0]!.pause();
  for (let minute = 1; minute <= 5; minute++) {
    sender.write("more");
    await Promise.race([once(client, "data"), once(client, "close")]);
    t.mock.timers.tick(60_000);
    await setImmediate();
  }
  assert.deepEqual(ends, []);
  assert.equal(client.destroyed, false);
});
