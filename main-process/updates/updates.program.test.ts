/*
 * Tests updates from the feed to the opened installer, against a local HTTP server. The first test
 * starts the whole program three times on one data folder; the second calls the feed's functions
 * directly. Both change the `content` object between steps, and the server reads it anew for each
 * request.
 */
import assert from "node:assert/strict";
import { createHash, randomBytes } from "node:crypto";
import { once } from "node:events";
import { chmodSync, existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { isAtLeast } from "#shared/environment/environment-info.ts";
import { startProgram } from "#testing/program.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { fetchRelease } from "./feed-release.ts";
import { isTransientUpdateError, nameNetworkFailure } from "./update-feed.ts";

const installer = randomBytes(3_000_000);
/**
 * The checksum belongs to the unchanged `installer`. A rollout of 100 passes the gate without a
 * staging match.
 */
const release = {
  version: "99.0.0",
  url: "files/installer.dmg",
  sha512: createHash("sha512").update(installer).digest("hex"),
  rollout: { guest: 100 },
};

/** Serves `content.feed` for every channel, and `content.file` at every other address. */
async function startFeed(t: TestContext, content: { feed: unknown; file: Buffer }) {
  const server = createServer(({ url }, response) => {
    // The redirect leads to a valid feed, so a failure under `/moved` comes from the redirect
    // itself.
    if (url!.startsWith("/moved/")) response.writeHead(302, { location: "/mac/latest.json" }).end();
    else response.end(url!.endsWith("/latest.json") ? JSON.stringify(content.feed) : content.file);
  }).listen(0, "127.0.0.1");
  // `close` alone would wait for connections that are still in use.
  t.after(() => server.close().closeAllConnections());
  // Port 0 lets the system choose, so the address is known only once the server listens.
  await once(server, "listening");
  return { server, address: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

test("on macOS an update is downloaded and opened, but never a file that does not match the feed", async (t) => {
  // One extra byte is enough to miss the checksum.
  const content = { feed: release, file: Buffer.concat([installer, Buffer.from("!")]) };
  const { address } = await startFeed(t, content);
  const system = temporaryFolder(t);
  const opened = join(system, "opened");
  // This folder comes first in `PATH`, so a call of `xdg-open` runs this script, and the copy
  // shows which file was opened.
  writeFileSync(join(system, "xdg-open"), `#!/bin/sh\ncp "$1" ${opened}\n`);
  chmodSync(join(system, "xdg-open"), 0o755);
  const env = {
    NODE_OPTIONS: `--import=${import.meta.resolve("#testing/macos.preload.ts")}`,
    PATH: `${system}:${process.env.PATH}`,
    VELLMAR_UPDATE_URL: address,
  };
  const userDataPath = temporaryFolder(t);
  const updates = join(userDataPath, "updates");
  const startUntil = async (phase: string) => {
    const program = await startProgram(t, { env, userDataPath });
    const page = await program.window(3);
    // The function runs in the page and cannot see this scope, so the phase is passed as an
    // argument.
    await page.waitForFunction((phase) => storeForUi.store.getState().appUpdate.phase === phase, phase);
    return { program, page, update: page.getByRole("button", { name: "Update", exact: true }) };
  };

  const wrong = await startUntil("error");
  await wrong.program.says(/Failed during update\. updatePath: mac-universal/);
  assert.deepEqual(readdirSync(updates), []);
  await wrong.program.quit();

  // The next start downloads the right file from the same address.
  content.file = installer;
  const changed = await startUntil("updateDownloaded");
  // The checksum matched after the download, so only another comparison at the click can notice
  // this change.
  writeFileSync(join(updates, "Vellmar-99.0.0.dmg"), "changed since the download");
  await changed.update.click();
  await changed.page.getByText("The downloaded update does not match its checksum.").waitFor();
  assert.equal(existsSync(opened), false);
  await changed.program.quit();

  // The changed file is still on disk at this start; the last assertion shows that it was not what
  // got opened.
  const sound = await startUntil("updateDownloaded");
  // Listens before the click, which makes the program quit.
  const ended = once(sound.program.process, "exit");
  await sound.update.click({ noWaitAfter: true });
  // Exit code 0 and no signal.
  assert.deepEqual(await ended, [0, null]);
  assert.ok(readFileSync(opened).equals(installer));
});

test("a feed counts only from a protected address and in its own form, and chooses no path on disk", async (t) => {
  const content = { feed: release as unknown, file: installer };
  const { address, server } = await startFeed(t, content);
  await assert.rejects(fetchRelease("http://updates.example/mac"), /must use TLS/);
  await assert.rejects(fetchRelease(`${address}/moved`), /fetch failed/);
  // Each change spoils one field of a release that is otherwise valid.
  for (const change of [{ version: "../1.0.0" }, { sha512: "" }, { url: "http://[" }]) {
    content.feed = { ...release, ...change };
    await assert.rejects(fetchRelease(`${address}/mac`), /cannot be read/, JSON.stringify(change));
  }
  // Decoded, the part after the dot would climb out of the folder; the file name must take nothing
  // from it.
  content.feed = { ...release, url: "x.%2F..%2F..%2Fprofile" };
  assert.equal((await fetchRelease(`${address}/mac`)).fileName, "Vellmar-99.0.0");
  // Versions compare by number: 10.4.1 is below 10.10.0 because 4 is less than 10, though as text
  // it would sort above.
  assert.deepEqual(
    ["10.4.1", "9.9.9", "10.10.0"].map((version) => isAtLeast("10.4.1", version)),
    [true, true, false],
  );

  // Nothing listens on the port any more, so the request fails as it would without a network.
  server.close().closeAllConnections();
  const offline = await fetchRelease(`${address}/mac`).catch(nameNetworkFailure);
  assert.ok(isTransientUpdateError(offline), String(offline));
});
