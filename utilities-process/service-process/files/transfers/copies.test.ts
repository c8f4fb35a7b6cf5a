/*
 * Copies files between sessions and checks the trees that come out, the questions asked on the way
 * and the failures left over. In most tests open makes a session in a new folder, prepare lists
 * the source and asks for a transfer, and run starts it and gives its failures. An empty list
 * means that the copy has ended well. A transfer that ended with failures can be started again
 * after some are skipped or mended, so several tests run one transfer more than once, and the
 * order of their steps matters. Other tests build sessions or streams directly over the local
 * disk, to change single operations of it.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import {
  chmodSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { PERMISSION_DENIED, SftpError } from "#native/libvellmar/sftp-answer.ts";
import { SftpUserError } from "#shared/files/errors.ts";
import { emptyAttributes, makeTransferEntry } from "#shared/files/file-entry.ts";
import type { FileSession } from "#shared/files/file-session.ts";
import type {
  TransferAnswer,
  TransferBehavior,
  TransferEvent,
  TransferQuestion,
} from "#shared/files/transfer.ts";
import { type FileTree, readTree, writeTree } from "#testing/file-trees.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { testConnection, testHost } from "#testing/ssh-connection.ts";
import { makeTestUser } from "#testing/sshd.ts";
import { startTcpRelay } from "#testing/tcp-relay.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { startTestHost, untilNobodyIsLoggedIn } from "../../ssh/test-host.ts";
import { LocalFileSystem } from "../file-systems/local-file-system.ts";
import { SessionPath } from "../sessions/session-path.ts";
import { SftpSession } from "../sessions/sftp-session.ts";
import { answering, run, startFiles, untilTidy } from "../test-files.ts";
import { createTransferStream } from "./create-transfer-stream.ts";
import { runTogether } from "./run-together.ts";
import { TransferStream } from "./transfer-stream.ts";

/**
 * Larger than each amount after which a relay below is told to hold, 1 to 12 million bytes, so a
 * copy of it is still under way at that point. Random bytes also make a missing or misplaced piece
 * show when the whole is compared.
 */
const LARGE = randomBytes(30_000_000);

/** A session in a folder of this machine that has another path there, as on another machine. */
function sessionAt(path: string, folder: string, { isWindows = false } = {}): SftpSession {
  // Each session has a disk object of its own. The proxy has no trap for assignments, so a method
  // assigned to the client lands on this object and changes one side of a copy only.
  const disk = new LocalFileSystem();
  const client = new Proxy(disk, {
    get: (_, name: keyof LocalFileSystem) => {
      const value = disk[name];
      if (typeof value !== "function") return value;
      // The slash added to both sides keeps the match to whole names. With the path "/opt/app",
      // the argument "/opt/app/config" becomes the real folder plus "/config", and "/opt/app"
      // itself matches too, but "/opt/apple" stays as it is. Arguments that are no strings pass
      // unchanged.
      const toReal = (argument: unknown) =>
        typeof argument === "string" && `${argument}/`.startsWith(`${path}/`)
          ? folder + argument.slice(path.length)
          : argument;
      return async (...args: unknown[]) => {
        // The method runs on the disk itself, not on the proxy, so the calls it makes on its own
        // object get real paths and are not translated a second time. A result that is a string is
        // translated back, or else the session would see the real folder. Paths inside a returned
        // object are not touched.
        const result = await (value as (...args: unknown[]) => unknown).apply(disk, args.map(toReal));
        return typeof result === "string" ? result.replace(folder, path) : result;
      };
    },
  });
  return new SftpSession(client, new SessionPath(path, { isWindows }), folder);
}

/**
 * The host that is returned has the relay's port, so whatever a test opens with it can be held or
 * cut on the way. The server behind keeps running, which lets a test connect again with the same
 * host and ask the server who is still logged in.
 */
async function startBehindRelay(t: TestContext) {
  const { sshd, privateKey } = await startTestHost(t);
  const relay = await startTcpRelay(t, sshd.port);
  return { sshd, relay, host: testHost(relay.port, { identity: { ssh_key: { private_key: privateKey } } }) };
}

test("a tree goes to one host, to a second and back, and stays the same", async (t) => {
  const { open, prepare, files } = await startFiles(t);
  // Names with a colon, a backslash, a line feed or other scripts must not be taken for separators
  // or be recoded by any station. The 200 small files spread over seven folders by their
  // remainder, so file 9 lies in "top/many/2".
  const tree: FileTree = {
    "top/empty file": "",
    "top/empty folder": "folder",
    "top/a:b/back\\slash/line\nfeed": "awkward",
    "top/日本語.txt": "text",
    "top/run": "#!/bin/sh",
    "top/link": "-> run",
    "top/dangling": "-> /no\\where",
    "top/large": "x".repeat(3_000_000),
    ...Object.fromEntries(Array.from({ length: 200 }, (_, n) => [`top/many/${n % 7}/${n}`, `file ${n}`])),
  };
  const [first, second] = await Promise.all([startTestHost(t), startTestHost(t)]);
  const stations = [
    await open("local", tree),
    await open(first.host),
    await open(second.host),
    await open("local"),
  ];
  // Adds the set-user-ID bit to an executable file at the source alone. The stations after it are
  // compared with the tree as written, which says nothing of this bit.
  chmodSync(join(stations[0]!.currentPath, "top/run"), 0o4755);
  // The slice starts at the second station, so its index is that of the station before: index 0
  // pairs the local source with the first host, index 2 the second host with the last local
  // folder. Each copy thus starts from what the one before has made.
  for (const [index, to] of stations.slice(1).entries()) {
    const events: TransferEvent[] = [];
    assert.deepEqual(await run(await prepare(stations[index]!, ["top"], to), events), []);
    assert.deepEqual(readTree(to.currentPath), tree);
    // The tree has 205 files, so even a single event for each file would exceed this bound.
    assert.ok(events.length < 100, "progress is gathered");
  }

  // Each dropped path arrives under its last name only, without the folders above it. The new
  // folder is empty, so the answers can be empty, too. Each transfer is run to its end before the
  // next one is asked for.
  const dropped = await open(first.host);
  const paths = ["top/many", "top/a:b/back\\slash"].map((path) => join(stations[0]!.currentPath, path));
  for await (const transfer of files.copyPaths(paths, dropped.folder, answering({}))) await run(transfer);
  assert.deepEqual(readdirSync(dropped.currentPath), ["back\\slash", "many"]);
});

