import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { test } from "node:test";
import { setTimeout as delay } from "node:timers/promises";
import { readSessionLog } from "#native/libvellmar/session-log-reader.ts";
import { createSessionLogData } from "#shared/connecting/session-log-data.ts";
import { endWithTests } from "#testing/end-with-tests.ts";
import { processEnd } from "#testing/process-end.ts";
import { startServiceHost } from "#testing/service-host.ts";
import { testConnection, testHost } from "#testing/ssh-connection.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { openShell, type TestShell } from "#testing/test-shell.ts";
import { startTestHost, untilNobodyIsLoggedIn } from "./ssh/test-host.ts";

const local = { protocol: "local", shellPath: "/bin/bash" } as const;

test("output that is not consumed pauses the shell, not the host", async (t) => {
  const host = await startServiceHost(t);
  const memory = () =>
    Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${host.process.pid}/status`, "utf8"))![1]);
  const { client } = await host.connect();
  const { connection } = testConnection(t, {}, {}, local);
  let received = 0;
  const taken = Promise.withResolvers<void>();
  const stalled = Promise.withResolvers<void>();
  void client.shell(
    connection,
    { rows: 24, columns: 80, term: "xterm", reportSecret: "" },
    {
      onReady: (shell) => shell.sendData("exec head -c 20000000 /dev/zero | tr '\\0' x\r"),
      onShellIntegrationStatus() {},
      onOutput(text) {
        received += text.length;
        if (received > 900_000) stalled.resolve();
        return taken.promise;
      },
      onExit() {},
      onFinished: taken.resolve,
    },
  );
  await stalled.promise;
  const before = memory();

  const other = await openShell(client, testConnection(t, {}, {}, local).connection);
  for (let round = 0; round < 20; round++) {
    const since = other.output.length;
    other.sendData(`echo $((${round} * 1000))\r`);
    await other.waitFor(`${round * 1000}\r\n`, since);
  }
  assert.ok(received < 1_200_000, `${received} characters came unconfirmed`);
  assert.ok(memory() - before < 20_000, "the host's memory has grown");

  taken.resolve();
  while (received < 20_000_000) await delay(10);
});

test("the end of the output arrives even if its shell ended long before", async (t) => {
  const { client } = await (await startServiceHost(t)).connect();
  const { connection } = testConnection(t, {}, {}, local);
  let text = "";
  const taken = Promise.withResolvers<void>();
  const ended = Promise.withResolvers<number>();
  const done = client.shell(
    connection,
    { rows: 24, columns: 80, term: "xterm", reportSecret: "" },
    {
      // Output beyond the first million characters waits in the terminal's own buffer, so the shell can exit. That holds
      // 13 KB at least; with more to come, the shell would wait for ever.
      onReady: (shell) => shell.sendData("stty -echo; echo $((1000 + 1)) $$; printf %1010000d 7; exit\r"),
      onShellIntegrationStatus() {},
      onOutput(piece) {
        text += piece;
        const pid = /^1001 (\d+)\s/m.exec(text)?.[1];
        if (pid) ended.resolve(Number(pid));
        return taken.promise;
      },
      onExit() {},
      onFinished() {},
    },
  );
  await processEnd(await ended.promise);
  // Longer than an ended terminal is kept open for its reader.
  await delay(2000);
  taken.resolve();
  await done;
  assert.ok(text.includes(`${" ".repeat(100)}7`));
});

test("when the last client vanishes, everything that it ran ends with the host, and the log is complete", async (t) => {
  const { process: host, environment, connect } = await startServiceHost(t);
  const decisions = new Decisions();
  const { client, link } = await connect(decisions);
  const sessionLogData = createSessionLogData({ id: "a" });
  const { connection, ends } = testConnection(t, {}, {}, { ...local, sessionLogData });
  const shell = await openShell(client, connection);
  shell.sendData("trap '' HUP; echo $((1000 + 1)) $$\r");
  const pid = Number(/1001 (\d+)\s/.exec(await shell.waitFor(/1001 \d+\s/))![1]);
  await decisions.settle("keep", shell);
  const { sshd, host: server } = await startTestHost(t);
  const forwarding = Promise.withResolvers<void>();
  void client.portForwarding(
    testConnection(t, server).connection,
    { type: "local", port: 0, host: "127.0.0.1", hostPort: sshd.port },
    { onStarted: () => forwarding.resolve(), onStopped() {} },
  );
  await forwarding.promise;

  const exit = once(host, "exit");
  link.close();
  await shell.done;
  assert.deepEqual(ends, ["error: The process that ran this connection has ended."]);
  assert.deepEqual(await exit, [0, null]);
  await processEnd(pid);
  await untilNobodyIsLoggedIn(sshd);
  assert.ok((await readLog(environment.sessionLogsPath, sessionLogData)).startsWith(shell.output));
});

test("a host that dies ends each session and each command once", async (t) => {
  const { process: host, connect } = await startServiceHost(t);
  const decisions = new Decisions();
  const { client } = await connect(decisions);
  let logsFinished = 0;
  const { connection, ends } = testConnection(
    t,
    {},
    { onSessionLogFinishedWriting: () => void logsFinished++ },
    { ...local, sessionLogData: createSessionLogData({ id: "a" }) },
  );
  const other = testConnection(t, {}, {}, local);
  const shell = await openShell(client, connection);
  await decisions.settle("keep", shell);
  const otherShell = await openShell(client, other.connection);
  const command = client.exec(connection, "sleep 4");
  host.kill("SIGKILL");
  await assert.rejects(command, { name: "ConnectionError" });
  await Promise.all([shell.done, otherShell.done]);
  for (const one of [ends, other.ends]) {
    assert.deepEqual(one, ["error: The process that ran this connection has ended."]);
  }
  assert.equal(logsFinished, 1);
  const late = testConnection(t, {}, {}, local);
  await assert.rejects(openShell(client, late.connection));
  assert.equal(late.ends.length, 1);
});

test("a request that a host does not support is refused with a reason", async (t) => {
  const { client } = await (await startServiceHost(t)).connect();
  for (const protocol of ["telnet", "mosh"] as const) {
    const { connection, ends } = testConnection(t, {}, {}, { protocol });
    const message = `Exec is not supported for ${protocol} protocol`;
    await assert.rejects(client.exec(connection, "true"), { message });
    await client.fs(connection, { onReady() {}, onFinished() {} });
    assert.deepEqual(ends, [`error: FS is not supported for ${protocol} protocol`]);
  }
  const { connection, ends } = testConnection(t, {}, {}, { protocol: "stream" });
  await assert.rejects(openShell(client, connection));
  assert.deepEqual(ends, ["error: unsupported shell protocol"]);
});

test("a connection that is aborted at any moment ends once", async (t) => {
  const { client } = await (await startServiceHost(t)).connect();
  const before = testConnection(t, {}, {}, local);
  before.connection.abort();
  await assert.rejects(openShell(client, before.connection));
  assert.deepEqual(before.ends, ["disconnected"]);

  const during = testConnection(t, {}, {}, local);
  const shell = await openShell(client, during.connection);
  const command = client.exec(during.connection, "sleep 4");
  during.connection.abort();
  await assert.rejects(command, { name: "Aborted Connection" });
  await shell.done;
  assert.deepEqual(during.ends, ["disconnected"]);
  assert.equal(shell.finished, 1);
});

test("a recording is written only when it is kept, and a reconnect continues it", async (t) => {
  const { environment, connect } = await startServiceHost(t);
  const decisions = new Decisions();
  const { client } = await connect(decisions);
  let logsFinished = 0;
  const record = async (id: string, decision: "keep" | "discard" | "none") => {
    const sessionLogData = {
      ...createSessionLogData({ id }),
      secretKey: Buffer.alloc(32, 7).toString("base64"),
    };
    const { connection } = testConnection(
      t,
      {},
      { onSessionLogFinishedWriting: () => void logsFinished++ },
      { ...local, sessionLogData },
    );
    const shell = await openShell(client, connection);
    shell.sendData("echo $((1000 + 1))\r");
    await shell.waitFor("1001");
    if (decision !== "none") await decisions.settle(decision, shell);
    shell.sendData("exit\r");
    await shell.done;
    return { sessionLogData, output: shell.output };
  };

  const first = await record("kept", "keep");
  const second = await record("kept", "keep");
  assert.equal(
    await readLog(environment.sessionLogsPath, first.sessionLogData),
    first.output + second.output,
  );
  assert.equal(logsFinished, 2);
  for (const decision of ["discard", "none"] as const) {
    const { sessionLogData } = await record(decision, decision);
    await assert.rejects(readLog(environment.sessionLogsPath, sessionLogData), { code: "ENOENT" });
  }
  assert.equal(logsFinished, 2);
});

test("a distant host is reached by a name that has another address, too, to which there is no way", async (t) => {
  const names = join(temporaryFolder(t), "names");
  writeFileSync(names, "127.0.0.2 distant\n2001:db8::1 distant\n");
  Object.assign(process.env, { LD_PRELOAD: "libnss_wrapper.so", NSS_WRAPPER_HOSTS: names });
  const starting = startServiceHost(t);
  delete process.env.LD_PRELOAD;
  const { client } = await (await starting).connect();

  const script = join(import.meta.dirname, "../../testing/distant-port.py");
  const machine = endWithTests(spawn("/usr/bin/python3", [script], { stdio: ["ignore", "pipe", "inherit"] }));
  const lines = createInterface(machine.stdout!)[Symbol.asyncIterator]();
  const port = Number((await lines.next()).value);
  const { connection } = testConnection(t, { ...testHost(port), address: "distant" });
  await assert.rejects(client.exec(connection, "true"));
  assert.equal((await lines.next()).value, "reached");
});

/** Decides about the most recently started recording. */
class Decisions {
  #pending = Promise.withResolvers<"keep" | "discard">();

  wait() {
    this.#pending = Promise.withResolvers();
    return this.#pending.promise;
  }

  forget() {}

  /** Resolves once the host has received the decision. */
  async settle(decision: "keep" | "discard", shell: TestShell) {
    this.#pending.resolve(decision);
    await this.#pending.promise;
    await shell.getType();
  }
}

async function readLog(folder: string, { name, secretKey }: { name: string; secretKey: string }) {
  const log = readSessionLog({ path: join(folder, name), key: Buffer.from(secretKey, "base64") });
  return Buffer.concat(await Array.fromAsync(log)).toString();
}
