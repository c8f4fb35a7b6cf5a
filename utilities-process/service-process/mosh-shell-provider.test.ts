/*
 * Tests Mosh sessions from login to end against a test SSH host, through a service host and a
 * client. The tests cover the ways a session can end: by the user, by an abort, by the server or
 * before it has begun. Several read the server's process number from the shell, so that they can
 * signal that process or wait until it is gone. The recorded `ends` must hold exactly one entry
 * each time.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { PortForwardingHandle } from "#shared/connecting/service-provider.ts";
import { processEnd } from "#testing/process-end.ts";
import { startServiceHost } from "#testing/service-host.ts";
import { testConnection } from "#testing/ssh-connection.ts";
import { openShell } from "#testing/test-shell.ts";
import { startTestHost } from "./ssh/test-host.ts";

/**
 * `mosh_server_command` is empty by default; some tests replace it to control what the host
 * answers.
 */
async function startHost(t: TestContext, mosh_server_command = "") {
  const { sshd, host } = await startTestHost(t);
  return { sshd, host: { ...host, ssh_config: { ...host.ssh_config, mosh_server_command } } };
}

test("Mosh starts its server by itself, takes part in the SSH login and leaves nothing behind", async (t) => {
  const { sshd, host } = await startHost(t);
  const { client } = await (await startServiceHost(t)).connect();
  const { connection, ends } = testConnection(t, host, {}, { protocol: "mosh" });
  const shell = await openShell(client, connection);
  // The shell works out 42, so the echo of the typed line cannot match. `$PPID` is the parent of
  // the shell, which is the Mosh server.
  shell.sendData("echo $((6 * 7)) $PPID\r");
  // The `\D` at the end makes sure that the number has arrived in full.
  const server = Number(/42 (\d+)\D/.exec(await shell.waitFor(/42 \d+\D/))![1]);

  // Commands for the running session need no login of their own.
  assert.equal((await client.exec(connection.clone({ protocol: "ssh" }), "echo hi")).data.trim(), "hi");
  // Still one login after both the session and the command, so the command has shared the
  // session's connection.
  assert.equal(sshd.log.filter((line) => line.startsWith("Accepted publickey")).length, 1);

  shell.sendData("exit\r");
  await shell.done;
  assert.deepEqual(ends, ["disconnected"]);
  // The end of the session on this side does not prove that the server's process is gone, so that
  // is awaited separately.
  await processEnd(server);
});

test("a Mosh session goes straight to its host, also where the login took a proxy", async (t) => {
  const { host } = await startHost(t);
  const { client } = await (await startServiceHost(t)).connect();
  const proxyPort = new Promise<number>((resolve) => {
    const onStarted = (forwarding: PortForwardingHandle) => resolve(forwarding.getBindPort());
    // Port 0 lets the system choose a free one, which is known only once the forwarding has
    // started.
    const rule = { type: "dynamic", port: 0, bindAddress: "127.0.0.2" } as const;
    // Not awaited, because the forwarding has to stay open as the proxy while the rest of the test
    // runs.
    void client.portForwarding(testConnection(t, host).connection, rule, { onStarted, onStopped() {} });
  });
  const proxy = { hostname: "127.0.0.2", port: await proxyPort, type: "socks" };
  const proxied = { ...host, ssh_config: { ...host.ssh_config, proxy } } as never;
  const { connection, ends } = testConnection(t, proxied, {}, { protocol: "mosh" });
  const shell = await openShell(client, connection);
  shell.sendData("echo $((6 * 7)); exit\r");
  await shell.waitFor("42");
  await shell.done;
  assert.deepEqual(ends, ["disconnected"]);
});

test("a Mosh session that is cancelled ends its server, too", async (t) => {
  const { host } = await startHost(t);
  const { client } = await (await startServiceHost(t)).connect();
  const { connection, ends } = testConnection(t, host, {}, { protocol: "mosh" });
  const shell = await openShell(client, connection);
  shell.sendData("echo $((6 * 7)) $PPID\r");
  const server = Number(/42 (\d+)\D/.exec(await shell.waitFor(/42 \d+\D/))![1]);
  // Nothing was typed to end the shell, so only the abort can make the server go away.
  connection.abort();
  await shell.done;
  assert.deepEqual(ends, ["disconnected"]);
  await processEnd(server);
});

test("a Mosh session ends with its user's command to quit, but not with a host that is shut down", async (t) => {
  const { host } = await startHost(t);
  const { client } = await (await startServiceHost(t)).connect();
  // On SIGTERM the server can still tell the client that it is ending. SIGKILL leaves it no chance
  // to, so the session stays until the user types Ctrl+^ and a full stop.
  const cases = [
    { signal: "SIGTERM", keys: "", end: /^error: The server has ended the session$/ },
    // The client gives the host up only after a while.
    { signal: "SIGKILL", keys: "\x1e.", end: /^disconnected$/ },
  ] as const;
  for (const { signal, keys, end } of cases) {
    const { connection, ends } = testConnection(t, host, {}, { protocol: "mosh" });
    const shell = await openShell(client, connection);
    shell.sendData("echo $((6 * 7)) $PPID\r");
    process.kill(Number(/42 (\d+)\D/.exec(await shell.waitFor(/42 \d+\D/))![1]), signal);
    // Sent one at a time, as if typed.
    for (const key of keys) shell.sendData(key);
    await shell.done;
    assert.equal(ends.length, 1);
    assert.match(ends[0]!, end);
  }
});

test("a Mosh session whose shell has ended by itself keeps its text", async (t) => {
  // The server runs `echo` in place of a shell, so the session ends at once and without any input.
  const { host } = await startHost(t, "mosh-server new -l LC_ALL=C.UTF-8 -- echo Closed for today");
  const { client } = await (await startServiceHost(t)).connect();
  const { connection, ends } = testConnection(t, host, {}, { protocol: "mosh" });
  const shell = await openShell(client, connection);
  await shell.done;
  assert.match(shell.output, /Closed for today/);
  assert.deepEqual(ends, ["error: The server has ended the session"]);
});

test("a Mosh server that does not start is reported once", async (t) => {
  const { client } = await (await startServiceHost(t)).connect();
  // The first command prints no connect line, so its own text becomes the message. The second
  // prints one with a port but without the key that must follow it.
  for (const [command, end] of [
    ["echo no such thing; exit 127", /^error: no such thing/],
    ["echo MOSH CONNECT 60001", /invalid mosh command output$/],
  ] as const) {
    const { host } = await startHost(t, command);
    const { connection, ends } = testConnection(t, host, {}, { protocol: "mosh" });
    await assert.rejects(openShell(client, connection));
    // The start fails in one place but could be noticed in several; the user must see one message
    // only.
    assert.equal(ends.length, 1);
    assert.match(ends[0]!, end);
  }
});

test("refusing the host key cancels the Mosh session", async (t) => {
  const { host } = await startHost(t);
  const { client } = await (await startServiceHost(t)).connect();
  // The sixth argument is the callback that takes the answer, and false refuses the key.
  const refuse = { hostVerifier: (...args: unknown[]) => (args[5] as (is: boolean) => void)(false) };
  const { connection, ends } = testConnection(t, host, refuse, { protocol: "mosh" });
  await assert.rejects(openShell(client, connection));
  assert.deepEqual(ends, ["Forced to close by user"]);
});
