import assert from "node:assert/strict";
import { once } from "node:events";
import { type AddressInfo, createServer, type Socket } from "node:net";
import { type TestContext, test } from "node:test";
import { setImmediate } from "node:timers/promises";
import type { ConnectionDelegate } from "#shared/connecting/connection-delegate.ts";
import { ConnectionError } from "#shared/connecting/connection-error.ts";
import { ConnectionAborted } from "#shared/errors.ts";
import { testConnection, testHost } from "#testing/ssh-connection.ts";
import { type DeviceLine, startSshDevice } from "#testing/ssh-device.ts";
import { makeSshKey } from "#testing/sshd.ts";
import { openShell } from "#testing/test-shell.ts";
import { makeSshProvider, startTestHost, untilNobodyIsLoggedIn } from "./test-host.ts";

/** A server that accepts connections and then behaves as the test says. */
async function startStrangeServer(t: TestContext, greet: (socket: Socket) => void) {
  const server = createServer(greet).listen(0, "127.0.0.1");
  await once(server, "listening");
  t.after(() => server.close());
  return (server.address() as AddressInfo).port;
}

test("a cancelled login ends once, whichever question it is at", async (t) => {
  const { sshd, host } = await startTestHost(t);
  const silentPort = await startStrangeServer(t, (socket) => socket.on("error", () => {}));
  const locked = makeSshKey(t, "ed25519", "-N", "secret", "-a", "1").privateKey;
  const stranger = makeSshKey(t, "ed25519").privateKey;
  const provider = makeSshProvider(t);

  const cases: [
    label: string,
    host: Parameters<typeof testConnection>[1],
    question?: keyof ConnectionDelegate,
  ][] = [
    ["a server that says nothing", testHost(silentPort)],
    ["the host key", host, "hostVerifier"],
    ["the user's name", testHost(sshd.port, { identity: { username: "" } }), "askUserNecessaryFields"],
    [
      "a passphrase",
      testHost(sshd.port, { identity: { ssh_key: { private_key: locked } } }),
      "requestPassphrase",
    ],
    [
      "the way to log in",
      testHost(sshd.port, { identity: { ssh_key: { private_key: stranger } } }),
      "requestAuthMethod",
    ],
  ];
  for (const [label, host, question] of cases) {
    const asked = Promise.withResolvers<void>();
    const answer = () => {
      asked.resolve();
      return question === "askUserNecessaryFields" ? new Promise(() => {}) : undefined;
    };
    const { connection, ends } = testConnection(t, host, question ? { [question]: answer } : {});
    const shell = assert.rejects(openShell(provider, connection), label);
    const command = provider.exec(connection, "true");
    if (question) await asked.promise;
    connection.abort();
    await shell;
    await assert.rejects(command, ConnectionAborted, label);
    assert.deepEqual(ends, ["Forced to close by user"], label);
  }
  await untilNobodyIsLoggedIn(sshd);
});

test("an aborted session ends at once, with its commands", async (t) => {
  const { sshd, host } = await startTestHost(t);
  const provider = makeSshProvider(t);
  const { connection, ends } = testConnection(t, host);
  const open = await openShell(provider, connection);
  const command = provider.exec(connection, "sleep 60");
  connection.abort();
  await assert.rejects(command, ConnectionAborted);
  await open.done;
  assert.deepEqual([open.exitStatus, open.finished], [undefined, 1]);
  assert.deepEqual(ends, ["Forced to close by user"]);
  await untilNobodyIsLoggedIn(sshd);
});

test("requests for one connection share a login, which ends with the last of them", async (t) => {
  const { sshd, host } = await startTestHost(t);
  const provider = makeSshProvider(t);
  const { connection, ends } = testConnection(t, host);
  const [open, first] = await Promise.all([
    openShell(provider, connection),
    provider.exec(connection, "echo one"),
  ]);
  assert.equal(first.data, "one\n");
  assert.deepEqual(ends, []);
  open.sendData("exit\r");
  await open.done;
  assert.deepEqual(ends, ["disconnected"]);
  await untilNobodyIsLoggedIn(sshd);
  assert.equal(sshd.log.filter((line) => line.startsWith("Accepted publickey")).length, 1);
});

test("a shell's end is reported while a command of its connection continues", async (t) => {
  const { host } = await startTestHost(t);
  const provider = makeSshProvider(t);
  const { connection, ends } = testConnection(t, host);
  const open = await openShell(provider, connection);
  const command = provider.exec(connection, "read line; echo done");
  open.sendData("exit\r");
  await open.done;
  assert.deepEqual(ends, ["disconnected"]);
  assert.equal((await command).data, "done\n");
  assert.deepEqual(ends, ["disconnected"]);
});

