import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { appendFileSync, readFileSync, statSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { readSessionLog } from "./session-log-reader.ts";
import { SessionLogWriter } from "./session-log-writer.ts";

async function readAll(log: { path: string; key: Uint8Array }) {
  const chunks: Uint8Array[] = [];
  let error: unknown;
  try {
    for await (const chunk of readSessionLog(log)) chunks.push(chunk);
  } catch (reason) {
    error = reason;
  }
  return { text: Buffer.concat(chunks), lastIsEmpty: chunks.at(-1)?.length === 0, error };
}

async function record(log: { path: string; key: Uint8Array }, ...texts: (string | Buffer)[]) {
  const writer = new SessionLogWriter(log);
  for (const text of texts) await writer.append(Buffer.from(text));
  await writer.end();
}

test("a log's recordings are read back in order, and are encrypted on disk and private to their user", async (t) => {
  const log = { path: join(temporaryFolder(t), "logs", "a.log"), key: randomBytes(32) };
  const big = randomBytes(200_000);
  // The second writer is made while the first still writes.
  const first = record(log, "first secret", big);
  await Promise.all([first, record(log), record(log, "third")]);

  const { text, lastIsEmpty, error } = await readAll(log);
  assert.equal(error, undefined);
  assert.deepEqual(text, Buffer.concat([Buffer.from("first secret"), big, Buffer.from("third")]));
  assert.ok(lastIsEmpty);
  assert.ok(!readFileSync(log.path).includes("secret"));
  assert.equal(statSync(log.path).mode & 0o777, 0o600);
});

test("what a killed writer has left can be read and continued", async (t) => {
  const log = { path: join(temporaryFolder(t), "a.log"), key: randomBytes(32) };
  const program = `
    import { SessionLogWriter } from ${JSON.stringify(import.meta.resolve("./session-log-writer.ts"))};
    const writer = new SessionLogWriter({
      path: ${JSON.stringify(log.path)},
      key: Buffer.from("${log.key.toString("hex")}", "hex"),
    });
    for (let line = 0; ; line++) {
      await writer.append(Buffer.from(\`\${line}\\n\`.padStart(1000)));
      if (line === 5000) console.log("enough");
      if (line % 100 === 0) await new Promise(setImmediate);
    }`;
  const child = spawn(process.execPath, ["--input-type=module", "-e", program], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  await once(child.stdout, "data");
  child.kill("SIGKILL");
  await once(child, "exit");
  // Wherever the writer was, the last frame is now incomplete.
  truncateSync(log.path, statSync(log.path).size - 5);

  const before = await readAll(log);
  assert.equal(before.error, undefined);
  await record(log, "after");
  const { text, error } = await readAll(log);
  assert.equal(error, undefined);
  assert.deepEqual(text, Buffer.concat([before.text, Buffer.from("after")]));
  const lines = before.text.toString().trimEnd().split("\n").slice(0, -1).map(Number);
  assert.ok(lines.length > 1000);
  assert.deepEqual(lines, [...lines.keys()]);
});

test("a log of many small frames is continued without a read for each of them", async (t) => {
  const log = { path: join(temporaryFolder(t), "a.log"), key: randomBytes(32) };
  await record(log);
  const frame = Buffer.alloc(21);
  frame.writeUInt32BE(17);
  appendFileSync(log.path, Buffer.concat([...Array(100_000).fill(frame), frame.subarray(0, 20)]));
  const whole = statSync(log.path).size - 20;

  const countReads = () => Number(/syscr: (\d+)/.exec(readFileSync("/proc/self/io", "utf8"))![1]);
  const before = countReads();
  await record(log);
  assert.ok(countReads() - before < 1000);
  assert.equal(readFileSync(log.path).indexOf("VLOG", 1), whole);
});

test("a changed byte throws only after everything before it has been read", async (t) => {
  const log = { path: join(temporaryFolder(t), "a.log"), key: randomBytes(32) };
  await record(log, "whole");
  await record(log, "damaged");
  const bytes = readFileSync(log.path);
  bytes[bytes.length - 3]! ^= 1;
  writeFileSync(log.path, bytes);

  const { text, error } = await readAll(log);
  assert.equal(text.toString(), "whole");
  assert.match(String(error), /damaged/);
  assert.match(String((await readAll({ ...log, key: randomBytes(32) })).error), /damaged/);
});
