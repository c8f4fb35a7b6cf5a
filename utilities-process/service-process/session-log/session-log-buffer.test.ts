import assert from "node:assert/strict";
import { test } from "node:test";
import { sessionLogPath } from "#native/libvellmar/session-log-path.ts";
import { readSessionLog } from "#native/libvellmar/session-log-reader.ts";
import { Connection } from "#shared/connecting/connection.ts";
import { createSessionLogData } from "#shared/connecting/session-log-data.ts";
import { crashReporting } from "#shared/logger/logger.ts";
import { useTestEnvironment } from "#testing/environment.ts";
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

test("a log never leaves its folder", (t) => {
  const { sessionLogsPath } = useTestEnvironment(t);
  assert.equal(sessionLogPath("a.log"), `${sessionLogsPath}/a.log`);
  for (const name of ["../a.log", "/etc/a.log", "a", "a\\b.log", ""])
    assert.throws(() => sessionLogPath(name));
});
