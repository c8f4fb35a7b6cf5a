import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import {
  appendFileSync,
  chmodSync,
  existsSync,
  linkSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";
import { test } from "node:test";
import { SftpUserError } from "#shared/files/errors.ts";
import type { ChangedOpenedFile, OpenedFile } from "#shared/files/files-module.ts";
import type { TransferBehavior } from "#shared/files/transfer.ts";
import { findOpenedFiles } from "#shared/node/opened-file-origins.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { readTree, writeTree } from "#testing/file-trees.ts";
import { needsMounts } from "#testing/needs-mounts.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { testConnection, testHost } from "#testing/ssh-connection.ts";
import { startTcpRelay } from "#testing/tcp-relay.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { startTestHost } from "../../ssh/test-host.ts";
import { LocalFileSystem } from "../file-systems/local-file-system.ts";
import { SessionPath } from "../sessions/session-path.ts";
import { SftpSession } from "../sessions/sftp-session.ts";
import { answering, noQuestion, run, startFiles, untilTidy } from "../test-files.ts";
import { OpenedFiles } from "./opened-files.ts";

test("an opened file is private, its saves are reported, and what is unsent is never lost", async (t) => {
  const { open, files, link, serviceHost } = await startFiles(t);
  const { sshd, privateKey } = await startTestHost(t);
  const relay = await startTcpRelay(t, sshd.port);
  const host = testHost(relay.port, { identity: { ssh_key: { private_key: privateKey } } });
  const remote = await open(host, { real: "first", link: "-> real", untouched: "same" });
  const { folder } = remote;
  chmodSync(join(folder.path, "real"), 0o640);

  const download = async (filename: string): Promise<OpenedFile> => {
    const transfer = await files.download(folder, filename, "the host");
    assert.deepEqual(await run(transfer), []);
    return { tempDirectoryPath: transfer.description.destination.path, filename };
  };
  const nextChange = () => new Promise<ChangedOpenedFile>((resolve) => files.onOpenedFileChanged(resolve));
  const save = ({ tempDirectoryPath, filename }: OpenedFile, text: string) => {
    const change = nextChange();
    writeFileSync(join(tempDirectoryPath, "draft"), text);
    renameSync(join(tempDirectoryPath, "draft"), join(tempDirectoryPath, filename));
    return change;
  };

  const [edited, untouched, discarded] = [
    await download("link"),
    await download("untouched"),
    await download("real"),
  ];
  assert.deepEqual(readTree(edited.tempDirectoryPath), { link: "600: first" });
  assert.equal(statSync(edited.tempDirectoryPath).mode & 0o777, 0o700);
  assert.equal((await save(edited, "second")).file.attrs.size, 6);
  await remote.changeDirectory("/");
  const upload = (answers = {}) => files.upload(edited, folder, answering(answers));
  assert.deepEqual(await run(await upload()), []);
  assert.deepEqual(readTree(folder.path), { real: "640: second", link: "-> real", untouched: "same" });

  await save(edited, "third");
  // The link by which it was opened is turned to another file, as to that of a new release.
  const turnLink = (target: string) => {
    rmSync(join(folder.path, "link"), { force: true });
    symlinkSync(target, join(folder.path, "link"));
  };
  turnLink("untouched");
  assert.deepEqual(await run(await upload()), []);
  assert.deepEqual(readTree(folder.path), { real: "640: third", link: "-> untouched", untouched: "same" });
  turnLink("real");

  // Somebody else edits the file, too.
  writeFileSync(join(folder.path, "real"), "from elsewhere");
  await assert.rejects(upload({ link: "skip" }), SftpUserError);
  assert.equal(readTree(folder.path).real, "640: from elsewhere");
  assert.deepEqual(await run(await upload({ link: "replace" })), []);
  assert.equal(readTree(folder.path).real, "640: third");
  rmSync(join(folder.path, "real"));
  assert.deepEqual(await run(await upload({ link: "replace" })), []);
  assert.equal(readTree(folder.path).real, "640: third");

  const large = "x".repeat(20_000_000);
  await save(edited, large);
  const closed = await upload();
  const writing = relay.holdAfter(2_000_000);
  closed.start();
  await writing;
  const closing = closed.close();
  await save(edited, `${large}y`);
  relay.release();
  await closing;
  await untilTidy(folder.path);
  assert.deepEqual(readTree(folder.path), { real: "640: third", link: "-> real", untouched: "same" });

  // Some editors write into the very file that is being sent. No mixture of two versions may arrive.
  const mixed = await upload();
  const halfway = relay.holdAfter(2_000_000);
  const failures = run(mixed);
  await halfway;
  appendFileSync(join(edited.tempDirectoryPath, edited.filename), "z");
  relay.release();
  assert.match((await failures).join(), /An application has saved the file again/);
  assert.equal(readTree(folder.path).real, "640: third");
  assert.deepEqual(await run(mixed), []);
  assert.equal(readTree(folder.path).real, `640: ${large}yz`);

  // A short one has been read by then, so that an editor which saves again and again does not stop it.
  const local = await open("local", { any: "" });
  const short = "x".repeat(200_000);
  await save(edited, short);
  const saved = await upload();
  const begun = relay.holdAfter(100_000);
  const sent = run(saved);
  await begun;
  // On a busy machine it has not been read to its end yet. What is read after it tells that it has.
  await local.changeDirectory(".");
  appendFileSync(join(edited.tempDirectoryPath, edited.filename), "y");
  const listed = nextChange();
  relay.release();
  assert.deepEqual(await sent, []);
  assert.equal((await listed).file.attrs.size, short.length + 1);
  assert.equal(readTree(folder.path).real, `640: ${short}`);

  await save(edited, large);
  const overtaken = await upload();
  const held = relay.holdAfter(2_000_000);
  const ended = run(overtaken);
  await held;
  await save(edited, "unsent");
  const listedAgain = nextChange();
  relay.release();
  assert.deepEqual(await ended, []);
  assert.equal((await listedAgain).file.attrs.size, "unsent".length);

  await files.discardOpenedFile(discarded);
  await assert.rejects(
    files.discardOpenedFile({ ...discarded, tempDirectoryPath: folder.path }),
    /no opened file/,
  );
  link.close();
  await once(serviceHost.process, "exit");
  const kept = [edited, untouched, discarded].map(({ tempDirectoryPath }) => existsSync(tempDirectoryPath));
  assert.deepEqual(kept, [true, true, false]);
});

test("no upload undoes what has been written since without a question, also if it is slow or retried", async (t) => {
  const { open, files, client } = await startFiles(t);
  const { sshd, privateKey } = await startTestHost(t);
  const relay = await startTcpRelay(t, sshd.port);
  const host = testHost(relay.port, { identity: { ssh_key: { private_key: privateKey } } });
  const remote = await open(host, { shared: "first" });
  const { folder } = remote;
  const edit = async (text: string): Promise<OpenedFile> => {
    const transfer = await files.download(folder, "shared", "the host");
    assert.deepEqual(await run(transfer), []);
    const { path } = transfer.description.destination;
    writeFileSync(join(path, "shared"), text);
    return { tempDirectoryPath: path, filename: "shared" };
  };
  const upload = (file: OpenedFile, behavior: TransferBehavior) =>
    files.upload(file, folder, answering({ shared: behavior }));

  for (const behavior of ["skip", "replace"] as const) {
    const transfer = await upload(await edit("edited"), behavior);
    writeFileSync(join(folder.path, "shared"), "just before it starts");
    assert.deepEqual(await run(transfer), behavior === "skip" ? ["closed"] : []);
    const expected = behavior === "skip" ? "just before it starts" : "edited";
    assert.deepEqual(readTree(folder.path), { shared: expected });
  }

  const large = "x".repeat(8_000_000);
  for (const behavior of ["skip", "replace"] as const) {
    const transfer = await upload(await edit(large), behavior);
    const halfway = relay.holdAfter(1_000_000);
    const failures = run(transfer);
    await halfway;
    writeFileSync(join(folder.path, "shared"), "meanwhile");
    relay.release();
    assert.deepEqual(await failures, behavior === "skip" ? ["closed"] : []);
    assert.deepEqual(readTree(folder.path), { shared: behavior === "skip" ? "meanwhile" : large });
    writeFileSync(join(folder.path, "shared"), "one");
  }

  for (const behavior of ["skip", "replace"] as const) {
    const transfer = await upload(await edit(large), behavior);
    const halfway = relay.holdAfter(1_000_000);
    const failures = run(transfer);
    await halfway;
    relay.cut();
    assert.match((await failures).join(), /Connection lost/);
    await remote.finished;
    writeFileSync(join(folder.path, "shared"), "from a colleague");
    await remote.reconnect(testConnection(t, host).connection, client);
    assert.deepEqual(await run(transfer), behavior === "skip" ? ["closed"] : []);
    assert.deepEqual(readTree(folder.path), { shared: behavior === "skip" ? "from a colleague" : large });
    writeFileSync(join(folder.path, "shared"), "one");
  }
});

test("a small edit is written into the host's own file, and if the line drops meanwhile, a retry mends that without a question", async (t) => {
  const { open, files, client } = await startFiles(t);
  const { sshd, privateKey } = await startTestHost(t);
  const relay = await startTcpRelay(t, sshd.port);
  const host = testHost(relay.port, { identity: { ssh_key: { private_key: privateKey } } });
  const remote = await open(host, { text: "first" });
  const { folder } = remote;
  linkSync(join(folder.path, "text"), join(folder.path, "other name"));
  const opening = await files.download(folder, "text", "the host");
  assert.deepEqual(await run(opening), []);
  const file = { tempDirectoryPath: opening.description.destination.path, filename: "text" };
  const save = (text: string) => writeFileSync(join(file.tempDirectoryPath, "text"), text);
  const edited = "x".repeat(800_000);
  save(edited);
  const transfer = await files.upload(file, folder, noQuestion);
  const halfway = relay.holdAfter(300_000);
  const failures = run(transfer);
  await halfway;
  relay.cut();
  assert.match((await failures).join(), /the file now holds only a part/);
  await remote.finished;
  assert.match((await run(transfer)).join(), /Connection lost/);
  await remote.reconnect(testConnection(t, host).connection, client);
  assert.deepEqual(await run(transfer), []);
  assert.deepEqual(readTree(folder.path), { text: edited, "other name": edited });

  save("edited again");
  assert.deepEqual(await run(await files.upload(file, folder, noQuestion)), []);
  assert.deepEqual(readTree(folder.path), { text: "edited again", "other name": "edited again" });
});

test("where a host's file is mounted alone, as in a container, the edit shows", needsMounts, async (t) => {
  const { open, files } = await startFiles(t);
  const { host } = await startTestHost(t);
  const { folder } = await open(host, { "app.conf": "old", mounted: "" });
  const script = "mount --bind app.conf mounted && echo ready && read line && cat mounted";
  const container = spawn("unshare", ["--mount", "sh", "-c", script], { cwd: folder.path });
  await once(container.stdout, "data");
  const opening = await files.download(folder, "app.conf", "the host");
  assert.deepEqual(await run(opening), []);
  const file = { tempDirectoryPath: opening.description.destination.path, filename: "app.conf" };
  writeFileSync(join(file.tempDirectoryPath, "app.conf"), "new");
  assert.deepEqual(await run(await files.upload(file, folder, noQuestion)), []);
  container.stdin.end("\n");
  const [seen] = await once(container.stdout, "data");
  assert.equal(String(seen), "new");
});

test("a host's script is marked as a download on Windows, which then asks before it runs it", async (t) => {
  const folder = temporaryFolder(t);
  writeTree(folder, { "deploy.cmd": "format C:" });
  const host = new SftpSession(new LocalFileSystem(), new SessionPath(folder), "host");
  const script = { "deploy.cmd": "600: format C:" };
  // On any other disk than that of Windows, the mark is a file of its own.
  const mark = { "deploy.cmd:Zone.Identifier": "[ZoneTransfer]\r\nZoneId=3\r\n" };
  for (const [platform, expected] of [
    ["win", { ...script, ...mark }],
    ["linux", script],
  ] as const) {
    useTestEnvironment(t, { platform });
    const openedFiles = new OpenedFiles(() => assert.fail("Nobody has changed the file"));
    const download = await openedFiles.createDownload(host, "deploy.cmd", "the host");
    assert.deepEqual(await run(download), []);
    assert.deepEqual(readTree(download.destination.currentPath), expected);
    openedFiles.close();
  }
});

test(
  "an upload in place that a further save has overtaken is retried without a question, and one that is discarded is finished",
  needsRoot("to take rights away from a server"),
  async (t) => {
    const { open, files } = await startFiles(t);
    const program = "setpriv --bounding-set=-dac_override /usr/lib/openssh/sftp-server";
    const { sshd, privateKey } = await startTestHost(t, [`ForceCommand ${program}`]);
    const relay = await startTcpRelay(t, sshd.port);
    const host = testHost(relay.port, { identity: { ssh_key: { private_key: privateKey } } });
    const { folder } = await open(host, { text: "first" });
    const place = join(folder.path, "text");
    chmodSync(place, 0o600);
    chmodSync(folder.path, 0o555);
    const opening = await files.download(folder, "text", "the host");
    assert.deepEqual(await run(opening), []);
    const file = { tempDirectoryPath: opening.description.destination.path, filename: "text" };
    const save = (text: string) => writeFileSync(join(file.tempDirectoryPath, "text"), text);
    save("x".repeat(20_000_000));
    const transfer = await files.upload(file, folder, noQuestion);
    const halfway = relay.holdAfter(2_000_000);
    const failures = run(transfer);
    await halfway;
    save("newer");
    relay.release();
    assert.match((await failures).join(), /the file now holds only a part/);
    save("newest");
    assert.deepEqual(await run(transfer), []);
    assert.equal(readFileSync(place, "utf8"), "newest");
    assert.equal(findOpenedFiles(dirname(file.tempDirectoryPath))[0]!.isUnsent, false);

    // Saved in the same second, both files can look the same.
    save("latest");
    const { atime, mtime } = statSync(place);
    utimesSync(join(file.tempDirectoryPath, "text"), atime, mtime);
    assert.deepEqual(await run(await files.upload(file, folder, noQuestion)), []);
    assert.equal(readFileSync(place, "utf8"), "latest");

    // Discarded halfway, it still leaves a whole file, however slow the line is.
    save("x".repeat(20_000_000));
    const discarded = await files.upload(file, folder, noQuestion);
    const held = relay.holdAfter(2_000_000);
    const ended = run(discarded);
    await held;
    // The user may discard it once more meanwhile, with all others or to leave the host.
    void discarded.close();
    const closing = discarded.close();
    const fiveSecondsLater = new Promise<void>((resolve) => {
      let reports = 0;
      discarded.subscribe(({ type }) => type === "progress" && ++reports === 5 && resolve());
    });
    await Promise.race([ended, fiveSecondsLater]);
    relay.release();
    await closing;
    assert.equal(statSync(place).size, 20_000_000);
  },
);

test("settings of a host's running system can be edited", needsMounts, async (t) => {
  const { open, files } = await startFiles(t);
  // The server has a network of its own, so the settings of the machine stay as they are.
  const program = "mount -t sysfs none /sys && exec /usr/lib/openssh/sftp-server";
  const { host } = await startTestHost(t, [`ForceCommand unshare --net --mount sh -c "${program}"`]);
  const { folder } = await open(host);
  for (const [path, value] of [
    ["/sys/class/net/lo/mtu", "1000"],
    ["/proc/sys/net/ipv4/ip_forward", "1"],
  ] as const) {
    const [place, filename] = [{ ...folder, path: dirname(path) }, basename(path)];
    const download = async () => {
      const opening = await files.download(place, filename, "the host");
      assert.deepEqual(await run(opening), []);
      return opening.description.destination.path;
    };
    const tempDirectoryPath = await download();
    assert.notEqual(readFileSync(join(tempDirectoryPath, filename), "utf8").trim(), value);
    writeFileSync(join(tempDirectoryPath, filename), value);
    const upload = await files.upload({ tempDirectoryPath, filename }, place, noQuestion);
    assert.deepEqual(await run(upload), []);
    assert.equal(readFileSync(join(await download(), filename), "utf8").trim(), value);
  }
});

test("an edited file whose upload is skipped is listed again", async (t) => {
  const { open, files } = await startFiles(t);
  const { host } = await startTestHost(t);
  const { folder } = await open(host, { text: "first" });
  const opening = await files.download(folder, "text", "the host");
  assert.deepEqual(await run(opening), []);
  const { path } = opening.description.destination;
  writeFileSync(join(path, "text"), "edited");
  rmSync(join(folder.path, "text"));
  mkdirSync(join(folder.path, "text"));
  const file = { tempDirectoryPath: path, filename: "text" };
  const transfer = await files.upload(file, folder, answering({ text: "replace" }));
  assert.match((await run(transfer)).join(), /A folder of the same name is in the way/);
  const listedAgain = new Promise<ChangedOpenedFile>((resolve) => files.onOpenedFileChanged(resolve));
  transfer.skipItems(["text"]);
  assert.deepEqual(await run(transfer), []);
  assert.equal((await listedAgain).tempDirectoryPath, path);
});