test("only a shell that the user has ended lets its terminal close", async (t) => {
  const greeting =
    "ForceCommand echo 'This account is closed'; read line; [ \"$line\" ] || kill -9 $$; exit 1";
  const { host } = await startTestHost(t, [greeting]);
  const provider = makeSshProvider(t);
  const cases: [typed: string, end: string][] = [
    ["exit\r", "disconnected"],
    // The shell is killed.
    ["\r", "error: The server has ended the session"],
  ];
  for (const [typed, end] of cases) {
    const { connection, ends } = testConnection(t, host);
    const shell = await openShell(provider, connection);
    shell.sendData(typed);
    await shell.done;
    assert.deepEqual(ends, [end]);
    assert.match(shell.output, /closed/);
  }

  const refusing = await startTestHost(t, ["ForceCommand echo 'This account is closed'; exit 1"]);
  const { connection, ends } = testConnection(t, refusing.host);
  const shell = await openShell(provider, connection);
  await shell.done;
  assert.match(shell.output, /closed/);
  assert.deepEqual([ends, shell.exitStatus], [["error: The server has ended the session"], 1]);
});

test('"exit" also ends a session whose device then ends the whole connection, but a lost line is an error', async (t) => {
  const provider = makeSshProvider(t);
  const endings = {
    "is left": ({ client }: DeviceLine) => client.end(),
    "is cut": ({ socket }: DeviceLine) => socket.resetAndDestroy(),
  };
  const cases: [command: string, ending: keyof typeof endings, end: string][] = [
    ["exit", "is left", "disconnected"],
    ["reload", "is left", "error: The server has closed the connection"],
    ["exit", "is cut", "error: The connection was lost"],
  ];
  for (const [command, ending, end] of cases) {
    const device = await startSshDevice(t, { onCommand: (_command, line) => void endings[ending](line) });
    const { connection, ends } = testConnection(t, testHost(device.port));
    const shell = await openShell(provider, connection);
    await shell.waitFor("Router>");
    shell.sendData(`${command}\r`);
    await shell.done;
    assert.deepEqual(ends, [end], `${command}: the device ${ending}`);
  }
});

test("a shell that asks for a new password and then ends leaves its answer on the screen", async (t) => {
  const { host } = await startTestHost(t);
  const provider = makeSshProvider(t);
  const cases: [read: string, end: string][] = [
    ["stty -echo; echo asking; read answer; stty echo; echo", "error: The server has ended the session"],
    // A menu of which one item logs out.
    ["echo asking; read answer", "disconnected"],
  ];
  for (const [read, end] of cases) {
    const { connection, ends } = testConnection(t, host);
    const shell = await openShell(provider, connection);
    shell.sendData(`exec sh -c '${read}; echo updated'\r`);
    await shell.waitFor("asking\r\n");
    for (const key of "12\r") shell.sendData(key);
    await shell.done;
    assert.match(shell.output, /updated\r\n$/);
    assert.deepEqual([ends, shell.exitStatus], [[end], 0], read);
  }
});

test("a reconnect under the same id is not affected by the login that is closing", async (t) => {
  const { sshd, host } = await startTestHost(t);
  const provider = makeSshProvider(t);
  const old = testConnection(t, host);
  const open = await openShell(provider, old.connection);
  old.connection.abort();
  const next = testConnection(t, host, {}, { id: old.connection.id });
  const reopened = await openShell(provider, next.connection);
  await open.done;
  reopened.sendData("echo still $((40 + 2))\r");
  await reopened.waitFor("still 42");
  reopened.close();
  await reopened.done;
  assert.deepEqual([old.ends, next.ends], [["Forced to close by user"], ["disconnected"]]);
  await untilNobodyIsLoggedIn(sshd);
});

test("a lost connection is reported as an error, after all of the host's output", async (t) => {
  const { host } = await startTestHost(t);
  const provider = makeSshProvider(t);
  const { connection, ends, failures } = testConnection(t, host);
  const open = await openShell(provider, connection);
  const command = provider.exec(connection, "sleep 60");
  const files = Promise.withResolvers<unknown>();
  const fs = provider.fs(connection, { onReady: files.resolve, onFinished() {} });
  await files.promise;
  open.sendData(`echo last words; kill -9 $(ps -o ppid= -p $$)\r`);
  await open.done;
  await fs;
  await assert.rejects(command, ConnectionError);
  assert.match(open.output, /\rlast words/);
  assert.equal(ends.length, 1, String(ends));
  assert.match(ends[0]!, /^error: The /);
  assert.equal(failures[0]!.isLoginRefused, false);
});

test("a lost connection is also reported to requests that were still running after a shell had ended", async (t) => {
  const { host } = await startTestHost(t);
  const provider = makeSshProvider(t);
  const first = testConnection(t, host);
  const second = testConnection(t, host, {}, { id: first.connection.id });
  const [ended, lost] = await Promise.all([
    openShell(provider, first.connection),
    openShell(provider, second.connection),
  ]);
  ended.sendData("exit\r");
  await ended.done;
  assert.deepEqual(first.ends, ["disconnected"]);
  lost.sendData("kill -9 $(ps -o ppid= -p $$)\r");
  await lost.done;
  assert.match(second.ends.join(), /^error: The /);
});

