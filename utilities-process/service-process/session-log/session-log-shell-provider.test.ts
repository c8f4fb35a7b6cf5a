import assert from "node:assert/strict";
import { mkdirSync, readdirSync, readFileSync, readlinkSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { FRAME_TEXT_BYTES } from "#native/libvellmar/session-log-format.ts";
import { Connection } from "#shared/connecting/connection.ts";
import type { ConnectionDelegate } from "#shared/connecting/connection-delegate.ts";
import { extendDelegate, inertDelegate } from "#shared/connecting/connection-delegates.ts";
import type { Shell } from "#shared/connecting/service-provider.ts";
import { createSessionLogData, type SessionLogData } from "#shared/connecting/session-log-data.ts";
import { crashReporting } from "#shared/logger/logger.ts";
import { attempt } from "#shared/result.ts";
import { HIDE_CURSOR } from "#shared/terminal/control-sequences.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { appendRecording, megabytes } from "#testing/session-logs.ts";
import { SessionLogRegistry } from "./session-log-registry.ts";
import { SessionLogShellProvider } from "./session-log-shell-provider.ts";

const connectionOf = (sessionLogData: SessionLogData | null, delegate: Partial<ConnectionDelegate> = {}) =>
  new Connection({
    protocol: "session-log",
    sessionLogData,
    delegate: extendDelegate(inertDelegate, delegate),
  });

/** Runs a replay until `onOutput` closes it, and gives what it has printed. */
async function replay(
  connection: Connection,
  onOutput: (text: string, shell: Shell) => void | Promise<void>,
) {
  let shell: Shell;
  let output = "";
  await new SessionLogShellProvider().shell(
    connection,
    { rows: 24, columns: 80, term: "xterm", reportSecret: "" },
    {
      onReady: (ready) => {
        shell = ready;
      },
      onOutput: (text) => {
        output += text;
        return onOutput(text, shell);
      },
      onShellIntegrationStatus() {},
      onExit() {},
      onFinished() {},
    },
  );
  return output;
}

const replayAll = (log: SessionLogData) =>
  replay(connectionOf(log), (text, shell) => {
    if (text.includes(HIDE_CURSOR) || !log.secretKey) shell.close();
  });

test("replays", async (t) => {
  const { sessionLogsPath: folder } = useTestEnvironment(t);
  t.after(crashReporting.start(() => {}));
  const text = `${"x".repeat(FRAME_TEXT_BYTES - 1)}漢字${"y".repeat(FRAME_TEXT_BYTES)}`;
  const log = createSessionLogData({ id: "wide" });
  await appendRecording(folder, log, [Buffer.from(text)]);

  await t.test("a character that lies across two frames stays whole", async () => {
    assert.ok((await replayAll(log)).startsWith(text));
  });

  await t.test("a damaged log is shown up to the damage, which is named", async () => {
    const bytes = readFileSync(join(folder, log.name));
    bytes[FRAME_TEXT_BYTES + 1000]! ^= 1;
    writeFileSync(join(folder, log.name), bytes);
    assert.match(await replayAll(log), /^x{65535}[^xy]*\r\n\nError: The session log is damaged\.$/);
  });

  await t.test("a log without data or key, or outside the folder, is not read", async () => {
    const failures: unknown[] = [];
    await replay(connectionOf(null, { onError: ({ title }) => void failures.push(title) }), assert.fail);
    assert.deepEqual(failures, ["No Session Logs"]);
    assert.match(await replayAll({ ...log, secretKey: "" }), /^We couldn't decrypt this session log\. .*@/);
    await appendRecording(folder, { ...log, name: "../x.log" }, [Buffer.from("outside")]);
    assert.doesNotMatch(await replayAll({ ...log, name: "../x.log" }), /outside/);
  });

  await t.test("nothing is read ahead of the terminal, and closing lets go of the file", async () => {
    const long = createSessionLogData({ id: "long" });
    await appendRecording(folder, long, megabytes(4));
    const isOpen = () =>
      readdirSync("/proc/self/fd").some((fd) => {
        const target = attempt(() => readlinkSync(`/proc/self/fd/${fd}`));
        return target.ok && target.value.endsWith(long.name);
      });
    const seenOpen: boolean[] = [];
    await replay(connectionOf(long), (_, shell) => {
      seenOpen.push(isOpen());
      setImmediate(() => shell.close());
      return new Promise(() => {});
    });
    assert.deepEqual([seenOpen, isOpen()], [[true], false]);
  });
});

test("a full disk ends the recording at once, and the session's output is not held up", async (t) => {
  const { sessionLogsPath } = useTestEnvironment(t);
  t.after(crashReporting.start(() => {}));
  const log = createSessionLogData({ id: "full" });
  mkdirSync(sessionLogsPath);
  symlinkSync("/dev/full", join(sessionLogsPath, log.name));
  const finished = Promise.withResolvers<string | undefined>();
  const connection = connectionOf(log, { onSessionLogFinishedWriting: finished.resolve });
  const registry = new SessionLogRegistry();
  const recording = registry.register(connection);
  registry.keep(connection);
  assert.equal(await finished.promise, "There is not enough free disk space.");
  assert.ok(megabytes(8).every((piece) => recording.append(piece) === undefined));
});
