import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { chmodSync, mkdirSync, readdirSync } from "node:fs";
import fs from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { test } from "node:test";
import { SftpReadLinkError, SftpSessionError, SftpUserError } from "#shared/files/errors.ts";
import { readTree, writeTree } from "#testing/file-trees.ts";
import { DEEP_FOLDER, ENDLESS_FOLDER, startHostileSftpServer } from "#testing/hostile-sftp-server.ts";
import { ownUserName, testConnection, testHost } from "#testing/ssh-connection.ts";
import { startTcpRelay } from "#testing/tcp-relay.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { startTestHost } from "../../ssh/test-host.ts";
import { FlatpakHostFileSystem } from "../file-systems/flatpak-host-file-system.ts";
import { LocalFileSystem } from "../file-systems/local-file-system.ts";
import { answering, run, startFiles } from "../test-files.ts";
import { LocalSftpSession, listDrives } from "./local-sftp-session.ts";
import { SessionPath } from "./session-path.ts";

test("a host and the local disk list, rename and delete alike", async (t) => {
  const { open } = await startFiles(t);
  for (const place of ["local", (await startTestHost(t)).host] as const) {
    const outside = temporaryFolder(t);
    writeTree(outside, { kept: "safe" });
    const many = Object.fromEntries(Array.from({ length: 1500 }, (_, n) => [`tree/many/${n}`, ""]));
    const stays = { "a/b": "inner", ".hidden": "secret" };
    const session = await open(place, {
      ...stays,
      ...many,
      "a\\b": "",
      "Notes.TXT": "12345",
      "tree/out": `-> ${outside}`,
      link: "-> a",
    });
    const folder = session.currentPath;
    chmodSync(join(folder, "Notes.TXT"), 0o4640);

    const entries = new Map((await session.changeDirectory(".")).map((entry) => [entry.filename, entry]));
    const shown = ["Notes.TXT", ".hidden", "link", "a"].map((name) => {
      const { extension, permissions, isHidden } = entries.get(name)!;
      return [extension, permissions, isHidden];
    });
    assert.deepEqual(shown, [
      ["txt", "-rwSr-----", false],
      ["file", "-rw-r--r--", true],
      ["link", "lrwxrwxrwx", false],
      ["folder", "drwxr-xr-x", false],
    ]);
    const group = execFileSync("id", ["-gn"], { encoding: "utf8" }).trim();
    assert.deepEqual(entries.get("link")!.ownership, { user: ownUserName, group });
    const targets = await Promise.all(["link", "a\\b"].map((name) => session.followLink(name)));
    assert.deepEqual(
      targets.map(({ isDirectory }) => isDirectory),
      [true, false],
    );
    assert.equal((await session.changeDirectory("tree/many/")).length, 1500);
    await assert.rejects(session.changeDirectory("0"), SftpReadLinkError);
    await assert.rejects(session.changeDirectory("missing"), /tree\/many\/missing/);
    await session.changeDirectory("../..");
    assert.equal(session.currentPath, folder);

    await assert.rejects(session.rename("Notes.TXT", ".hidden"), /Name is already used/);
    await assert.rejects(session.rename("Notes.TXT", "a/c"), SftpSessionError);
    await assert.rejects(session.newFolder("a"), SftpSessionError);
    await session.rename("Notes.TXT", "notes.txt");
    await session.editPermissions("notes.txt", 0o100646);
    await session.newFolder("new");
    await session.delete(["a\\b", "tree", "link"]);
    await assert.rejects(session.delete(["link"]), /No such file/);
    assert.deepEqual(readTree(folder), { ...stays, "notes.txt": "646: 12345", new: "folder" });
    assert.deepEqual(readTree(outside), { kept: "safe" });
  }
});

test("files of a distant host that are deleted together do not wait for each other", async (t) => {
  const { open } = await startFiles(t);
  const { sshd, privateKey } = await startTestHost(t);
  const relay = await startTcpRelay(t, sshd.port, 100);
  const host = testHost(relay.port, { identity: { ssh_key: { private_key: privateKey } } });
  const names = Array.from({ length: 200 }, (_, number) => `${number}`);
  const session = await open(host, Object.fromEntries(names.map((name) => [name, ""])));
  const start = performance.now();
  await session.delete(names);
  assert.deepEqual(readTree(session.currentPath), {});
  // One by one, the line alone would take longer.
  assert.ok(performance.now() - start < names.length * 200);
});

test("a folder is not deleted in part when something in it cannot be read", async (t) => {
  const { open } = await startFiles(t);
  const { host } = await startTestHost(t);
  const session = await open(host, { "t/a": "1", "t/sub/b": "2" });
  // A name of an older system, which is no UTF-8.
  mkdirSync(Buffer.from(join(session.currentPath, "t/Büro"), "latin1"));
  await assert.rejects(session.delete(["t"]), /No such file/);
  assert.equal(readdirSync(join(session.currentPath, "t"), { recursive: true }).length, 4);
});

