import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import {
  chmodSync,
  chownSync,
  linkSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { watch } from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { scheduler } from "node:timers/promises";
import { CONNECTION_LOST, SftpError } from "#native/libvellmar/sftp-answer.ts";
import { emptyAttributes, makeTransferEntry } from "#shared/files/file-entry.ts";
import type { TransferEvent } from "#shared/files/transfer.ts";
import { readTree, writeTree } from "#testing/file-trees.ts";
import { type ClaimedFolders, startHostileSftpServer } from "#testing/hostile-sftp-server.ts";
import { needsMounts } from "#testing/needs-mounts.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { startProftpd } from "#testing/proftpd.ts";
import { python } from "#testing/sftp-servers.ts";
import { testConnection, testHost } from "#testing/ssh-connection.ts";
import { makeTestUser } from "#testing/sshd.ts";
import { startTcpRelay } from "#testing/tcp-relay.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { startTestHost, untilNobodyIsLoggedIn } from "../../ssh/test-host.ts";
import { LocalFileSystem } from "../file-systems/local-file-system.ts";
import { SessionPath } from "../sessions/session-path.ts";
import { SftpSession } from "../sessions/sftp-session.ts";
import { answering, run, startFiles, untilTidy } from "../test-files.ts";
import { DestinationWriter } from "./destination-writer.ts";
import { TransferStream } from "./transfer-stream.ts";

test("merging snapshots that share their files through hard links loses nothing", async (t) => {
  const { open, prepare } = await startFiles(t);
  const { host } = await startTestHost(t);
  const snapshot = { "day/log.1": "x".repeat(3_000_000), "day/log.2": "two", "day/same": "three" };
  for (const [from, to] of [
    ["local", host],
    [host, "local"],
    ["local", "local"],
  ] as const) {
    const source = await open(from, snapshot);
    const destination = await open(to, { "day/own": "kept" });
    // Rotation has moved the names, as it does between the snapshots of a day.
    for (const [name, other] of [
      ["log.1", "log.2"],
      ["log.2", "log.1"],
      ["same", "same"],
    ] as const) {
      linkSync(join(source.currentPath, "day", name), join(destination.currentPath, "day", other));
    }
    assert.deepEqual(await run(await prepare(source, ["day"], destination, answering({ day: "merge" }))), []);
    assert.deepEqual(readTree(source.currentPath), snapshot);
    assert.deepEqual(readTree(destination.currentPath), { ...snapshot, "day/own": "kept" });
  }
});

test("a server that first plants a link cannot write through it with a second copy", async (t) => {
  const { open, prepare, files, client } = await startFiles(t);
  const home = temporaryFolder(t);
  const own = { ".bashrc": "the user's own", ".ssh": "folder" };
  writeTree(home, { ...own, Downloads: "folder" });
  const claimed: ClaimedFolders = {
    "/": [["site", "folder"]],
    "/site": [["config", "link", "../../.bashrc"]],
  };
  const { port } = await startHostileSftpServer(t, claimed);
  const { connection } = testConnection(t, testHost(port, { identity: { password: "any" } }));
  const hostile = await files.connect(connection, client);
  const destination = await open("local", {}, join(home, "Downloads"));
  const copy = async () => run(await prepare(hostile, ["site"], destination, answering({ site: "merge" })));
  assert.deepEqual(await copy(), []);
  claimed["/site"] = [["config", "file"]];
  assert.deepEqual(await copy(), []);
  assert.deepEqual(readTree(home), { ...own, "Downloads/site/config": "planted" });
});

test("a name that leads out of the destination makes nothing, also at a retry", async (t) => {
  const { open, prepare, files, client } = await startFiles(t);
  const home = temporaryFolder(t);
  const { port } = await startHostileSftpServer(t, {
    "/": [["site", "folder"]],
    "/site": [
      ["../../.ssh/config", "file"],
      ["../../.config/autostart/folder", "folder"],
      ["fine", "file"],
    ],
  });
  const { connection } = testConnection(t, testHost(port, { identity: { password: "any" } }));
  const hostile = await files.connect(connection, client);
  writeTree(home, { Downloads: "folder" });
  const destination = await open("local", {}, join(home, "Downloads"));
  const transfer = await prepare(hostile, ["site"], destination);
  for (let attempt = 0; attempt < 2; attempt++) {
    const failures = await run(transfer);
    assert.deepEqual(
      failures.map((failure) => /is not allowed/.test(failure)),
      [true, true],
    );
    assert.deepEqual(readTree(home), { "Downloads/site/fine": "planted" });
  }
});

test(
  "a file that is written over keeps its owner, group and mode, in place if there is no other way",
  needsRoot("to make users"),
  async (t) => {
    const { open, prepare } = await startFiles(t);
    const { sshd, host } = await startTestHost(t);
    const { name: username, password } = makeTestUser(t);
    const uid = Number(execFileSync("id", ["-u", username]));
    const asUser = testHost(sshd.port, { identity: { username, password } });
    const old = { "t/foreign": "old", "t/linked": "old", "t/private": "old" };
    const source = await open("local", { "t/foreign": "new", "t/linked": "new", "t/private": "new" });
    // A file of the same second would look like its source.
    for (const name of Object.keys(old)) utimesSync(join(source.currentPath, name), 1, 1);
    const prepareOld = async (login: typeof host) => {
      const folder = temporaryFolder(t);
      chmodSync(folder, 0o755);
      const destination = await open(login, old, folder);
      const path = (name: string) => join(folder, "t", name);
      chownSync(path("private"), uid, uid);
      chmodSync(path("private"), 0o600);
      chmodSync(path("foreign"), 0o666);
      chmodSync(path("linked"), 0o666);
      const failures = async () => run(await prepare(source, ["t"], destination, answering({ t: "merge" })));
      const replace = async (name: string) => {
        await Promise.all([source, destination].map((session) => session.changeDirectory("t")));
        const replacing = await prepare(source, [name], destination, answering({ [name]: "replace" }));
        await source.changeDirectory("..");
        return run(replacing);
      };
      return { path, failures, replace };
    };
    const ownerAndMode = (path: string) => {
      const { uid, gid, mode } = statSync(path);
      return [uid, gid, mode & 0o7777];
    };

    const root = await prepareOld(host);
    assert.deepEqual(await root.failures(), []);
    assert.deepEqual(ownerAndMode(root.path("private")), [uid, uid, 0o600]);
    assert.deepEqual(ownerAndMode(root.path("foreign")), [0, 0, 0o666]);

    // This user may write the files, but not give a new one away, and in the second folder not even make one.
    for (const folderMode of [0o777, 0o755]) {
      const user = await prepareOld(asUser);
      chmodSync(user.path("."), folderMode);
      const { ino } = statSync(user.path("foreign"));
      assert.deepEqual(await user.failures(), []);
      assert.equal(statSync(user.path("foreign")).ino, ino);
      assert.deepEqual(ownerAndMode(user.path("foreign")), [0, 0, 0o666]);
      assert.deepEqual(readdirSync(user.path(".")), ["foreign", "linked", "private"]);
      assert.equal(readTree(user.path(".")).private, "600: new");
    }

    // A file that is replaced alone is written in its place, too, if the user may write it. Else a new one takes its place,
    // which only a group that the user is in may read as before.
    for (const [folderMode, group, mode, failure, owned, left] of [
      [0o755, 0, 0o666, /^$/, [0, 0, 0o666], "666: new"],
      [0o755, 0, 0o644, /Permission denied/, [0, 0, 0o644], "old"],
      [0o1777, 0, 0o644, /Permission denied/, [0, 0, 0o644], "old"],
      [0o777, 0, 0o644, /^$/, [uid, uid, 0o644], "new"],
      [0o2777, 0, 0o4755, /^$/, [uid, 0, 0o755], "755: new"],
      [0o777, 0, 0o640, /^$/, [uid, uid, 0o600], "600: new"],
      [0o2777, 0, 0o640, /^$/, [uid, 0, 0o640], "640: new"],
      [0o777, uid, 0o640, /^$/, [uid, uid, 0o640], "640: new"],
    ] as const) {
      const user = await prepareOld(asUser);
      chmodSync(user.path("."), folderMode);
      chownSync(user.path("foreign"), 0, group);
      chmodSync(user.path("foreign"), mode);
      assert.match((await user.replace("foreign")).join(), failure);
      assert.deepEqual(ownerAndMode(user.path("foreign")), owned);
      assert.equal(readTree(user.path(".")).foreign, left);
      assert.deepEqual(readdirSync(user.path(".")), ["foreign", "linked", "private"]);
    }

    // The only way to write them would be to write into a source.
    const user = await prepareOld(asUser);
    const sourcePath = join(source.currentPath, "t/linked");
    chmodSync(sourcePath, 0o666);
    writeTree(source.currentPath, { "t/foreign": "newer" });
    for (const name of ["foreign", "linked"]) {
      rmSync(user.path(name));
      linkSync(sourcePath, user.path(name));
    }
    const mayBeSource = /may be one of those that are being copied while transferring ".*\/(.*)"\.$/;
    const refused = async () => (await user.failures()).map((failure) => mayBeSource.exec(failure)?.[1]);
    assert.deepEqual((await refused()).toSorted(), ["foreign", "linked"]);
    assert.equal(readTree(source.currentPath)["t/linked"], "666: new");

    // A file that only looks like its source is not taken for copied.
    for (const name of ["foreign", "linked"]) {
      rmSync(user.path(name));
      writeFileSync(user.path(name), "old");
      chmodSync(user.path(name), 0o666);
    }
    const { atime, mtime } = statSync(sourcePath);
    utimesSync(user.path("linked"), atime, mtime);
    // This file's time differs from that of every source.
    utimesSync(user.path("foreign"), 0, 0);
    assert.deepEqual(await refused(), ["linked"]);
  },
);

test("a file on this machine that is written over keeps its access list, and gets no other", async (t) => {
  const { open, prepare } = await startFiles(t);
  const source = await open("local", { "t/listed": "new", "t/private": "new" });
  const destination = await open("local", { "t/listed": "older", "t/private": "older" });
  const setList = (...args: string[]) => execFileSync("setfacl", args, { cwd: destination.currentPath });
  const listOf = (name: string) =>
    execFileSync("getfacl", ["-c", name], { cwd: destination.currentPath, encoding: "utf8" });
  chmodSync(join(destination.currentPath, "t/private"), 0o640);
  setList("-m", "u:nobody:r,g::-", "t/listed");
  // What is made in the folder from now on has a list.
  setList("-d", "-m", "u:nobody:r", "t");
  const lists = ["t/listed", "t/private"].map(listOf);
  assert.deepEqual(await run(await prepare(source, ["t"], destination, answering({ t: "merge" }))), []);
  assert.deepEqual(["t/listed", "t/private"].map(listOf), lists);
  assert.equal(readTree(destination.currentPath)["t/private"], "640: new");
});

test("new files and links also reach a server that lets nobody rename them, or has no hidden names", async (t) => {
  const { open, prepare } = await startFiles(t);
  const hostDenying = async (requests: string) =>
    (await startTestHost(t, [`ForceCommand /usr/lib/openssh/sftp-server -P ${requests}`])).host;
  const folder = temporaryFolder(t);
  writeTree(folder, { ".ftpaccess": 'PathDenyFilter "(^|/)\\\\.[^/]*$"\n' });
  const withoutHiddenNames = await startProftpd(t);
  const tree = { small: "1", run: "#!/bin/sh", large: "x".repeat(3_000_000), link: "-> small" };
  const source = await open("local", tree);
  for (const host of [
    await hostDenying("rename,posix-rename"),
    await hostDenying("rename,posix-rename,remove"),
    withoutHiddenNames,
  ]) {
    const destination = await open(host, {}, host === withoutHiddenNames ? folder : undefined);
    assert.deepEqual(await run(await prepare(source, "all", destination)), []);
    const arrived = readTree(destination.currentPath);
    for (const name of Object.keys(tree)) assert.equal(arrived[name], tree[name as keyof typeof tree]);
  }

  const relay = await startTcpRelay(t, withoutHiddenNames.ssh_config!.port!);
  const host = { ...withoutHiddenNames, ssh_config: { ...withoutHiddenNames.ssh_config, port: relay.port } };
  const given = await open("local", { "given up": "x".repeat(30_000_000) });
  const transfer = await prepare(given, "all", await open(host, {}, folder));
  const halfway = relay.holdAfter(5_000_000);
  transfer.start();
  await halfway;
  assert.ok(readdirSync(folder).includes("given up"));
  const closed = transfer.close();
  relay.release();
  await closed;
  // On a busy machine it is removed only after the copy's end.
  while (readdirSync(folder).includes("given up")) await scheduler.wait(20);
});

test("a folder that could not take an old one's place is not even begun", async (t) => {
  const { open, prepare } = await startFiles(t);
  const { host } = await startTestHost(t, ["ForceCommand /usr/lib/openssh/sftp-server -P rename"]);
  const destination = await open(host, { "site/old": "old" });
  const source = await open("local", { "site/new": "new" });
  const transfer = await prepare(source, ["site"], destination, answering({ site: "replace" }));
  const path = join(destination.currentPath, "site");
  assert.deepEqual(await run(transfer), [
    `Error: The server does not let folders be replaced while transferring "${path}".`,
  ]);
  transfer.skipItems(["site"]);
  assert.deepEqual(await run(transfer), []);
  assert.deepEqual(readTree(destination.currentPath), { "site/old": "old" });
});

test("files that were begun in their places when the line was cut are made at a retry, and no others are removed", async (t) => {
  const { open, prepare, client } = await startFiles(t);
  const tree = { a: "new a", b: "new b", c: "new c" };
  const source = await open("local", tree);
  for (const isGivenUp of [false, true]) {
    const { sshd, privateKey } = await startTestHost(t, [
      "ForceCommand /usr/lib/openssh/sftp-server -P rename,posix-rename",
    ]);
    // Long enough for the cut to come before the answer that a file has been made.
    const relay = await startTcpRelay(t, sshd.port, 40);
    const host = testHost(relay.port, { identity: { ssh_key: { private_key: privateKey } } });
    const destination = await open(host);
    const folder = destination.currentPath;
    const transfer = await prepare(source, "all", destination);
    const failures = run(transfer);
    for await (const _ of watch(folder)) break;
    relay.unplug();
    relay.cut();
    assert.equal((await failures).length, 3);
    await untilNobodyIsLoggedIn(sshd);
    assert.notDeepEqual(readTree(folder), {});
    // Somebody else has sent this one meanwhile.
    if (isGivenUp) writeTree(folder, { b: "foreign" });

    await destination.reconnect(testConnection(t, host).connection, client);
    if (isGivenUp) await transfer.close();
    else assert.deepEqual(await run(transfer), []);
    if (isGivenUp) assert.equal(readTree(folder).b, "foreign");
    else assert.deepEqual(readTree(folder), tree);
  }
});

test("an old file that a lost line has cut short is always named", async (t) => {
  const { open, prepare, client } = await startFiles(t);
  const names = ["a", "b"];
  const source = await open("local", { a: "x".repeat(1_500_000), b: "x".repeat(1_500_000) });
  const { sshd, privateKey } = await startTestHost(t, [
    "ForceCommand /usr/lib/openssh/sftp-server -P rename,posix-rename",
  ]);
  const relay = await startTcpRelay(t, sshd.port, 40);
  const host = testHost(relay.port, { identity: { ssh_key: { private_key: privateKey } } });
  const destination = await open(host, { a: "old", b: "old" });
  const transfer = await prepare(source, names, destination, answering({ a: "replace", b: "replace" }));
  for (const name of names) {
    const failures = run(transfer);
    // Large files are written one after the other.
    for await (const _ of watch(destination.currentPath)) {
      if (readTree(destination.currentPath)[name] !== "old") break;
    }
    relay.unplug();
    relay.cut();
    assert.match((await failures)[0]!, new RegExp(`only a part while transferring ".*/${name}"`));
    transfer.skipItems([name]);
    await destination.reconnect(testConnection(t, host).connection, client);
  }
  assert.deepEqual(await run(transfer), []);
});

test("a file that can only be written in place is finished after its window has gone and its user logged out, however long that takes", async (t) => {
  const { open, prepare, serviceHost } = await startFiles(t);
  const text = "x".repeat(20_000_000);
  const source = await open("local", { text });
  const { sshd, privateKey } = await startTestHost(t, [
    "ForceCommand /usr/lib/openssh/sftp-server -P rename,posix-rename",
  ]);
  const relay = await startTcpRelay(t, sshd.port);
  const host = testHost(relay.port, { identity: { ssh_key: { private_key: privateKey } } });
  const destination = await open(host, { text: "old" });
  const transfer = await prepare(source, ["text"], destination, answering({ text: "replace" }));
  const halfway = relay.holdAfter(text.length / 4);
  transfer.start();
  await halfway;
  const ended = serviceHost.end();
  // Longer than anything may take then that does not move on.
  for (const _ of [1, 2]) {
    await scheduler.wait(6000);
    relay.release();
    await Promise.race([relay.holdAfter(text.length / 4), ended]);
  }
  relay.release();
  await ended;
  assert.equal(statSync(join(destination.currentPath, "text")).size, text.length);
});

test("an old link gives way where no name may be hidden, but stays where nobody may make a new one", async (t) => {
  const { open, prepare } = await startFiles(t);
  const proftpd = await startProftpd(t);
  const old = { "site/current": "-> releases/1", "site/releases/1/app": "only here" };
  const newer = { "site/current": "-> releases/2" };
  const tooLong = { "site/current": `-> ${"x".repeat(4095)}` };
  for (const [rule, failure, expected, sent = newer] of [
    ['PathDenyFilter "(^|/)\\\\.[^/]*$"', /^$/, { ...old, ...newer }],
    // Only a try shows that the new one cannot be made, and by then the old one is gone. It comes back.
    ["", /^SftpError: Failure[^\n]*current".$/, old, tooLong],
    ["<Limit SYMLINK>\nDenyAll\n</Limit>", /^SftpError: Permission denied[^\n]*current".$/, old],
  ] as const) {
    const destination = await open(proftpd, { ...old, ".ftpaccess": `${rule}\n` });
    const transfer = await prepare(
      await open("local", sent),
      "all",
      destination,
      answering({ site: "merge" }),
    );
    assert.match((await run(transfer)).join("\n"), failure);
    const { ".ftpaccess": _, ...left } = readTree(destination.currentPath);
    // This server tells no relative path.
    left["site/current"] = left["site/current"]!.replace(`${destination.currentPath}/site/`, "");
    assert.deepEqual(left, expected);
  }
});

test("a file replaces a link, and not the file of the same copy to which it leads by then", async (t) => {
  const { open, prepare } = await startFiles(t);
  const tree = { log: "a new log", latest: "new" };
  const source = await open("local", tree);
  // This server follows links that lead somewhere, and describes others as links.
  const destination = await open(await startProftpd(t), { latest: "-> log" });
  const replacing = answering({ latest: "replace" });
  assert.deepEqual(await run(await prepare(source, ["log", "latest"], destination, replacing)), []);
  assert.deepEqual(readTree(destination.currentPath), tree);
});

test("a file is replaced also where nobody may remove the old one, which stays whole under its other names", async (t) => {
  const { open, prepare } = await startFiles(t);
  const { host } = await startTestHost(t, [
    "ForceCommand /usr/lib/openssh/sftp-server -P remove,posix-rename",
  ]);
  const [source, destination] = [await open("local", { log: "new" }), await open(host, { log: "old" })];
  const other = join(temporaryFolder(t), "log");
  linkSync(join(destination.currentPath, "log"), other);
  const transfer = await prepare(source, ["log"], destination, answering({ log: "replace" }));
  assert.deepEqual(await run(transfer), []);
  assert.deepEqual([readTree(destination.currentPath).log, readFileSync(other, "utf8")], ["new", "old"]);
});

test("folders are merged also where a server does not tell what a link leads to", async (t) => {
  const { open, prepare } = await startFiles(t);
  const { host } = await startTestHost(t, ["ForceCommand /usr/lib/openssh/sftp-server -P stat"]);
  const source = await open("local", { "t/a": "new" });
  const destination = await open(host, { "t/own": "kept" });
  assert.deepEqual(await run(await prepare(source, ["t"], destination, answering({ t: "merge" }))), []);
  assert.deepEqual(readTree(destination.currentPath), { "t/a": "new", "t/own": "kept" });
});

test("on a server that cannot rename over a file, the old one steps aside", async (t) => {
  const { open, prepare } = await startFiles(t);
  const { host } = await startTestHost(t, ["ForceCommand /usr/lib/openssh/sftp-server -P posix-rename"]);
  const tree = { "t/text": "new", "t/latest": "-> release 6", "t/was a link": "new", alone: "new" };
  const source = await open("local", tree);
  const old = { "t/text": "older", "t/latest": "-> release 5", "t/was a link": "-> text", alone: "older" };
  const destination = await open(host, { ...old, "t/own": "kept" });
  const answers = answering({ t: "merge", alone: "replace" });
  assert.deepEqual(await run(await prepare(source, ["t", "alone"], destination, answers)), []);
  assert.deepEqual(readTree(destination.currentPath), { ...tree, "t/own": "kept" });
});

test("on such a server, a cut line leaves either the old file or the new one in its place", async (t) => {
  const { open, prepare, client } = await startFiles(t);
  const { sshd, privateKey } = await startTestHost(t, [
    "ForceCommand /usr/lib/openssh/sftp-server -P posix-rename",
  ]);
  // The answer to a request takes a while, and whatever waits for it is not sent before the cut.
  const relay = await startTcpRelay(t, sshd.port, 20);
  const host = testHost(relay.port, { identity: { ssh_key: { private_key: privateKey } } });
  const source = await open("local", { text: "new" });
  const destination = await open(host, { text: "older" });
  const path = join(destination.currentPath, "text");
  const { ino } = statSync(path);
  const inoNow = () => statSync(path, { throwIfNoEntry: false })?.ino;
  const transfer = await prepare(source, ["text"], destination, answering({ text: "replace" }));
  const failures = run(transfer);
  for await (const _ of watch(destination.currentPath)) {
    if (inoNow() === ino) continue;
    relay.unplug();
    if (inoNow()) break;
  }
  relay.cut();
  assert.match((await failures).join(), /Connection lost/);
  await untilNobodyIsLoggedIn(sshd);
  assert.equal(readTree(destination.currentPath).text, "new");

  await destination.reconnect(testConnection(t, host).connection, client);
  assert.deepEqual(await run(transfer), []);
  assert.deepEqual(readTree(destination.currentPath), { text: "new" });
});

test("where the server would rename what a link leads to, none takes the place of a folder", async (t) => {
  const { open, prepare } = await startFiles(t);
  const old = { "site/app": "only here", "current/old": "old" };
  const destination = await open(await startProftpd(t), old);
  const source = await open("local", { current: "-> site" });
  const transfer = await prepare(source, "all", destination, answering({ current: "replace" }));
  assert.match((await run(transfer)).join(), /This server cannot rename links/);
  await transfer.close();
  await untilTidy(destination.currentPath);
  assert.deepEqual(readTree(destination.currentPath), old);
});

test("a connection that is lost while a link or folder is made is named, and a retry finds the link", async (t) => {
  const client = new LocalFileSystem();
  const folder = temporaryFolder(t);
  const session = new SftpSession(client, new SessionPath(folder), "test");
  const { signal } = new AbortController();
  const parts = { sourceLooks: new Set<string>(), options: {}, closed: signal, abandoned: signal };
  const writer = new DestinationWriter({ source: session, destination: session, ...parts });
  const origin = makeTransferEntry(emptyAttributes, "link");
  const link = { source: { path: "link", origin, targetPath: "target" }, destination: "link" };
  const lost = new SftpError(CONNECTION_LOST);
  const { mock: looking } = t.mock.method(client, "getAttrs");
  looking.mockImplementationOnce(() => Promise.reject(lost));
  t.mock.method(client, "symlink").mock.mockImplementationOnce(async (path) => {
    symlinkSync("target", path);
    throw lost;
  });
  await assert.rejects(writer.makeLink(link), lost);
  await writer.makeLink(link);
  assert.deepEqual(readTree(folder), { link: "-> target" });

  // The refusal of a folder that is there already says nothing until somebody has looked.
  const existing = { source: { path: "folder", origin }, destination: "folder" };
  await writer.makeFolder(existing);
  looking.mockImplementationOnce(() => Promise.reject(lost), looking.callCount());
  await assert.rejects(writer.makeFolder(existing), lost);
});

test("an old folder gives way only to a whole new one, or when the user says so", async (t) => {
  const { open, prepare } = await startFiles(t);
  const { host } = await startTestHost(t);
  const old = { "docs/old": "old", "docs/only here": "old" };
  for (const [from, to] of [
    ["local", host],
    [host, "local"],
  ] as const) {
    for (const [decision, expected] of [
      ["skip", old],
      ["replace", { "docs/a": "new" }],
    ] as const) {
      const source = await open(from, { "docs/a": "new" });
      execFileSync("mkfifo", [join(source.currentPath, "docs/pipe")]);
      const destination = await open(to, old);
      const asked: string[] = [];
      const transfer = await prepare(source, ["docs"], destination, async ({ doubt }) => {
        asked.push(doubt ?? "exists");
        return { behavior: doubt ? decision : "replace", forAll: false };
      });
      assert.equal((await run(transfer)).length, 1);
      assert.deepEqual(
        Object.keys(readTree(destination.currentPath)).filter((name) => name in old),
        Object.keys(old),
      );
      transfer.skipItems(["docs/pipe"]);
      assert.deepEqual(await run(transfer), []);
      assert.deepEqual(asked, ["exists", "partsSkipped"]);
      assert.deepEqual(readTree(destination.currentPath), expected);
    }
    const source = await open(from, { "docs/a": "new" });
    execFileSync("mkfifo", [join(source.currentPath, "docs/pipe")]);
    const destination = await open(to, old);
    const discarded = await prepare(source, ["docs"], destination, answering({ docs: "replace" }));
    assert.equal((await run(discarded)).length, 1);
    await discarded.close();
    await untilTidy(destination.currentPath);
    assert.deepEqual(readTree(destination.currentPath), old);
  }
});

test(
  "an old folder that can only be removed in part is named, and goes with a retry",
  needsRoot("to make a user"),
  async (t) => {
    const { open, prepare } = await startFiles(t);
    const { sshd } = await startTestHost(t);
    const { name: username, password } = makeTestUser(t);
    const uid = Number(execFileSync("id", ["-u", username]));
    const folder = temporaryFolder(t);
    writeTree(folder, { "docs/own": "old", "docs/locked/old": "folder" });
    for (const owned of [folder, join(folder, "docs")]) chownSync(owned, uid, uid);
    const destination = await open(testHost(sshd.port, { identity: { username, password } }), {}, folder);
    const source = await open("local", { "docs/a": "new" });
    const transfer = await prepare(source, ["docs"], destination, answering({ docs: "replace" }));
    const [failure] = await run(transfer);
    assert.match(
      failure!,
      /Permission denied: ".*\/\.vellmar-[^/]*\/locked\/old" while transferring ".*\/docs"/,
    );
    assert.deepEqual(readTree(join(folder, "docs")), { a: "new" });
    const [aside] = readdirSync(folder).filter((name) => name !== "docs");
    chownSync(join(folder, aside!, "locked"), uid, uid);
    assert.deepEqual(await run(transfer), []);
    assert.deepEqual(readTree(folder), { "docs/a": "new" });

    // The new folder has arrived, so nothing counts as left out.
    writeTree(folder, { "docs/locked/old": "folder" });
    const skipped = await prepare(source, ["docs"], destination, answering({ docs: "replace" }));
    assert.match((await run(skipped)).join(), /Permission denied/);
    const events: TransferEvent[] = [];
    skipped.skipItems(["docs"]);
    assert.deepEqual(await run(skipped, events), []);
    assert.deepEqual(readTree(join(folder, "docs")), { a: "new" });
    assert.deepEqual(events[0], { type: "skip", items: 0, files: 0, bytes: 0 });
  },
);

test(
  "once the user skips a folder that cannot be replaced, nothing is left of the new one",
  needsRoot("to make a user"),
  async (t) => {
    const { open, prepare } = await startFiles(t);
    const { sshd } = await startTestHost(t);
    const { name: username, password } = makeTestUser(t);
    const folder = temporaryFolder(t);
    // As in /tmp: everybody may add something, and only its owner may rename it.
    chmodSync(folder, 0o1777);
    const old = { "docs/old": "old" };
    const login = testHost(sshd.port, { identity: { username, password } });
    const destination = await open(login, old, folder);
    const source = await open("local", { "docs/a": "new", other: "new" });
    const transfer = await prepare(source, ["docs", "other"], destination, answering({ docs: "replace" }));
    assert.match((await run(transfer)).join(), /while transferring ".*\/docs"/);
    const events: TransferEvent[] = [];
    transfer.skipItems(["docs"]);
    assert.deepEqual(await run(transfer, events), []);
    assert.deepEqual(readTree(folder), { ...old, other: "new" });
    assert.deepEqual(events[0], { type: "skip", items: 1, files: 0, bytes: 0 });
  },
);

/** A host whose sessions run this command first. What it mounts is seen by no other process. */
async function startHostThatMounts(t: TestContext, command: string) {
  const script = join(temporaryFolder(t), "serve");
  writeFileSync(script, `#!/bin/sh\n${command}\nexec /usr/lib/openssh/sftp-server\n`, { mode: 0o755 });
  return (await startTestHost(t, [`ForceCommand unshare --mount ${script}`])).host;
}

test("a mounted file, which no other can replace, is written in place", needsMounts, async (t) => {
  const { open, prepare } = await startFiles(t);
  const folder = temporaryFolder(t);
  const host = await startHostThatMounts(t, `mount --bind ${folder}/t/hosts ${folder}/t/hosts`);
  writeTree(folder, { "t/hosts": "older" });
  const { ino } = statSync(join(folder, "t/hosts"));
  const destination = await open(host, {}, folder);
  const source = await open("local", { "t/hosts": "new" });
  assert.deepEqual(await run(await prepare(source, ["t"], destination, answering({ t: "merge" }))), []);
  assert.deepEqual(readTree(folder), { "t/hosts": "new" });
  assert.equal(statSync(join(folder, "t/hosts")).ino, ino);
});

test(
  "a small file for which the host's disk has no room left is a failure, and the old one stays",
  needsMounts,
  async (t) => {
    const { open, prepare } = await startFiles(t);
    const disk = temporaryFolder(t);
    const mount = `mount -t tmpfs -o size=64k tmpfs ${disk}`;
    const host = await startHostThatMounts(
      t,
      `${mount} && cd ${disk} && printf old > old && cat /dev/zero > filler`,
    );
    const source = await open("local", { old: "new text", fresh: "new text" });
    const full = await open(host, {}, disk);
    const names = async () => (await full.changeDirectory(".")).map(({ filename }) => filename).toSorted();

    const transfer = await prepare(source, ["old", "fresh"], full, answering({ old: "replace" }));
    const failures = ["old", "fresh"].map(
      (name) => `Error: There is not enough room for the file while transferring "${disk}/${name}".`,
    );
    assert.deepEqual(await run(transfer), failures);
    assert.deepEqual(await names(), ["filler", "old"]);
    const back = await open("local");
    assert.deepEqual(await run(await prepare(full, ["old"], back)), []);
    assert.deepEqual(readTree(back.currentPath), { old: "old" });

    await full.delete(["filler"]);
    assert.deepEqual(await run(transfer), []);
    assert.deepEqual(await names(), ["fresh", "old"]);
  },
);

test("a file of which a host has stored only a part is a failure, whatever the host says", async (t) => {
  const { open, prepare } = await startFiles(t);
  // As on a full disk, the beginning of a block that crosses the limit is written.
  const host = await python("asyncssh-server.py", ["prlimit", "--fsize=40000"])(t);
  const source = await open("local", { large: "x".repeat(50_000), old: "x".repeat(50_000), small: "fits" });
  const destination = await open(host, { old: "old" });
  const transfer = await prepare(source, "all", destination, answering({ old: "replace" }));
  assert.match((await run(transfer)).join("\n"), /Only a part.*\/large"\.\n.*Only a part.*\/old"\.$/);
  assert.deepEqual(readTree(destination.currentPath), { old: "old", small: "fits" });
});

test(
  "a file that can only be written in place is not cut for one that has no room",
  needsMounts,
  async (t) => {
    const { open, prepare } = await startFiles(t);
    const disk = temporaryFolder(t);
    // Without these rights, even root makes no file in such a folder.
    const serve = "exec setpriv --bounding-set=-dac_override,-fowner /usr/lib/openssh/sftp-server";
    const host = await startHostThatMounts(
      t,
      `mount -t tmpfs -o size=64k tmpfs ${disk} && cd ${disk} && printf old > text && chmod 555 . && ${serve}`,
    );
    const source = await open("local", { text: "x".repeat(100_000) });
    const full = await open(host, {}, disk);
    const transfer = await prepare(source, ["text"], full, answering({ text: "replace" }));
    assert.match((await run(transfer)).join(), /not enough room/);
    const back = await open("local");
    const readBack = async () => {
      assert.deepEqual(await run(await prepare(full, ["text"], back, answering({ text: "replace" }))), []);
      return readTree(back.currentPath).text;
    };
    assert.equal(await readBack(), "old");
    writeTree(source.currentPath, { text: "fits" });
    assert.deepEqual(await run(transfer), []);
    assert.equal(await readBack(), "fits");
  },
);

test("a file may have become shorter since it was listed, and a system file may have any size", async (t) => {
  const { open, prepare } = await startFiles(t);
  const { host } = await startTestHost(t);
  const source = await open("local", { log: "a long text" });
  const destination = await open(host);
  const transfer = await prepare(source, ["log"], destination);
  writeFileSync(join(source.currentPath, "log"), "short");
  assert.deepEqual(await run(transfer), []);
  assert.deepEqual(readTree(destination.currentPath), { log: "short" });

  // Listed with a size of 4096 bytes.
  await source.changeDirectory("/sys/kernel/mm/transparent_hugepage");
  assert.deepEqual(await run(await prepare(source, ["enabled"], destination)), []);
  assert.match(readTree(destination.currentPath).enabled!, /never/);
});

test("a file of which only a part can be read replaces nothing", async (t) => {
  const client = new LocalFileSystem();
  const folder = temporaryFolder(t);
  const tree = { source: "the whole", part: "the", old: "kept" };
  writeTree(folder, tree);
  const open = client.createReadStream;
  t.mock.method(client, "createReadStream", (_: string, size: number) => open(join(folder, "part"), size));
  const session = new SftpSession(client, new SessionPath(folder), "test");
  const { signal } = new AbortController();
  const parts = { source: session, destination: session, sourceLooks: new Set<string>(), options: {} };
  const writer = new DestinationWriter({ ...parts, closed: signal, abandoned: signal });
  const source = { path: "source", origin: await session.getEntry("source") };
  const writing = writer.copyFile({ source, destination: "old", mayExist: true }, () => {});
  await assert.rejects(writing, /has become shorter/);
  assert.deepEqual(readTree(folder), tree);
});

test("a folder that is closed to others stays closed in a copy, since its files may be open", async (t) => {
  const { open, prepare } = await startFiles(t);
  const { host } = await startTestHost(t);
  const modes = { t: 0o755, "t/private": 0o700, "t/group": 0o750, "t/read-only": 0o555 };
  const source = await open("local", { "t/private/file": "1", "t/group/file": "2", "t/read-only/file": "3" });
  for (const [name, mode] of Object.entries(modes)) chmodSync(join(source.currentPath, name), mode);
  for (const to of [host, "local"] as const) {
    const destination = await open(to);
    const modeOf = (name: string) => statSync(join(destination.currentPath, name)).mode & 0o777;
    const transfer = await prepare(source, ["t"], destination);
    // The first run ends before any folder is made, and the second finds none of them.
    renameSync(destination.currentPath, `${destination.currentPath}.away`);
    assert.equal((await run(transfer)).length, 1);
    renameSync(`${destination.currentPath}.away`, destination.currentPath);
    assert.deepEqual(await run(transfer), []);
    assert.deepEqual(Object.keys(modes).map(modeOf), [0o755, 0o700, 0o750, 0o755]);
  }
});

test("a retry replaces no file that somebody has made since", async (t) => {
  const { open, prepare } = await startFiles(t);
  const { host } = await startTestHost(t);
  const source = await open("local", { "t/config": "first draft", report: "mine" });
  for (const to of [host, "local"] as const) {
    const destination = await open(to);
    const transfer = await prepare(source, ["t", "report"], destination);
    // Nothing is copied yet when the first folder cannot be made.
    writeTree(destination.currentPath, { t: "in the way" });
    assert.equal((await run(transfer)).length, 1);
    rmSync(join(destination.currentPath, "t"));
    const since = { "t/config": "hours of work", report: "a colleague's" };
    writeTree(destination.currentPath, since);
    const failure = (name: string) =>
      `Error: Another file has come there since the copy began while transferring "${destination.currentPath}/${name}".`;
    assert.deepEqual((await run(transfer)).toSorted(), [failure("report"), failure("t/config")]);
    assert.deepEqual(readTree(destination.currentPath), since);
    transfer.skipItems(["t/config"]);
    rmSync(join(destination.currentPath, "report"));
    assert.deepEqual(await run(transfer), []);
    assert.deepEqual(readTree(destination.currentPath), { ...since, report: "mine" });
  }
});

test("a retry replaces what the copy itself has left in a new place, of which the lost line has not told", async (t) => {
  const client = new LocalFileSystem();
  const folder = temporaryFolder(t);
  writeTree(folder, { source: "first" });
  const session = new SftpSession(client, new SessionPath(folder), "test");
  const parts = { source: session, destination: session, sourceLooks: new Set<string>(), options: {} };
  const { signal } = new AbortController();
  const writer = new DestinationWriter({ ...parts, closed: signal, abandoned: signal });
  const lost = new SftpError(CONNECTION_LOST);
  const { renameOver } = client;
  t.mock.method(client, "renameOver", async (...args: Parameters<typeof renameOver>) => {
    await renameOver.apply(client, args);
    if (readTree(folder).new !== "first") return;
    t.mock.method(client, "getAttrs").mock.mockImplementationOnce(() => Promise.reject(lost));
    throw lost;
  });
  const file = { source: { path: "source", origin: await session.getEntry("source") }, destination: "new" };
  const copy = () => writer.copyFile(file, () => {});
  await assert.rejects(copy(), lost);
  writeTree(folder, { source: "built again since" });
  await copy();
  assert.deepEqual(readTree(folder), { source: "built again since", new: "built again since" });
});

test("a copy can be given up at once when its server has fallen silent", async (t) => {
  const { open, prepare } = await startFiles(t);
  const { sshd, privateKey } = await startTestHost(t);
  const relay = await startTcpRelay(t, sshd.port);
  const host = testHost(relay.port, { identity: { ssh_key: { private_key: privateKey } } });
  const source = await open("local", { large: "x".repeat(30_000_000) });
  const destination = await open(host);
  const transfer = await prepare(source, ["large"], destination);
  const silent = relay.holdAfter(5_000_000);
  const speeds: number[] = [];
  const stopped = new Promise<void>((resolve) =>
    transfer.subscribe((event) => {
      if (event.type !== "progress") return;
      speeds.push(event.speed);
      if (event.speed === 0 && event.transferred > 0) resolve();
    }),
  );
  transfer.start();
  await silent;
  await stopped;
  await transfer.close();
  relay.release();
  await untilTidy(destination.currentPath);
  assert.deepEqual(readTree(destination.currentPath), {});
});

test("a refusal that comes after a copy was given up leads to no other way of writing over a file", async (t) => {
  const client = new LocalFileSystem();
  const folder = temporaryFolder(t);
  const tree = { source: "new", old: "kept" };
  writeTree(folder, tree);
  const session = new SftpSession(client, new SessionPath(folder), "test");
  const copy = new AbortController();
  const parts = { source: session, destination: session, sourceLooks: new Set<string>(), options: {} };
  const abandoned = new AbortController().signal;
  const writer = new DestinationWriter({ ...parts, closed: copy.signal, abandoned });
  t.mock.method(client, "createWriteStream").mock.mockImplementationOnce(async () => {
    copy.abort();
    throw Object.assign(new Error("EACCES"), { code: "EACCES" });
  });
  const source = { path: "source", origin: await session.getEntry("source") };
  const writing = writer.copyFile({ source, destination: "old", mayExist: true }, () => {});
  await assert.rejects(writing, { name: "AbortError" });
  assert.deepEqual(readTree(folder), tree);
});

test("a copy that was given up is not over before the file is whole that it writes in place, however slow the host is", async (t) => {
  const client = new LocalFileSystem();
  const folder = temporaryFolder(t);
  writeTree(folder, { source: "x".repeat(100), old: "old" });
  const session = new SftpSession(client, new SessionPath(folder), "test");
  const [data] = await session.getDirectoryData([await session.getEntry("source")]);
  const refusal = Object.assign(new Error("EACCES"), { code: "EACCES" });
  t.mock.method(client, "createWriteStream", () => Promise.reject(refusal));
  const blocks = Array.from({ length: 100 }, () => Buffer.from("x"));
  const read = async () => blocks.pop() ?? Buffer.alloc(0);
  t.mock.method(client, "createReadStream", async () => ({ read, close: async () => {} }));
  let asked = Promise.withResolvers<() => void>();
  const overwriteInPlace = client.overwriteInPlace.bind(client);
  t.mock.method(client, "overwriteInPlace", async (path: string) => {
    const writer = await overwriteInPlace(path);
    const write = async (block: Buffer) => {
      await new Promise<void>((goOn) => asked.resolve(goOn));
      await writer.write(block);
    };
    return { write, close: () => writer.close() };
  });
  t.mock.timers.enable({ apis: ["setTimeout", "setInterval"] });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.timers.reset();
    syncBuiltinESMExports();
  });

  const item = { data: data!, behavior: "merge", newName: "old", clashes: true } as const;
  const copy = new TransferStream(session, session, [item]);
  let isOver = false;
  void copy.settled.then(() => {
    isOver = true;
  });
  copy.start();
  await asked.promise;
  void copy.close();
  // More than eight minutes.
  for (let block = 0; block < 100; block++) {
    const goOn = await asked.promise;
    assert.ok(!isOver, `it was over after ${block} of 100 blocks`);
    asked = Promise.withResolvers();
    t.mock.timers.tick(5000);
    goOn();
  }
  await copy.settled;
  assert.deepEqual(readTree(folder), { source: "x".repeat(100), old: "x".repeat(100) });
});
