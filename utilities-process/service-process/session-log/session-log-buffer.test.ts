import assert from "node:assert/strict";
import { test } from "node:test";
import { sessionLogPath } from "#native/libvellmar/session-log-path.ts";
import { readSessionLog } from "#native/libvellmar/session-log-reader.ts";
import { Connection } from "#shared/connecting/connection.ts";
import { inertDelegate } from "#shared/connecting/connection-delegates.ts";
import { createSessionLogData } from "#shared/connecting/session-log-data.ts";
import { crashReporting } from "#shared/logger/logger.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { pretendFreeSpace } from "#testing/free-disk-space.ts";
import { SessionLogRegistry } from "./session-log-registry.ts";

const MEGABYTE = 1024 * 1024;

test("five megabytes are buffered until the decision; any more is dropped and reported once", async (t) => {
  useTestEnvironment(t);
  const reports: string[] = [];
  t.after(crashReporting.start(({ message }) => void reports.push(message)));
  const sessionLogs = new SessionLogRegistry();
  const sessionLogData = createSessionLogData({ id: "a" });
  const connection = new Connection({ protocol: "local", sessionLogData });
  const log = sessionLogs.register(connection);
  for (let megabyte = 0; megabyte < 5; megabyte++) await log.append(Buffer.alloc(MEGABYTE, `${megabyte}`));
  await log.append(Buffer.from("lost"));
  await log.append(Buffer.from("lost, too"));
  sessionLogs.keep(connection);
  sessionLogs.keep(connection);
  await log.append(Buffer.from("later"));
  await log.end();
  await log.append(Buffer.from("too late"));

  const key = Buffer.from(sessionLogData.secretKey, "base64");
  const text = Buffer.concat(
    await Array.fromAsync(readSessionLog({ path: sessionLogPath(sessionLogData.name), key })),
  );
  assert.equal(text.length, 5 * MEGABYTE + "later".length);
  assert.equal(text.toString("latin1", text.length - 7), "44later");
  assert.equal(reports.length, 1);
  assert.match(reports[0]!, /Session log buffer overflowed before keep; dropping output/);
});

test("a long recording ends while the program still has room on the disk, a short one does not", async (t) => {
  useTestEnvironment(t);
  t.after(crashReporting.start(() => {}));
  const record = async (id: string, freeMb: number, megabytes: number) => {
    const restore = pretendFreeSpace(t, freeMb);
    const sessionLogData = createSessionLogData({ id });
    const ends: (string | undefined)[] = [];
    const onSessionLogFinishedWriting = (failure?: string) => void ends.push(failure);
    const delegate = { ...inertDelegate, onSessionLogFinishedWriting };
    const connection = new Connection({ protocol: "local", sessionLogData, delegate });
    const sessionLogs = new SessionLogRegistry();
    const log = sessionLogs.register(connection);
    sessionLogs.keep(connection);
    for (let count = 0; count < megabytes; count++) await log.append(Buffer.alloc(MEGABYTE));
    await log.end();
    restore();
    const key = Buffer.from(sessionLogData.secretKey, "base64");
    const pieces = await Array.fromAsync(readSessionLog({ path: sessionLogPath(sessionLogData.name), key }));
    return { ends, megabytes: Buffer.concat(pieces).length / MEGABYTE };
  };
  assert.deepEqual(await record("short", 550, 7), { ends: [undefined], megabytes: 7 });
  assert.deepEqual(await record("roomy", 650, 40), { ends: [undefined], megabytes: 40 });
  const { ends, megabytes } = await record("long", 550, 40);
  assert.deepEqual(ends, ["There is not enough free disk space."]);
  assert.ok(megabytes >= 8 && megabytes < 20);
});

test("a log never leaves its folder", (t) => {
  const { sessionLogsPath } = useTestEnvironment(t);
  assert.equal(sessionLogPath("a.log"), `${sessionLogsPath}/a.log`);
  for (const name of ["../a.log", "/etc/a.log", "a", "a\\b.log", ""])
    assert.throws(() => sessionLogPath(name));
});