/**
 * The limit is set in the shell and kept by the server that takes its place. Of ten descriptors
 * three go to standard input, output and error, so at most seven are left for files and folders.
 */
const FEW_FILES = ['ForceCommand sh -c "ulimit -n 10; exec /usr/lib/openssh/sftp-server"'];

test("a tree is copied and deleted also where a server lets only a few files be open at once", async (t) => {
  const { open, prepare } = await startFiles(t);
  const { host } = await startTestHost(t, FEW_FILES);
  // The remainder gives 50 folders of two files each: folder 3 holds the files 3 and 53. Both
  // walking and copying would thus run out of descriptors if they opened everything they could at
  // once.
  const tree = Object.fromEntries(Array.from({ length: 100 }, (_, n) => [`top/${n % 50}/${n}`, `file ${n}`]));
  const [from, between, to] = [await open("local", tree), await open(host), await open("local")];
  assert.deepEqual(await run(await prepare(from, ["top"], between)), []);
  assert.deepEqual(await run(await prepare(between, ["top"], to)), []);
  assert.deepEqual(readTree(to.currentPath), tree);
  await between.delete(["top"]);
  assert.deepEqual(readTree(between.currentPath), {});
});

// Each server is the source of one copy and the destination of the other, so both copies draw on
// the same few descriptors. If each copy kept files open on one side while it waited for the other
// side, neither might end.
test("two such servers can copy to each other at the same time", async (t) => {
  const { open, prepare } = await startFiles(t);
  const sessions = ["one", "other"].map(async (top) => {
    const tree = Object.fromEntries(Array.from({ length: 100 }, (_, n) => [`${top}/${n}`, `file ${n}`]));
    return open((await startTestHost(t, FEW_FILES)).host, tree);
  });
  const [here, there] = (await Promise.all(sessions)) as [FileSession, FileSession];
  const copies = [await prepare(here, ["one"], there), await prepare(there, ["other"], here)];
  assert.deepEqual(await Promise.all(copies.map((copy) => run(copy))), [[], []]);
  // Comparing the two sides with each other is enough, since each must now hold its own folder and
  // the other's.
  assert.deepEqual(readTree(here.currentPath), readTree(there.currentPath));
});

test("an absolute link of a host stays absolute, also where a relative text would be as long", async (t) => {
  const { open, prepare } = await startFiles(t);
  const source = await open((await startTestHost(t)).host);
  // The way up takes "../" for each folder, which is here as long as what both paths begin with.
  const shared = join(source.currentPath, "x".repeat(3 - (source.currentPath.length % 3) + 1));
  // The padding makes the length of the shared path plus one a multiple of three. If the current
  // path has 20 characters, two are added after a slash, which gives 23. The folder then lies 24 /
  // 3 = 8 levels deeper, and eight times "../" has 24 characters, just as many as the shared path
  // with its slash. The two spellings of the link are then equally long, so its length cannot tell
  // which one the host holds.
  const folder = join(shared, "a/".repeat((shared.length + 1) / 3));
  const link = { data: `-> ${shared}/data` };
  writeTree(folder, link);
  const destination = await open("local");
  await source.changeDirectory(folder);
  assert.deepEqual(await run(await prepare(source, "all", destination)), []);
  assert.deepEqual(readTree(destination.currentPath), link);
});

