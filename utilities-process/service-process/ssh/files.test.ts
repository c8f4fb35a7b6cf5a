import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { chmodSync, mkdirSync, readFileSync, readlinkSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import type { Sftp } from "#native/libvellmar/sftp.ts";
import { testConnection } from "#testing/ssh-connection.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { makeSshProvider, startTestHost, untilNobodyIsLoggedIn } from "./test-host.ts";

async function openFiles(t: TestContext, config: string[] = []) {
  const { sshd, host } = await startTestHost(t, config);
  const provider = makeSshProvider(t);
  const { connection, ends } = testConnection(t, host);
  const ready = Promise.withResolvers<Sftp | undefined>();
  const done = provider.fs(connection, { onReady: ready.resolve, onFinished() {} });
  void done.then(() => ready.resolve(undefined));
  return { files: await ready.promise, folder: temporaryFolder(t), sshd, connection, ends, done };
}

test("lists, makes, moves and removes files, and names what went wrong", async (t) => {
  const { files, folder, sshd, ends, done } = await openFiles(t);
  const path = (name: string) => join(folder, name);
  writeFileSync(path("ümlaut file"), "12345", { mode: 0o640 });
  await files!.makeDir(path("folder"), 0o755);
  await files!.symlink(path("link"), "ümlaut file");
  const entries = await files!.listDir(folder);
  assert.deepEqual(entries.map(({ filename }) => filename).toSorted(), ["folder", "link", "ümlaut file"]);
  const { attrs, longname } = entries.find(({ filename }) => filename === "ümlaut file")!;
  assert.deepEqual([attrs.size, attrs.mode & 0o777], [5, 0o640]);
  assert.match(longname, /^-rw-r----- .* 5 /);
  assert.equal(await files!.readLink(path("link")), "ümlaut file");
  assert.equal(readlinkSync(path("link")), "ümlaut file");
  assert.equal(((await files!.stat(path("link"))).mode & 0o170000) === 0o120000, true);
  assert.equal(await files!.realPath(`${folder}/folder/..`), folder);
  await files!.chmod(path("ümlaut file"), 0o600);
  await files!.rename(path("ümlaut file"), path("folder/moved"));
  assert.equal(statSync(path("folder/moved")).mode & 0o777, 0o600);

  await assert.rejects(files!.listDir(path("missing")), { message: "No such file", status: 2 });
  await assert.rejects(files!.makeDir(path("folder"), 0o755), { message: "Failure", status: 4 });
  await assert.rejects(files!.removeDir(path("folder")), { message: "Failure" });
  await files!.removeFile(path("folder/moved"));
  await files!.removeDir(path("folder"));
  files!.end();
  await done;
  assert.deepEqual(ends, ["disconnected"]);
  await untilNobodyIsLoggedIn(sshd);
});

test("reads and writes files of any size whole, whatever the size of the blocks", async (t) => {
  const { files, folder } = await openFiles(t);
  const blockSizes = [1000, 60_000, 1_000_000];
  for (const size of [0, 1, 255 * 1024, 255 * 1024 * 8 + 1, 20_000_000]) {
    const content = randomBytes(size);
    for (const blockSize of size > 1_000_000 ? blockSizes.slice(1) : blockSizes) {
      const label = `${size} bytes in blocks of ${blockSize}`;
      const target = join(folder, label);
      const out = await files!.createFile(target, 0o600);
      const block = Buffer.alloc(blockSize);
      for (let at = 0; at < size; at += blockSize) {
        // The block is overwritten as soon as the write has returned.
        const length = content.copy(block, 0, at, at + blockSize);
        await out.write(block.subarray(0, length));
      }
      await out.close();
      assert.ok(readFileSync(target).equals(content), label);

      // The file may have grown or shrunk since it was listed.
      for (const expectedSize of [undefined, size, size >> 1, size * 2]) {
        const input = await files!.openForReading(target, expectedSize);
        const chunks: Buffer[] = [];
        for (let chunk = await input.read(); chunk.length > 0; chunk = await input.read()) {
          chunks.push(Buffer.from(chunk));
        }
        await input.close();
        assert.ok(Buffer.concat(chunks).equals(content), `${label}, ${expectedSize} expected`);
      }
    }
  }
  // This file has no size until it is read.
  const system = await files!.openForReading("/proc/self/status");
  assert.match((await system.read()).toString(), /^Name:/);
});

test("a file that can not be written whole fails at the latest when it is closed", async (t) => {
  const { files } = await openFiles(t);
  const full = await files!.overwriteFile("/dev/full");
  await assert.rejects(
    async () => {
      for (let count = 0; count < 100; count++) await full.write(Buffer.alloc(60_000));
      await full.close();
    },
    { message: "Failure" },
  );
  const small = await files!.overwriteFile("/dev/full");
  await small.write(Buffer.from("a few letters"));
  await assert.rejects(small.close(), { message: "Failure" });
});

test("requests that are pending when the connection ends are still answered", async (t) => {
  const { files, folder, connection, done, ends } = await openFiles(t);
  writeFileSync(join(folder, "large"), Buffer.alloc(30_000_000));
  const input = await files!.openForReading(join(folder, "large"));
  const reading = (async () => {
    while ((await input.read()).length > 0);
  })();
  connection.abort();
  await assert.rejects(reading);
  await done;
  assert.deepEqual(ends, ["Forced to close by user"]);
});

test("a server without SFTP says so", async (t) => {
  const folder = temporaryFolder(t);
  mkdirSync(join(folder, "bin"));
  const refuse = join(folder, "bin/refuse");
  writeFileSync(refuse, "#!/bin/sh\nexit 1\n");
  chmodSync(refuse, 0o755);
  const { files, ends } = await openFiles(t, [`ForceCommand ${refuse}`]);
  assert.equal(files, undefined);
  assert.deepEqual(ends, ["error: SFTP Subsystem is not available"]);
});
