/*
 * Checks that names full of shell syntax survive both the listing of a folder and their insertion
 * as typed words, and that only a wanted listing is reported. The first two tests run real shells
 * over real folders and hold the local listing to the same results. The last drives the fetcher
 * with a mocked clock and with promises that it settles by hand.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdirSync, readdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { StateSubject } from "#shared/event-stream.ts";
import type { ListedEntry } from "#shared/service-protocol/listed-entry.ts";
import { makeHome } from "#testing/autocomplete.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { listLocalFolder } from "../../../../utilities-process/service-process/list-local-folder.ts";
import type { TerminalMediator } from "../../sessions/terminal-mediator.ts";
import { toPathWord } from "../machine/insert-suggestion.ts";
import { getListingCommand, parseListing } from "./remote-listing.ts";
import { RemotePathsFetcher } from "./remote-paths-fetcher.ts";

/**
 * Any part of this name that a shell evaluates would create a file called "x", which the end of
 * the first test looks for.
 */
const folder = 'it\'s "a" $(touch x) `touch x` (touch x) !! \\ dir';
const files = [
  "-rf",
  "=ls",
  "%self",
  "~",
  "a b",
  "{a,b}",
  "*",
  "#x;touch x&",
  "$HOME",
  "a\\",
  "é 世界",
  ".hidden",
];
/**
 * Sorted because shells and the local listing need not agree on an order.
 */
const sorted = (entries: ListedEntry[]) => entries.map(({ kind, name }) => `${kind} ${name}`).sort();

test("every shell takes a folder and the names in it literally", async (t) => {
  const home = makeHome(t, Object.fromEntries(files.map((name) => [join(folder, name), `in ${name}\n`])));
  const inside = join(home, folder);
  mkdirSync(join(inside, "sub"));
  // A link to a folder counts as a folder, since `-d` follows links. The broken one fails that
  // test and is listed as a symlink.
  symlinkSync("sub", join(inside, "to sub"));
  symlinkSync("nowhere", join(inside, "broken"));
  const entries = [
    ...files.map((name) => `filepath ${name}`),
    "folder sub",
    "folder to sub",
    "symlink broken",
  ].sort();

  for (const shell of ["bash", "zsh", "fish", "tcsh"]) {
    const env = { PATH: process.env.PATH, HOME: home, LANG: "C.UTF-8" };
    const run = (command: string) =>
      execFileSync(shell, ["-c", command], { cwd: inside, env, encoding: "utf8" });
    for (const path of [`${inside}/`, `~/${folder}/`]) {
      // The echo stands for what a login may print. Its slash would upset the parsing if the text
      // before the start mark were not skipped.
      assert.deepEqual(
        sorted(parseListing(run(`echo Welcome/; ${getListingCommand(path)}`))),
        entries,
        shell,
      );
    }
    for (const typedFolder of ["", `~/${folder}/`]) {
      const words = files.map((name) => toPathWord(typedFolder, name));
      // `cat` joins the files in the order of its arguments, so equal output proves that each word
      // named its own file.
      assert.equal(run(`cat ${words.join(" ")}`), files.map((name) => `in ${name}\n`).join(""), shell);
    }
  }
  useTestEnvironment(t, { homePath: home });
  assert.deepEqual(sorted(await listLocalFolder(`~/${folder}/`)), entries);
  assert.ok(!readdirSync(inside).includes("x"));
});

test("a listing ends at 5,000 entries", async (t) => {
  const home = makeHome(t);
  for (let count = 0; count < 5010; count++) writeFileSync(join(home, String(count)), "");
  const output = execFileSync("sh", ["-c", getListingCommand(home)], { encoding: "utf8" });
  assert.deepEqual([output.match(/filepath\//g)!.length, (await listLocalFolder(home)).length], [5000, 5000]);
});

test("only the latest folder's entries arrive; a slow listing says so, and a failed one is empty", async (t) => {
  // Only `setTimeout` is mocked, so `take` can still wait for a real `setImmediate`, which lets
  // settled promises run their callbacks.
  t.mock.timers.enable({ apis: ["setTimeout"] });
  const onCwdChange = new StateSubject<string>();
  onCwdChange.emit("/home");
  const mediator = { terminalApi: { onCwdChange }, currentConnection: { protocol: "local" } };
  const listings = new Map<string, PromiseWithResolvers<ListedEntry[]>>();
  const fetcher = new RemotePathsFetcher(
    mediator as unknown as TerminalMediator,
    (path) => listings.set(path, Promise.withResolvers()).get(path)!.promise,
  );
  const results: string[] = [];
  fetcher.onPaths.subscribe(({ status, items }) =>
    results.push([status, ...items.map(({ name }) => name)].join(" ")),
  );
  const take = async () => {
    await setImmediate();
    return results.splice(0);
  };

  // The repeated "" starts no second listing, hence two "idle" results for three calls.
  for (const typed of ["", "", "src/"]) fetcher.follow(typed);
  t.mock.timers.tick(299);
  assert.deepEqual(await take(), ["idle", "idle"]);
  t.mock.timers.tick(1);
  // This folder was given up for "src/", so its late entries must not show.
  listings.get("/home/")!.resolve([{ name: "late", kind: "filepath" }]);
  assert.deepEqual(await take(), ["loading"]);
  listings
    .get("/home/src/")!
    .resolve(["lib", "two\nlines", "bad\ufffd"].map((name) => ({ name, kind: "folder" })));
  assert.deepEqual(await take(), ["completed lib/"]);

  // The typed "src/" is remembered and resolved again, now to "/tmp/src/".
  onCwdChange.emit("/tmp");
  listings.get("/tmp/src/")!.reject(new Error("No such folder"));
  assert.deepEqual(await take(), ["idle", "completed"]);
});