test("each clash is settled as the user answers", async (t) => {
  const { open, prepare } = await startFiles(t);
  const { host } = await startTestHost(t);
  const sources = {
    "merged/sub/new": "1",
    "merged/same": "2",
    "merged/link": "-> x",
    replaced: "3",
    ".rc/a": "4",
    README: "5",
  };
  for (const [from, to] of [
    ["local", host],
    [host, "local"],
  ] as const) {
    const source = await open(from, { ...sources, fresh: "6" });
    // ".Copy of rc" is taken already, so the duplicate of ".rc" has to go one step further, to
    // ".Copy of Copy of rc", with the dot still in front. "readme" differs from "README" only in
    // case and must count as a clash even on a disk that keeps both.
    const kept = {
      "merged/sub/old": "o",
      "merged/link": "-> x",
      ".rc/a": "o",
      ".Copy of rc": "o",
      readme: "o",
    };
    // The old text of "merged/same" is longer than the new one, so a copy that wrote over it
    // without cutting it off would leave a rest behind. "replaced" is a folder here but a file in
    // the source.
    const destination = await open(to, { ...kept, "merged/same": "a longer text", "replaced/inner": "o" });
    const asked: TransferQuestion[] = [];
    const ask = answering(
      { merged: "merge", replaced: "replace", ".rc": "duplicate", README: "skip" },
      asked,
    );
    const names = ["merged", "replaced", "fresh", ".rc", "README"];
    assert.deepEqual(await run(await prepare(source, names, destination, ask)), []);
    assert.deepEqual(readTree(destination.currentPath), {
      ...kept,
      "merged/sub/new": "1",
      "merged/same": "2",
      replaced: "3",
      ".Copy of Copy of rc/a": "4",
      fresh: "6",
    });
    // Four questions for five names: "fresh" meets nothing, and the clashes inside "merged" are
    // covered by the answer for that folder. The second value tells of the source, hence false for
    // "replaced", which is a folder only at the destination. The first value is true just for
    // "README", the last clash.
    assert.deepEqual(
      asked.map(({ isSingle, isDirectory }) => [isSingle, isDirectory]),
      [
        [false, true],
        [false, false],
        [false, true],
        [true, false],
      ],
    );

    // After the first copy all five names exist at the destination, "fresh" included. Skipping all
    // of them leaves nothing to copy, and then there is no transfer but null.
    assert.equal(
      await prepare(source, names, destination, async () => ({ behavior: "skip", forAll: true })),
      null,
    );
    // A question that fails ends the preparation with the same kind of error, so the caller can
    // tell a user's refusal from a failed copy.
    await assert.rejects(
      prepare(source, names, destination, () => Promise.reject(new SftpUserError())),
      SftpUserError,
    );
  }
});

test("a name that is spelt with other code points clashes, too, since a Mac would take both for one", async (t) => {
  const { open, prepare } = await startFiles(t);
  const source = await open("local", { "Caf\u00e9": "new" });
  const destination = await open("local", { "Cafe\u0301": "old" });
  const asked: TransferQuestion[] = [];
  assert.equal(await prepare(source, "all", destination, answering({ "Caf\u00e9": "skip" }, asked)), null);
  assert.equal(asked.length, 1);
});

// An answer for all reaches only clashes of a like kind. "Replace" for "a" settles "b" and "c",
// files that meet files, but "uploads" and "data", which meet folders, are still asked about.
// "Skip" for "data" then covers the folder "more", while "c" keeps to the earlier answer and is
// replaced.
test("files that are replaced without a question take no folder with them", async (t) => {
  const { open, prepare } = await startFiles(t);
  const files = { a: "new", b: "new", c: "new" };
  const source = await open("local", { ...files, "uploads/new": "", "more/new": "", data: "a file" });
  const kept = { "uploads/old": "", "more/old": "", "data/old": "" };
  const destination = await open("local", { a: "old", b: "old", c: "old", ...kept });
  const asked: string[] = [];
  const answers: Record<string, TransferAnswer> = {
    a: { behavior: "replace", forAll: true },
    uploads: { behavior: "merge", forAll: false },
    data: { behavior: "skip", forAll: true },
  };
  const ask = async ({ text }: TransferQuestion) => {
    asked.push(text);
    return answers[text]!;
  };
  await run(await prepare(source, ["a", "uploads", "b", "data", "more", "c"], destination, ask));
  assert.deepEqual(readTree(destination.currentPath), { ...files, ...kept, "uploads/new": "" });
  assert.deepEqual(asked, ["a", "uploads", "data"]);
});

// The names are given in the order of the items. "Copy of a" comes first and keeps its name, so
// "a" moves on to "Copy of Copy of a". With "b" it is the other way round: "b" takes "Copy of b",
// and the item that really has this name has to give way, though nothing at the destination had
// it.
test("a duplicate never takes the name of another item of its copy", async (t) => {
  const { open, prepare } = await startFiles(t);
  const source = await open("local", { "Copy of a": "1", a: "2", b: "3", "Copy of b": "4" });
  const destination = await open("local", { a: "old", b: "old" });
  const ask = async () => ({ behavior: "duplicate", forAll: true }) as const;
  await run(await prepare(source, ["Copy of a", "a", "b", "Copy of b"], destination, ask));
  assert.deepEqual(readTree(destination.currentPath), {
    a: "old",
    b: "old",
    "Copy of a": "1",
    "Copy of Copy of a": "2",
    "Copy of b": "3",
    "Copy of Copy of b": "4",
  });
});

test("items are copied as they are now, not as the panel has listed them", async (t) => {
  const { open, files } = await startFiles(t);
  const source = await open("local", { grown: "1", changed: "a file", moved: "last copy" });
  const destination = await open("local", { moved: "last copy" });
  const listed = await source.changeDirectory(".");
  // From here on the listing is out of date: "grown" gets a longer text, "changed" turns from a
  // file into a folder, and "moved" is gone.
  for (const { filename } of listed) rmSync(join(source.currentPath, filename));
  const now = { grown: "#!/bin/sh", "changed/inner": "" };
  writeTree(source.currentPath, now);
  const copy = (moved: TransferBehavior) =>
    files.copy(source.folder, listed, destination.folder, answering({ moved }));

  // Replacing "moved" needs the source, which is missing, so the preparation fails as a whole. The
  // same item does no harm when it is skipped, as the next call shows.
  await assert.rejects(copy("replace"), /No such file: ".*\/moved"/);
  const transfer = (await copy("skip"))!;
  // The transfer announces the nine bytes that "grown" has now, not the one byte of the listing.
  // The empty file in "changed" adds nothing.
  assert.equal(transfer.description.length, now.grown.length);
  assert.deepEqual(await run(transfer), []);
  assert.deepEqual(readTree(destination.currentPath), { ...now, moved: "last copy" });
});