test("the names of a hostile server lead nothing out of its folder", async (t) => {
  const { open, prepare, files, client } = await startFiles(t);
  const around = temporaryFolder(t);
  const { port, removed } = await startHostileSftpServer(t, {
    "/": [
      ["tree", "folder"],
      ["../top", "file"],
    ],
    "/tree": [
      ["../../x", "file"],
      [join(around, "y"), "file"],
      ["../../z", "folder"],
      ["", "file"],
      ["twice", "link", join(around, "linked")],
      ["twice", "file"],
      ["good", "file"],
    ],
  });
  const hostile = await files.connect(
    testConnection(t, testHost(port, { identity: { password: "any" } })).connection,
    client,
  );
  const destination = await open("local", { ".keep": "" }, join(around, "into"));
  const failures = await run(await prepare(hostile, "all", destination));
  assert.equal(failures.length, 7, failures.join("\n"));
  assert.deepEqual(readTree(around), { "into/.keep": "", "into/tree/good": "planted" });

  await assert.rejects(hostile.delete(["tree"]), SftpSessionError);
  await assert.rejects(hostile.delete(["../top"]), /is not allowed/);
  await assert.rejects(files.download(hostile.folder, "../top", "hostile"), /is not allowed/);
  assert.deepEqual(removed, []);
});

test("a folder or path without an end is given up, at once by the user and in the end by itself", async (t) => {
  const { open, prepare, files, client } = await startFiles(t);
  const { port } = await startHostileSftpServer(t, {
    "/": [["endless", "folder"]],
    [ENDLESS_FOLDER]: [],
    [DEEP_FOLDER]: [["file", "file"]],
  });
  const host = testHost(port, { identity: { password: "any" } });
  const session = await files.connect(testConnection(t, host).connection, client);
  const entries = await session.changeDirectory("/");
  const local = await files.connectLocal();

  const listing = session.changeDirectory("endless");
  const deleting = new AbortController();
  const copying = files.copy(session.folder, entries, local.folder, answering({}), deleting.signal);
  session.stopWork();
  await assert.rejects(listing, SftpUserError);
  deleting.abort();
  await assert.rejects(copying, SftpUserError);
  await assert.rejects(session.changeDirectory("endless"), /too many entries/);
  assert.equal((await session.changeDirectory(".")).length, 1);

  await session.changeDirectory(DEEP_FOLDER);
  const merging = prepare(await open("local", { file: "" }), "all", session, answering({ file: "merge" }));
  await assert.rejects(merging, /path that is too long/);
});

test("backslashes and drives count only on the local disk of Windows", async (t) => {
  const cases = [
    [false, "/home", "a/b/", "/home/a/b"],
    [false, "/home", "/etc", "/etc"],
    [false, "/home", "C:\\x", "/home/C:\\x"],
    [false, "/", "..", "/"],
    [true, "C:\\Users\\x", ".", "C:/Users/x"],
    [true, "C:/Users", "..", "C:/"],
    [true, "C:/Users", "a:b", "C:/Users/a:b"],
    [true, "/", "D:", "D:/"],
    [true, "C:/", "\\\\server\\share\\x", "//server/share/x"],
  ] as const;
  for (const [isWindows, folder, path, joined] of cases) {
    assert.equal(new SessionPath(folder, { isWindows }).join(path), joined);
  }
  const windows = new SessionPath("C:/", { isWindows: true });
  assert.deepEqual(
    ["..\\x", "x:stream", "x"].map((name) => windows.isPlainName(name)),
    [false, false, true],
  );
  // What is put into the list of drives would land in the root of one of them.
  assert.deepEqual(
    [true, false].map((isWindows) => new SessionPath("/", { isWindows }).isPlainName("x")),
    [false, true],
  );

  const session = new LocalSftpSession(new LocalFileSystem({ isWindows: true }), windows, "local");
  await session.changeDirectory("..");
  assert.deepEqual([session.currentPath, session.isAtRoot], ["/", true]);
  const drives = await listDrives(async (root) => assert.match(root, /^[CZ]:\\$/));
  assert.deepEqual(
    drives.map(({ filename, isDirectory, isSelectable }) => [filename, isDirectory, isSelectable]),
    [
      ["C:", true, false],
      ["Z:", true, false],
    ],
  );

  t.mock.method(fs, "realpath", async () => {
    throw Object.assign(new Error("EISDIR"), { code: "EISDIR" });
  });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
  const folder = temporaryFolder(t);
  writeTree(folder, { "real/file": "", link: "-> real" });
  const ramDisk = new LocalFileSystem({ isWindows: true });
  assert.equal(await ramDisk.realpath(join(folder, "link")), join(folder, "real"));
});

test("inside the sandbox, the mount of the machine's disk never shows", async (t) => {
  const prefix = temporaryFolder(t);
  writeTree(prefix, { "home/file": "text" });
  const client = new FlatpakHostFileSystem(prefix);
  await client.symlink("/home/absolute", "/home/file");
  await client.symlink("/home/relative", "file");
  assert.deepEqual(readTree(prefix), {
    "home/file": "text",
    "home/absolute": `-> ${prefix}/home/file`,
    "home/relative": "-> file",
  });
  assert.deepEqual(
    [await client.realpath("/"), await client.readlink("/home/absolute")],
    ["/", "/home/file"],
  );
  assert.equal((await client.readdir(`${prefix}/home`)).length, 3);
  await assert.rejects(client.createReadStream("/home/missing", 0), { message: /open '\/home\/missing'$/ });
});
