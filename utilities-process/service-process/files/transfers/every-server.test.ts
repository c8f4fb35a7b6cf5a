import assert from "node:assert/strict";
import { chmodSync, lstatSync, mkdirSync, rmdirSync, writeFileSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { test } from "node:test";
import type { TransferBehavior } from "#shared/files/transfer.ts";
import type { Init } from "#shared/records/base-entity.ts";
import type { HostFields } from "#shared/records/host.ts";
import { type FileTree, readTree, writeTree } from "#testing/file-trees.ts";
import { sftpServers } from "#testing/sftp-servers.ts";
import { answering, noQuestion, run, startFiles } from "../test-files.ts";

test("a tree is copied, merged, replaced, edited and deleted alike on every server", {
  concurrency: true,
}, async (t) => {
  const client = await startFiles(t);
  const checks = Object.entries(sftpServers).map(([name, server]) =>
    t.test(name, { skip: server.skip }, async (t) => checkServer(client, await server.start(t), server)),
  );
  await Promise.all(checks);
});

async function checkServer(
  { open, prepare, files }: Awaited<ReturnType<typeof startFiles>>,
  login: Init<HostFields>,
  { makesLinksAbsolute = false, renamesNoLinks = false }: (typeof sftpServers)[string],
) {
  // Links lead there. Nothing that is done to them may change it.
  const precious = { "precious/file": "only here", "precious/folder/file": "only here" };
  const host = await open(login, precious);
  /** Where links can only be absolute, they are to lead to the same places. */
  const assertHolds = (folder: string, tree: FileTree) => {
    const shown = (tree: FileTree) => (makesLinksAbsolute ? withAbsoluteLinks(tree, host.currentPath) : tree);
    assert.deepEqual(shown(readTree(folder)), shown(tree));
  };
  const assertHostHolds = (tree: FileTree) => assertHolds(host.currentPath, { ...tree, ...precious });
  const upload = async (behavior: TransferBehavior, tree: FileTree) => {
    const local = await open("local", tree);
    const answers = Object.fromEntries(Object.keys(tree).map((path) => [path.split("/")[0]!, behavior]));
    assert.deepEqual(await run(await prepare(local, "all", host, answering(answers))), []);
    assert.deepEqual(readTree(local.currentPath), tree);
  };

  const closed = join(host.currentPath, "closed");
  mkdirSync(closed, { mode: 0o555 });
  const elsewhere = { "closed/link": `-> ${host.currentPath}/elsewhere` };
  const refusedLink = await prepare(
    await open("local", elsewhere),
    "all",
    host,
    answering({ closed: "merge" }),
  );
  assert.match((await run(refusedLink)).join(), /Permission denied[^\n]*closed\/link/);
  await refusedLink.close();
  rmdirSync(closed);
  assertHostHolds({});

  const site = {
    "site/index": "first",
    "site/run": "#!/bin/sh",
    "site/releases/1/app": "1",
    "site/releases/2/app": "2",
    "site/releases/index": "-> ../index",
    "site/current": "-> releases/1",
    "site/itself": "-> .",
    "site/nowhere": "-> /no/where",
  };
  await upload("merge", site);
  assertHostHolds(site);

  const onlyThere = {
    "site/releases/1/sent in": "only here",
    "site/media": "-> ../media",
    "media/old": "old",
  };
  writeTree(host.currentPath, { ...onlyThere, "site/once a link": "-> ../precious/file" });
  const newer = { "site/index": "second", "site/current": "-> releases/2", "site/once a link": "a file" };
  const unchanged = join(host.currentPath, "site/releases/index");
  const { ino } = lstatSync(unchanged);
  await upload("merge", { ...site, ...newer, "site/media/new": "new" });
  if (!makesLinksAbsolute && !renamesNoLinks) assert.equal(lstatSync(unchanged).ino, ino);
  const merged = { ...site, ...newer, ...onlyThere, "media/new": "new" };
  assertHostHolds(merged);

  const linkOverFile = await open("local", { "site/run": "-> index" });
  const refused = await prepare(linkOverFile, ["site"], host, answering({ site: "merge" }));
  assert.match((await run(refused)).join(), /site\/run/);
  await refused.close();
  assertHostHolds(merged);

  writeTree(host.currentPath, {
    "site/precious": "-> ../precious",
    link: "-> precious",
    folder: "-> precious/folder",
    file: "-> precious/file",
    "once a folder/old": "old",
  });
  const replacing = {
    ...site,
    link: "-> site",
    "folder/new": "new",
    file: "new",
    ...(renamesNoLinks ? { "once a folder/new": "new" } : { "once a folder": "-> site" }),
  };
  await upload("replace", replacing);
  const media = { "media/old": "old", "media/new": "new" };
  assertHostHolds({ ...replacing, ...media });

  const releases = { ...host.folder, path: join(host.currentPath, "site/releases") };
  const opened = await files.download(releases, "index", "the host");
  assert.deepEqual(await run(opened), []);
  const file = { tempDirectoryPath: opened.description.destination.path, filename: "index" };
  writeFileSync(join(file.tempDirectoryPath, file.filename), "edited");
  assert.deepEqual(await run(await files.upload(file, releases, noQuestion)), []);
  const edited = { ...replacing, "site/index": "edited" };
  assertHostHolds({ ...edited, ...media });

  // This connection has made no link yet, from which it could know the server.
  const panel = await open(login, {}, host.currentPath);
  const newName = renamesNoLinks ? "link" : "renamed link";
  if (renamesNoLinks) await assert.rejects(panel.rename("link", "renamed link"), /cannot rename links/);
  else await panel.rename("link", newName);
  const { link, ...others } = edited;
  const own = { "site/precious": "-> ../precious", "site/locked/file": "only here" };
  writeTree(host.currentPath, own);
  const locked = join(host.currentPath, "site/locked");
  chmodSync(locked, 0);
  const back = await open("local");
  const names = [...Object.keys(others), newName].map((path) => path.split("/")[0]!);
  const download = await prepare(host, [...new Set(names)], back);
  assert.match((await run(download)).join("\n"), /^[^\n]*Permission denied[^\n]*site\/locked".$/);
  download.skipItems(["site/locked"]);
  assert.deepEqual(await run(download), []);
  await assert.rejects(panel.delete(["site"]), /Permission denied/);
  chmodSync(locked, 0o755);
  const renamed = { ...others, ...own, [newName]: link };
  assertHostHolds({ ...renamed, ...media });

  // Some servers list a link to a file as that file, which then arrives in its place.
  const listed = (await host.changeDirectory("site/releases")).find(({ filename }) => filename === "index")!;
  await host.changeDirectory("../..");
  const { "site/locked/file": _skipped, ...arrived } = renamed;
  const index = listed.isLink ? "-> ../index" : "edited";
  assertHolds(back.currentPath, { ...arrived, "site/releases/index": index });

  await panel.delete([newName, "once a folder", "folder", "file", "site"]);
  assertHostHolds(media);
}

function withAbsoluteLinks(tree: FileTree, folder: string): FileTree {
  const entries = Object.entries(tree).map(([path, text]) => {
    const target = /^-> (.*)/.exec(text)?.[1];
    return [path, target === undefined ? text : `-> ${resolve(folder, dirname(path), target)}`];
  });
  return Object.fromEntries(entries);
}
