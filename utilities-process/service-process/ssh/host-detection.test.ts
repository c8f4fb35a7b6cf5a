import assert from "node:assert/strict";
import { test } from "node:test";
import { ExecAnalytics } from "#shared/connecting/exec-analytics.ts";
import { ExecRefusedError } from "#shared/connecting/exec-crash-risk.ts";
import { testConnection, testHost } from "#testing/ssh-connection.ts";
import { startSshDevice } from "#testing/ssh-device.ts";
import { openShell } from "#testing/test-shell.ts";
import { parseShellType } from "./remote-shell.ts";
import { makeSshProvider, startTestHost } from "./test-host.ts";

test("finds the system of a host by a script where its server does not name it", async (t) => {
  const { host } = await startTestHost(t, ["DebianBanner no"]);
  const provider = makeSshProvider(t);
  const detected = Promise.withResolvers<string | null>();
  const { connection } = testConnection(
    t,
    { ...host, os_name: "" },
    { onHostOSDetected: detected.resolve },
    { isDetectOSEnabled: true },
  );
  await openShell(provider, connection);
  assert.equal(await detected.promise, "debian");
});

test("leaves the only channel that a server allows to what the user opens", async (t) => {
  const { host, sshd } = await startTestHost(t, ["DebianBanner no", "MaxSessions 1"]);
  const provider = makeSshProvider(t);
  const unknown = { ...host, os_name: "" };
  const connect = () => {
    const detected = Promise.withResolvers<string | null>();
    const answers = { onHostOSDetected: detected.resolve };
    const fields = { isDetectOSEnabled: true, featureSet: ["ShellIntegration" as const] };
    return { ...testConnection(t, unknown, answers, fields), system: detected.promise };
  };

  const terminal = connect();
  const shell = await openShell(provider, terminal.connection);
  assert.equal(await terminal.system, null);
  shell.sendData("echo $((40 + 2)); exit\r");
  await shell.waitFor("42");
  await shell.done;

  const panel = connect();
  const files = Promise.withResolvers<{ end(): void }>();
  const over = provider.fs(panel.connection, { onReady: files.resolve, onFinished() {} });
  void over.then(() => files.reject(new Error(`No files: ${panel.ends}`)));
  const session = await files.promise;
  assert.equal(await panel.system, null);
  session.end();
  await over;

  // A Mosh session needs its channel for starting the server.
  const login = await provider.login(connect().connection);
  assert.equal((await login.exec("echo started")).data, "started\n");
  login.release();
  assert.deepEqual([terminal.ends, panel.ends], [["disconnected"], ["disconnected"]]);
  assert.ok(sshd.log.some((line) => line.includes("no more sessions")));
});

test("tells a shell from what the probe prints", () => {
  const outputs: [string, string, boolean][] = [
    ["vellmar:/bin/bash\n", "bash", true],
    ["Welcome!\r\nvellmar:/usr/bin/fish\r\n", "fish", true],
    ["vellmar:\r\n", "windows", true],
    ["vellmar:$SHELL\r\n", "windows", true],
    ["% Unknown command", "", false],
  ];
  for (const [output, name, echoSupported] of outputs) {
    assert.deepEqual(parseShellType(output), { name, echoSupported }, output);
  }
});

test("runs no command where that could end the session, and reports a refused one", async (t) => {
  const startDevice = async (ident: string) => (await startSshDevice(t, { ident })).port;
  const reports: unknown[] = [];
  const execAnalytics = new ExecAnalytics({ send: (...report) => reports.push(report) });
  const provider = makeSshProvider(t, { execAnalytics });

  const risky = testConnection(
    t,
    testHost(await startDevice("Cisco-1.25")),
    {},
    { featureSet: ["ShellIntegration"] },
  );
  const shell = await openShell(provider, risky.connection);
  await shell.waitFor("Router>");
  assert.deepEqual(shell.statuses, [{ type: "skipped" }]);
  await assert.rejects(provider.exec(risky.connection, "show version"), ExecRefusedError);
  assert.equal(risky.log.at(-1), "❗ Disabled exec call due to a risk of session crash.");
  assert.deepEqual([reports, risky.ends], [[], []]);

  const plain = testConnection(t, testHost(await startDevice("Box-1 of tin")));
  await assert.rejects(provider.exec(plain.connection, "show version"), { name: "ConnectionError", type: 2 });
  const report = { type: "EXEC_CHANNEL_OPEN_FAILED", softwareVersion: "Box-1", comment: "of tin" };
  assert.deepEqual(reports, [["exec-analytics", report]]);
  assert.deepEqual(plain.ends, ["disconnected"]);
});
