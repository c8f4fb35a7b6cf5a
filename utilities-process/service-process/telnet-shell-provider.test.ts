import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { chmodSync, writeFileSync } from "node:fs";
import { type AddressInfo, createServer, type Socket } from "node:net";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { readSessionLog } from "#native/libvellmar/session-log-reader.ts";
import type { Connection } from "#shared/connecting/connection.ts";
import { createSessionLogData } from "#shared/connecting/session-log-data.ts";
import { freePort } from "#testing/free-port.ts";
import { startServiceHost } from "#testing/service-host.ts";
import { testConnection } from "#testing/ssh-connection.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { openShell, type TestShell } from "#testing/test-shell.ts";

const UP = "\x1b[A";

/** Serves a port, and returns the host record that reaches it with the credentials ada and secret. */
async function startServer(t: TestContext, onConnection: (socket: Socket) => void, settings = {}) {
  const server = createServer(onConnection).listen(0, "127.0.0.1");
  await once(server, "listening");
  t.after(() => server.close());
  const { port } = server.address() as AddressInfo;
  const identity = { username: "ada", password: "secret" };
  return { address: "127.0.0.1", telnet_config: { port, identity, ...settings } };
}

test("a stored login is given once to a real Telnet server", async (t) => {
  const login = join(temporaryFolder(t), "login");
  // The server may swallow what is printed just before the end.
  const script = `#!/bin/sh
    echo 'Last login: ' yesterday
    printf 'login: '; read name
    printf 'Password: '; stty -echo; read password; stty echo
    echo "<$name $password $TERM>"
    printf 'login: '; read again
    trap 'echo Interrupted' INT
    echo "again $again $(stty size)"; read size; stty size; echo ready
    read interrupted; read end`;
  writeFileSync(login, script);
  chmodSync(login, 0o700);
  const host = await startServer(t, (socket) => {
    const telnetd = spawn("/usr/sbin/telnetd", ["-E", login], { stdio: [socket, socket, "inherit"] });
    t.after(() => telnetd.kill());
    socket.destroy();
  });
  const { client } = await (await startServiceHost(t)).connect();
  const { connection, ends } = testConnection(t, host, {}, { protocol: "telnet" });
  const shell = await openShell(client, connection, { columns: 91, rows: 31 });

  await shell.waitFor(/<ada secret xterm-256color>[\s\S]*login: $/i);
  shell.sendData("typed\r");
  await shell.waitFor("again typed 31 91");
  shell.sendSize(70, 20);
  shell.sendData("\r");
  await shell.waitFor("20 70\r\nready\r\n");
  shell.sendData("\x03");
  // The server drops what it was about to print, and marks the place with urgent data.
  await shell.waitFor("Interrupted\r\n");
  assert.match(shell.output, /ready\r\n\^CInterrupted\r\n$/);
  shell.sendData("exit\r");
  await shell.done;
  assert.deepEqual(ends, ["disconnected"]);
});

test("text in another charset reaches the screen and the log", async (t) => {
  const host = await startServer(
    t,
    (socket) => {
      socket.write(Buffer.from("gr\xfc\xdf dich\r\n", "latin1"));
      socket.on("data", (typed) => socket.end(typed));
    },
    { charset: "ISO-8859-1" },
  );
  const { environment, connect } = await startServiceHost(t);
  const decisions = [Promise.resolve("keep" as const)];
  const { client } = await connect({
    wait: () => decisions.shift() ?? new Promise(() => {}),
    forget() {},
  });
  let logsFinished = 0;
  const { connection } = testConnection(
    t,
    host,
    { onSessionLogFinishedWriting: () => void logsFinished++ },
    { protocol: "telnet", sessionLogData: createSessionLogData({ id: "telnet" }) },
  );
  const shell = await openShell(client, connection);
  await shell.waitFor("grüß dich");
  shell.sendData("ä\r");
  await shell.done;
  assert.match(shell.output, /ä\r\n$/);
  assert.equal(logsFinished, 1);
  const { name, secretKey } = connection.sessionLogData!;
  const log = readSessionLog({
    path: join(environment.sessionLogsPath, name),
    key: Buffer.from(secretKey, "base64"),
  });
  assert.equal(Buffer.concat(await Array.fromAsync(log)).toString(), shell.output);
});

test("each way in which a Telnet session ends is reported once, and can be told from the others", async (t) => {
  const { client } = await (await startServiceHost(t)).connect();
  const silent = await startServer(t, () => {});
  const busy = await startServer(t, (socket) => socket.end("All lines are busy\r\n"));
  // This server ends at the first line, and recalls the last command when the user presses Up.
  const obeying = await startServer(t, (socket) => {
    socket.write("router>ls");
    socket.on("data", (keys) => {
      const typed = keys.toString();
      if (typed.includes("\r")) socket.end("\r\nClosed\r\n");
      else socket.write(typed === UP ? "\b\bexit" : typed);
    });
  });
  const resetting = await startServer(t, (socket) => socket.once("data", () => socket.resetAndDestroy()));
  const cases = [
    { host: busy, end: /^error: The server has ended the session$/ },
    { host: obeying, act: (shell: TestShell) => shell.sendData("exit\r"), end: /^disconnected$/ },
    {
      host: obeying,
      async act(shell: TestShell) {
        shell.sendData(UP);
        await shell.waitFor("exit");
        shell.sendData("\r");
      },
      end: /^disconnected$/,
    },
    {
      host: obeying,
      act: (shell: TestShell) => shell.sendData("wrong password\r"),
      end: /^error: The server has ended the session$/,
    },
    {
      host: resetting,
      act: (shell: TestShell) => shell.sendData("x"),
      end: /^error: The connection was lost$/,
    },
    { host: silent, act: (shell: TestShell) => shell.close(), end: /^disconnected$/ },
    {
      host: silent,
      act: (_: TestShell, connection: Connection) => connection.abort(),
      end: /^Forced to close by user$/,
    },
  ];
  for (const { host, act, end } of cases) {
    const { connection, ends } = testConnection(t, host, {}, { protocol: "telnet" });
    const shell = await openShell(client, connection);
    await act?.(shell, connection);
    await shell.done;
    assert.equal(shell.finished, 1);
    assert.equal(ends.length, 1);
    assert.match(ends[0]!, end);
  }

  const unreachable = { address: "127.0.0.1", telnet_config: { port: await freePort() } };
  const badCharset = { address: "127.0.0.1", telnet_config: { port: 1, charset: "Klingon" } };
  for (const [host, end] of [
    [unreachable, /^error: Connection refused$/],
    [badCharset, /^error: Charset "Klingon" is not supported$/],
  ] as const) {
    const { connection, ends } = testConnection(t, host, {}, { protocol: "telnet" });
    await assert.rejects(openShell(client, connection));
    assert.match(ends.join(), end);
  }
});