test("a server that refuses, disconnects or sends rubbish only affects its own session", async (t) => {
  const { host } = await startTestHost(t);
  const provider = makeSshProvider(t);
  const other = testConnection(t, host);
  const open = await openShell(provider, other.connection);
  const closedPort = await startStrangeServer(t, (socket) => socket.destroy());
  const webPort = await startStrangeServer(t, (socket) => socket.end("HTTP/1.1 400 Bad Request\r\n\r\n"));
  const rubbishPort = await startStrangeServer(t, (socket) =>
    socket.on("error", () => {}).end(`SSH-2.0-Rubbish\r\n${"\0".repeat(70_000)}`),
  );
  const cases: [label: string, port: number][] = [
    ["hangs up", closedPort],
    ["speaks another protocol", webPort],
    ["talks rubbish", rubbishPort],
    ["nobody listens", 1],
  ];
  for (const [label, port] of cases) {
    const { connection, ends } = testConnection(t, testHost(port));
    await assert.rejects(provider.exec(connection, "true"), ConnectionError, label);
    assert.equal(ends.length, 1, label);
    assert.match(ends[0]!, /^error: [A-Z]/, label);
  }
  open.sendData("echo still $((40 + 2))\r");
  await open.waitFor("still 42");
});

test("a login that is cancelled at any moment ends once and leaves nothing", async (t) => {
  const { sshd, host } = await startTestHost(t, ["MaxStartups 100"]);
  const provider = makeSshProvider(t);
  await Promise.all(
    Array.from({ length: 30 }, async (_, attempt) => {
      const { connection, ends } = testConnection(t, host);
      const open = openShell(provider, connection).then(
        ({ done }) => done,
        () => {},
      );
      const command = provider.exec(connection, "sleep 60");
      setTimeout(() => connection.abort(), attempt * 10);
      await assert.rejects(command, ConnectionAborted);
      await open;
      assert.deepEqual(ends, ["Forced to close by user"], `after ${attempt * 10} ms`);
    }),
  );
  await untilNobodyIsLoggedIn(sshd);
});

test("a flood of unread output waits on the host, and other sessions are served meanwhile", async (t) => {
  const { host } = await startTestHost(t);
  const provider = makeSshProvider(t);
  const flooded = testConnection(t, host);
  const other = testConnection(t, host);
  let received = 0;
  const isFlooded = Promise.withResolvers<void>();
  void provider
    .shell(
      flooded.connection,
      { rows: 24, columns: 80, term: "xterm", reportSecret: "" },
      {
        onReady: (shell) => shell.sendData("yes\r"),
        onShellIntegrationStatus() {},
        onOutput(text) {
          received += text.length;
          if (received < 100_000) return undefined;
          isFlooded.resolve();
          return new Promise(() => {});
        },
        onExit() {},
        onFinished() {},
      },
    )
    .then(() => isFlooded.reject(new Error(`The session has ended before its flood: ${flooded.ends}`)));
  await isFlooded.promise;
  const before = received;
  for (let count = 0; count < 10; count++) {
    assert.equal((await provider.exec(other.connection, "echo here")).data, "here\n");
  }
  assert.ok(received - before < 100_000, `${received - before} characters came after the stop`);
  flooded.connection.abort();
  assert.deepEqual(flooded.ends, ["Forced to close by user"]);
});

test("a command that prints without end is ended, and its login goes on", async (t) => {
  const { host } = await startTestHost(t);
  const provider = makeSshProvider(t);
  const { connection, ends } = testConnection(t, host);
  const open = await openShell(provider, connection);
  const flood = provider.exec(connection, "yes");
  await assert.rejects(flood, { name: "ConnectionError", message: /printed more/ });
  open.sendData("echo still $((40 + 2))\r");
  await open.waitFor("still 42");
  assert.deepEqual(ends, []);
});

test("a silent host is given up when keepalives are on", async (t) => {
  const { host } = await startTestHost(t);
  const provider = makeSshProvider(t);
  // The test moves this clock, since a busy server may well take longer for its answers than a short interval allows.
  t.mock.timers.enable({ apis: ["setInterval"] });
  const keepaliveInterval = 30;
  const { connection, ends } = testConnection(t, host, {}, { keepaliveInterval });
  const shell = await openShell(provider, connection);
  shell.sendData("echo server=$(ps -o ppid= -p $$ | tr -d ' ')\r");
  const pid = Number(/server=(\d+)\r/.exec(await shell.waitFor(/server=\d+\r/))![1]);
  process.kill(pid, "SIGSTOP");
  t.after(() => process.kill(pid, "SIGKILL"));
  while (ends.length === 0) {
    t.mock.timers.tick(keepaliveInterval * 1000);
    await setImmediate();
  }
  await shell.done;
  assert.deepEqual(ends, ["error: The server does not answer"]);
});