test("a file that cannot be read costs nothing of what it was to replace", async (t) => {
  const { open, prepare } = await startFiles(t);
  const { host } = await startTestHost(t);
  const source = await open(host, { gone: "new", read: "new", "folder/inner": "new" });
  execFileSync("mkfifo", [join(source.currentPath, "pipe")]);
  const old = { "gone/inner": "old", "read/inner": "old", "folder/old": "old", pipe: "old" };
  const destination = await open("local", old);
  const replacing = { gone: "replace", read: "replace", folder: "replace", pipe: "replace" } as const;
  const transfer = await prepare(source, Object.keys(replacing), destination, answering(replacing));
  // The file goes only after the preparation has seen it, so its absence comes out during the run.
  // By then the answer to replace the folder of that name has been given, and this folder must
  // still be there afterwards.
  rmSync(join(source.currentPath, "gone"));
  const failures = (await run(transfer)).map((failure) => failure.slice(0, failure.indexOf(" while")));
  assert.deepEqual(failures.toSorted(), [
    "Error: Pipes, sockets and devices cannot be copied",
    "SftpError: No such file",
  ]);
  const replaced = { read: "new", "folder/inner": "new" };
  assert.deepEqual(readTree(destination.currentPath), { "gone/inner": "old", pipe: "old", ...replaced });

  // The second run takes up only what failed. The file is back and now replaces the old folder,
  // while the pipe, which would fail again, is taken out first.
  writeTree(source.currentPath, { gone: "back" });
  transfer.skipItems(["pipe"]);
  assert.deepEqual(await run(transfer), []);
  assert.deepEqual(readTree(destination.currentPath), { gone: "back", pipe: "old", ...replaced });
});

test("failed items wait for the user, who retries or skips them", async (t) => {
  const { open, prepare } = await startFiles(t);
  const { host } = await startTestHost(t);
  const source = await open(host, {
    "t/a": "first",
    "t/gone": "back",
    "t/z": "last",
    "t/full": "x".repeat(600_000),
  });
  const destination = await open("local", { "t/gone": "old", "t/full/inner": "old" });
  execFileSync("mkfifo", [join(source.currentPath, "t/pipe")]);
  const transfer = await prepare(source, ["t"], destination, answering({ t: "merge" }));
  rmSync(join(source.currentPath, "t/gone"));
  const at = (name: string) => ` while transferring "${destination.currentPath}/t/${name}".`;
  const pipeFailure = `Error: Pipes, sockets and devices cannot be copied${at("pipe")}`;
  // The failures are sorted since files are copied side by side and may fail in any order. Merging
  // "t" does not allow a file to replace a folder inside it, so "t/full" fails and the old folder
  // stays.
  assert.deepEqual((await run(transfer)).toSorted(), [
    `Error: A folder of the same name is in the way${at("full")}`,
    pipeFailure,
    `SftpError: No such file${at("gone")}`,
  ]);
  const kept = { "t/a": "first", "t/z": "last", "t/full/inner": "old" };
  assert.deepEqual(readTree(destination.currentPath), { ...kept, "t/gone": "old" });

  // "t/a" has already arrived, so its new text must not: a retry does not start the copy over. The
  // final comparison still expects "first".
  writeTree(source.currentPath, { "t/gone": "back", "t/a": "not copied again" });
  rmSync(join(destination.currentPath, "t/gone"));
  // The mode changes after the transfer was prepared, yet the new file must arrive with 640. A
  // retry therefore cannot rely on the attributes found at the start.
  chmodSync(join(source.currentPath, "t/gone"), 0o640);
  const events: TransferEvent[] = [];
  // "t/g" is only the beginning of "t/gone" and no item itself. It must match nothing, so the one
  // skip event counts a single file of 600,000 bytes, and "t/gone" is still copied.
  transfer.skipItems(["t/full", "t/g"]);
  assert.deepEqual(await run(transfer, events), [pipeFailure]);
  assert.deepEqual(
    events.filter(({ type }) => type === "skip"),
    [{ type: "skip", items: 1, files: 1, bytes: 600_000 }],
  );
  transfer.skipAllFilesWithError();
  assert.deepEqual(await run(transfer), []);
  assert.deepEqual(readTree(destination.currentPath), { ...kept, "t/gone": "640: back" });
});

test("what cannot be read keeps nothing else from being copied", needsRoot("to make a user"), async (t) => {
  const { open, prepare, files } = await startFiles(t);
  const { sshd } = await startTestHost(t);
  const relay = await startTcpRelay(t, sshd.port);
  const { name: username, password } = makeTestUser(t);
  const folder = temporaryFolder(t);
  // The folder is made by the user who runs the test, while the host logs in as another one, who
  // needs the right to read and enter it. The folders set to 0o700 further down stay closed to
  // that user.
  chmodSync(folder, 0o755);
  const tree = { "logs/a": "1", "logs/private/deep/b": "2", "logs/private/link": "-> b", "private/c": "3" };
  const source = await open(
    testHost(relay.port, { identity: { username, password } }),
    { ...tree, own: "folder" },
    folder,
  );
  const locked = ["logs/private/deep", "logs/private", "private"];
  for (const name of locked) chmodSync(join(folder, name), 0o700);
  // Names of older systems, which are no UTF-8.
  const older = (name: string) => Buffer.from(join(folder, "logs", name), "latin1");
  // In Latin-1 the letter "ü" is the single byte 0xFC, which is not valid UTF-8. It is read as the
  // replacement character U+FFFD, and the name spelt that way does not exist on the server. The
  // folder and the link therefore both fail with "No such file".
  mkdirSync(older("Büro"));
  symlinkSync("a", older("Tür"));
  const destination = await open("local", { "private/old": "old" });

  const names = ["logs", "private"];
  const transfer = await prepare(source, names, destination, answering({ private: "replace" }));
  const reasons = (await run(transfer)).map((failure) => /^Error: ([^:]*): "/.exec(failure)?.[1]);
  assert.deepEqual(reasons.toSorted(), [
    "No such file",
    "No such file",
    "Permission denied",
    "Permission denied",
  ]);
  // "private" was to be replaced, but since its source cannot be read, the old folder keeps its
  // content. Nothing below "logs/private" is reported by itself: the walk knows only that this
  // folder was refused.
  assert.deepEqual(readTree(destination.currentPath), { "logs/a": "1", "private/old": "old" });
  transfer.skipItems(["logs/B\ufffdro", "logs/T\ufffdr", "logs/private", "private"]);
  assert.deepEqual(await run(transfer), []);
  assert.deepEqual(readTree(destination.currentPath), { "logs/a": "1", "private/old": "old" });

  const listed = await source.changeDirectory(".");
  // A lost connection is not treated like one unreadable folder. Otherwise the preparation would
  // succeed with every item marked as refused.
  relay.cut();
  await source.finished;
  const fresh = await open("local");
  await assert.rejects(files.copy(source.folder, listed, fresh.folder, answering({})), /Connection lost/);
});

test("a folder or link that cannot be made ends the run, and nothing of a host is written through a link", async (t) => {
  const { open, prepare } = await startFiles(t);
  const { host } = await startTestHost(t);
  const outside = temporaryFolder(t);
  const source = await open(host, {
    "t/sub/deep/file": "1",
    "t/link": "-> new",
    "t/other": "2",
    "t/latest": "-> release 6",
  });
  const inTheWay = { "t/sub": `-> ${outside}`, "t/link": "a file", "t/latest": "-> release 5" };
  const destination = await open(host, inTheWay);
  const transfer = await prepare(source, ["t"], destination, answering({ t: "merge" }));
  const failure = (kind: string, name: string) => [
    `Error: A ${kind} of the same name is in the way while transferring "${destination.currentPath}/t/${name}".`,
  ];
  // The folder is the first thing to fail, and it ends the run before the links and "t/other" have
  // their turn, so the destination is unchanged. Once it is skipped, the link that meets a file is
  // the next to stop the run.
  assert.deepEqual(await run(transfer), failure("link", "sub"));
  assert.deepEqual(readTree(destination.currentPath), inTheWay);
  transfer.skipItems(["t/sub"]);
  assert.deepEqual(await run(transfer), failure("file", "link"));

  transfer.skipItems(["t/link"]);
  assert.deepEqual(await run(transfer), []);
  // A link may replace another link, as with "t/latest". Skipping the folder "t/sub" also leaves
  // out the file below it, so nothing reaches the folder outside.
  const merged = { ...inTheWay, "t/other": "2", "t/latest": "-> release 6" };
  assert.deepEqual(readTree(destination.currentPath), merged);
  assert.deepEqual(readTree(outside), {});

  // The host may have planted the link to a folder itself. The files of this machine may go through it.
  const own = await open("local", { "t/sub/deep/file": "1" });
  const ownDestination = await open("local", inTheWay);
  assert.deepEqual(await run(await prepare(own, ["t"], ownDestination, answering({ t: "merge" }))), []);
  assert.deepEqual(readTree(ownDestination.currentPath), inTheWay);
  assert.deepEqual(readTree(outside), { "deep/file": "1" });
});

test("skipping all failures skips those of any kind, but for a lost connection, and what is left out is counted", async (t) => {
  const { open, prepare, client } = await startFiles(t);
  const { host, relay } = await startBehindRelay(t);
  const source = await open("local", {
    "a/link 1": "-> x",
    "a/link 2": "-> x",
    "a/file 1": "new",
    "a/file 2": "new",
    "b/file": "new",
  });
  const destination = await open(host);
  const transfer = await prepare(source, ["a", "b"], destination);
  // These are put in the way only after the preparation, so nobody is asked about them and they
  // come up as failures during a run.
  const inTheWay = { "a/link 1": "old", "a/link 2": "old", "a/file 1/x": "old", "a/file 2/x": "old" };
  writeTree(destination.currentPath, inTheWay);
  relay.cut();
  await destination.finished;
  assert.match((await run(transfer)).join("\n"), /^[^\n]*Connection lost[^\n]*\/a"\.$/);
  // At this point the only failure is the lost connection. The call must not drop "a" because of
  // it, but it must hold for the next run, in which the two links and two files meet what is in
  // the way. These make the four items counted below.
  transfer.skipAllFilesWithError();
  await destination.reconnect(testConnection(t, host).connection, client);
  const events: TransferEvent[] = [];
  assert.deepEqual(await run(transfer, events), []);
  assert.deepEqual(readTree(destination.currentPath), { ...inTheWay, "b/file": "new" });
  const leftOut = events.reduce((sum, event) => sum + (event.type === "skip" ? event.items : 0), 0);
  assert.equal(leftOut, 4);
});

test("a copy never destroys its own source, also when one folder has two names", async (t) => {
  const { open, prepare } = await startFiles(t);
  const { host } = await startTestHost(t);
  const tree = { file: "precious", "x/x/f": "inner", "x/f": "outer", "y/y/y/f": "3", "y/y/f": "2" };
  const local = await open("local", tree);
  const folder = local.currentPath;
  const alias = join(temporaryFolder(t), "alias");
  writeTree("/", { [alias]: `-> ${folder}` });
  const remote = await open(host, {}, alias);
  // The destination reaches the same folder through a link, so the paths of both sides never look
  // alike, and comparing their texts would find nothing.
  const copy = async (from: string, name: string, to: string, behavior: TransferBehavior) => {
    await local.changeDirectory(join(folder, from));
    await remote.changeDirectory(join(alias, to));
    return run(await prepare(local, [name], remote, answering({ [name]: behavior })));
  };
  // Copying "x/x" over "x" would remove the source along with the folder around it, and "x" over
  // "x/x" would remove a part of the source. Merging "y/y" into "y" is refused for a finer reason:
  // "y/y/y/f" would go to "y/y/f", which is itself still to be copied.
  const refused: Parameters<typeof copy>[] = [
    ["", "file", "", "replace"],
    ["", "file", "", "merge"],
    ["", "x", "", "merge"],
    ["x", "x", "", "replace"],
    ["y", "y", "", "merge"],
    ["", "x", "x", "replace"],
  ];
  for (const attempt of refused) {
    await assert.rejects(copy(...attempt), /cannot be overwritten/, attempt.join());
    assert.deepEqual(readTree(folder), tree, attempt.join());
  }
  assert.deepEqual(await copy("", "file", "", "duplicate"), []);
  // The same move with "merge" is allowed here, since "x/x/f" goes to "x/f", which is no part of
  // the source.
  assert.deepEqual(await copy("x", "x", "", "merge"), []);
  assert.deepEqual(readTree(folder), { ...tree, "Copy of file": "precious", "x/f": "inner" });

  // As in a folder of links to the user's own configuration files.
  const linked = await open(host, { "x/f": `-> ${folder}/x/f` });
  await local.changeDirectory(folder);
  assert.deepEqual(await run(await prepare(local, ["x"], linked, answering({ x: "merge" }))), []);
  // The destination's "x/f" was a link to the very file being copied. Writing through it would
  // have emptied the source, so the link itself must give way to a file. The source still reads
  // "inner", and so does the copy.
  assert.deepEqual([readTree(folder)["x/f"], readTree(linked.currentPath)["x/f"]], ["inner", "inner"]);
});

test("a folder in which no file can be made is still recognised as the source's own", async (t) => {
  const folder = temporaryFolder(t);
  writeTree(folder, { "real/file": "precious", alias: "-> real" });
  const client = new LocalFileSystem();
  // No file can be made on either side, so a probe file cannot show that "real" and "alias" are
  // one folder. The refusal must still be the one about overwriting, not the "Permission denied"
  // given here.
  t.mock.method(client, "createWriteStream", () => Promise.reject(new Error("Permission denied")));
  const [source, destination] = ["real", "alias"].map(
    (name) => new SftpSession(client, new SessionPath(join(folder, name)), name),
  );
  await assert.rejects(
    createTransferStream(
      source!,
      await source!.readDirTransfer(),
      destination!,
      answering({ file: "merge" }),
    ),
    /cannot be overwritten/,
  );
});

test("a file replaces one of the same path on another host, also in a folder in which no file can be made", async (t) => {
  const [staging, production] = [temporaryFolder(t), temporaryFolder(t)];
  writeTree(staging, { config: "new" });
  writeTree(production, { config: "the old one" });
  // Gives the two folders different times of change. Their paths are equal, so a path alone would
  // make them look like one folder.
  utimesSync(staging, 1, 1);
  const [source, destination] = [staging, production].map((folder) => sessionAt("/opt/app", folder));
  destination!.client.createWriteStream = () => Promise.reject(new SftpError(PERMISSION_DENIED));
  const entries = await source!.readDirTransfer();
  const copy = createTransferStream(source!, entries, destination!, answering({ config: "replace" }));
  assert.deepEqual(await run((await copy)!), []);
  assert.deepEqual(readTree(production), { config: "new" });
});

test("files reach a network drive of Windows, where a copy does not destroy its own source either", async (t) => {
  const [disk, share] = [temporaryFolder(t), temporaryFolder(t)];
  writeTree(disk, { "folder/file": "new", old: "newer" });
  writeTree(share, { "folder/old": "old", old: "old" });
  const isWindows = true;
  const drive = sessionAt("//server/share", share, { isWindows });
  const copy = async (source: SftpSession) =>
    createTransferStream(source, await source.readDirTransfer(), drive, async () => ({
      behavior: "replace",
      forAll: true,
    }));
  assert.deepEqual(await run((await copy(sessionAt("C:/Users", disk, { isWindows })))!), []);
  assert.deepEqual(readTree(share), readTree(disk));
  // The drive is now both source and destination. The answer to replace everything must not lead
  // to anything being removed, which the comparison after it confirms.
  await assert.rejects(copy(drive), /cannot be overwritten/);
  assert.deepEqual(readTree(share), readTree(disk));
});

test("of names that differ only in case, a disk that ignores case gets one, and the others fail", async (t) => {
  const local = new LocalFileSystem();
  // "a" has 900,000 bytes and "A" only six, so if both were written at once, "A" could be done
  // first and "a" would then replace it.
  const files = { a: "x".repeat(900_000), A: "second", "src/x": "third", "SRC/x": "fourth" };
  for (const ignoresCase of [true, false]) {
    const [from, to, outside] = [temporaryFolder(t), temporaryFolder(t), temporaryFolder(t)];
    const tree = { name: `-> ${outside}/planted`, NAME: "attack", ...files };
    writeTree(from, tree);
    writeTree(to, { a: "old", "src/x": "old", ...(ignoresCase ? {} : { A: "old", "SRC/x": "old" }) });
    const lower = (value: unknown) =>
      typeof value === "string" && value.startsWith(to) ? to + value.slice(to.length).toLowerCase() : value;
    // Stands for a disk that ignores case: whatever operation is called, paths below the
    // destination are put in lower case. Only the part after the folder changes, as the temporary
    // folder's own name may have capitals.
    const ignoringCase = new Proxy(local, {
      get:
        (_, operation: "mkdir") =>
        (...args: [string]) =>
          local[operation](...(args.map(lower) as [string])),
    });
    const source = new SftpSession(local, new SessionPath(from), "from");
    const destination = new SftpSession(ignoresCase ? ignoringCase : local, new SessionPath(to), "to");
    const names = ["name", "NAME", "a", "A", "src", "SRC"];
    const entries = await Promise.all(names.map((name) => source.getEntry(name)));
    const items = (await source.getDirectoryData(entries)).map((data) => ({
      data,
      behavior: "merge" as const,
      clashes: true,
    }));
    const stream = new TransferStream(source, destination, items);
    const outcome = new Promise<TransferEvent>((resolve) =>
      stream.subscribe((event) => event.type !== "progress" && resolve(event)),
    );
    stream.start();
    const event = await outcome;
    const failed = event.type === "error" ? event.deferredFiles.map(({ source }) => source.path) : [];
    // Files that were there before the copy may be replaced, but not what this copy itself has
    // just made. "SRC" finds the folder "src" and merges into it, so only the file in it fails.
    // "NAME" must not be written through the link "name", or "planted" would appear in the folder
    // outside.
    assert.deepEqual(failed, ignoresCase ? ["NAME", "A", "SRC/x"] : []);
    await stream.close();
    assert.deepEqual(readdirSync(outside), []);
    const arrived = { name: tree.name, a: tree.a, "src/x": tree["src/x"] };
    assert.deepEqual(readTree(to), ignoresCase ? arrived : tree);
  }
});

// Passing the files on as the arguments of one call, as in a push with a spread array, throws a
// RangeError at such a number. The folder itself is not counted as a file.
test("a folder may hold more files than a call takes arguments", () => {
  const session = new SftpSession(new LocalFileSystem(), new SessionPath("/"), "test");
  const top = { path: "top", origin: makeTransferEntry(emptyAttributes, "top") };
  const files = Array.from({ length: 500_000 }, (_, n) => ({ ...top, path: `top/${n}` }));
  const data = { top, dirs: [top], files, links: [], length: 0 };
  const item = { data, behavior: "merge", clashes: false } as const;
  assert.equal(new TransferStream(session, session, [item]).filesCount, files.length);
});

test("thousands of files that replace others are prepared without comparing each with every other one", async (t) => {
  const names = Array.from({ length: 1000 }, (_, n) => `${n}`);
  const [source, destination] = ["source", "destination"].map((name) => {
    const folder = temporaryFolder(t);
    writeTree(folder, Object.fromEntries(names.map((name) => [name, ""])));
    return new SftpSession(new LocalFileSystem(), new SessionPath(folder), name);
  });
  const listed = await destination!.readDirTransfer();
  let looks = 0;
  for (const entry of listed) {
    const { filename } = entry;
    // Counts each reading of a name. The count is at least one after it is raised, so the
    // expression gives the name itself.
    Object.defineProperty(entry, "filename", { get: () => ++looks && filename });
  }
  t.mock.method(destination!, "readDirTransfer", async () => listed);
  const answer = async () => ({ behavior: "replace", forAll: true }) as const;
  await createTransferStream(source!, await source!.readDirTransfer(), destination!, answer);
  // Comparing each of 1,000 names with each other one would take about a million looks. The bound
  // of 10,000 leaves room for a few passes over the list.
  assert.ok(looks < 10 * names.length, `${looks} looks`);
});

test("small files are copied 32 at once, but large ones and names that differ only in case take turns", async () => {
  const node = (path: string, size = 1) => ({
    source: { path, origin: makeTransferEntry({ ...emptyAttributes, size }, path) },
    destination: path,
  });
  const small = Array.from({ length: 40 }, (_, n) => node(`${n}`));
  // No job can end before the gate opens, so what has begun until then shows how many run at the
  // same time.
  const gate = Promise.withResolvers<void>();
  const begun: string[] = [];
  const all = runTogether(
    [node("large", 2e6), node("larger", 3e6), node("a"), node("A"), ...small],
    ({ destination }) => {
      begun.push(destination);
      return gate.promise;
    },
  );
  await setImmediate();
  // "large" runs and "larger" waits for it, and "A" waits for "a". With "a" and 31 others 32 small
  // files are under way, and the large one comes on top of them, which makes 33.
  assert.deepEqual(begun, ["large", "a", ...small.slice(0, 31).map(({ destination }) => destination)]);
  gate.resolve();
  await all;
  assert.equal(begun.length, 44);
});

test("a copy that is closed halfway, or whose window goes, leaves no partial file", async (t) => {
  const { open, prepare, link, serviceHost } = await startFiles(t);
  const { host, relay, sshd } = await startBehindRelay(t);
  const small = Object.fromEntries(
    Array.from({ length: 60 }, (_, n) => [`small/${n}`, `${n}`.padEnd(900_000)]),
  );
  const source = await open("local", small);
  writeFileSync(join(source.currentPath, "large"), LARGE);
  const destination = await open(host, Object.fromEntries(Object.keys(small).map((name) => [name, "old"])));
  const interrupt = async (name: string, close: (transfer: { close(): unknown }) => unknown) => {
    const transfer = await prepare(source, [name], destination, answering({ small: "merge" }));
    // The hold is set before the start, so no byte of the copy slips past it. Three million bytes
    // are little more than three of the 60 small files and a tenth of the large one.
    const halfway = relay.holdAfter(3_000_000);
    transfer.start();
    await halfway;
    // The closing is not awaited yet: it may need data that the relay is still holding back, and
    // then it would end only after the release.
    const closed = close(transfer);
    // The service host takes its messages in order, so it has the request to close once it has answered this.
    await source.changeDirectory(".").catch(() => {});
    relay.release();
    await closed;
    await untilTidy(destination.currentPath);
  };

  await interrupt("small", (transfer) => transfer.close());
  const standing = Object.entries(readTree(destination.currentPath));
  assert.equal(standing.length, 60, "the small files under way are finished, not removed");
  const arrived = standing.filter(([, text]) => text !== "old");
  // Some files must have arrived and some must still be old, or the copy was not closed halfway
  // and the test would prove nothing.
  assert.ok(arrived.length > 0 && arrived.length < 60, `${arrived.length} files`);
  assert.ok(arrived.every(([name, text]) => text === small[name]));
  await interrupt("large", (transfer) => transfer.close());
  assert.deepEqual(readdirSync(destination.currentPath), ["small"]);
  await interrupt("large", () => {
    // The window goes without closing its transfer. The listener for the exit is added in the same
    // turn as the closing, so the event cannot be missed.
    link.close();
    return once(serviceHost.process, "exit");
  });
  assert.deepEqual(readdirSync(destination.currentPath), ["small"]);
  await untilNobodyIsLoggedIn(sshd);
});

test("a copy that lost its connection has touched nothing, and what it has left goes with a retry or a discard", async (t) => {
  const { open, prepare, client } = await startFiles(t);
  const { host, relay, sshd } = await startBehindRelay(t);
  const [local, remote] = [await open("local"), await open(host, { large: "old" })];
  writeFileSync(join(local.currentPath, "large"), LARGE);
  const failedCopy = async () => {
    const transfer = await prepare(local, ["large"], remote, answering({ large: "replace" }));
    const halfway = relay.holdAfter(12_000_000);
    const failures = run(transfer);
    await halfway;
    relay.cut();
    await Promise.all([failures, remote.finished]);
    // The server would go on writing what it has received.
    await untilNobodyIsLoggedIn(sshd);
    await remote.reconnect(testConnection(t, host).connection, client);
    // The new content is gathered under another name beside the old file, so the folder now holds
    // two entries, and the old text is whole although 12 million bytes were let through.
    assert.equal(readFileSync(join(remote.currentPath, "large"), "utf8"), "old");
    assert.equal(readdirSync(remote.currentPath).length, 2);
    return transfer;
  };

  // Closing the failed transfer discards what it has left, over the new connection. The second
  // round retries instead, and must end with the complete file and no other entry.
  await (await failedCopy()).close();
  await untilTidy(remote.currentPath);
  assert.deepEqual(readTree(remote.currentPath), { large: "old" });
  assert.deepEqual(await run(await failedCopy()), []);
  assert.deepEqual(readdirSync(remote.currentPath), ["large"]);
  assert.ok(readFileSync(join(remote.currentPath, "large")).equals(LARGE));
});

test("a copy outlasts its panel's session, and goes on over a new connection when the old one is lost", async (t) => {
  const { open, prepare, client, serviceHost } = await startFiles(t);
  const { host, relay, sshd } = await startBehindRelay(t);
  const [local, remote] = [await open("local"), await open(host)];
  writeFileSync(join(local.currentPath, "large"), LARGE);
  const upload = await prepare(local, ["large"], remote);
  const halfway = relay.holdAfter(5_000_000);
  const failures = run(upload);
  await halfway;
  relay.cut();
  assert.deepEqual(await failures, [
    `SftpError: Connection lost while transferring "${remote.currentPath}/large".`,
  ]);
  await remote.finished;
  // The session does not connect again by itself: until reconnect is called, its requests fail
  // with the path they were meant for.
  await assert.rejects(remote.changeDirectory("."), { message: `Connection lost: "${remote.currentPath}"` });

  await remote.reconnect(testConnection(t, host).connection, client);
  assert.deepEqual(await run(upload), []);
  const back = await open("local");
  const download = run(await prepare(remote, ["large"], back));
  // The download has been started but not awaited, so the panel's session closes while the copy is
  // under way. The copy must not depend on it, yet the login has to end once both are done.
  remote.close();
  assert.deepEqual(await download, []);
  assert.ok(readFileSync(join(back.currentPath, "large")).equals(LARGE));
  await remote.finished;
  await untilNobodyIsLoggedIn(sshd);

  const other = await open(host);
  const orphan = await prepare(local, ["large"], other);
  const held = relay.holdAfter(1_000_000);
  const lost = run(orphan);
  await held;
  // The process is killed without a chance to report anything, so the failure has to come from
  // this side of the transfer. Starting it again must give the same failure at once instead of
  // waiting for an answer that cannot come.
  serviceHost.process.kill("SIGKILL");
  const failure = [
    `Error: The process that ran this copy has ended while transferring "${other.currentPath}/large".`,
  ];
  assert.deepEqual(await lost, failure);
  assert.deepEqual(await run(orphan), failure);
});
