/*
 * Drives the update manager with a fake client, but with the real state store, rollout gate and
 * dialogs notifier. A test sets the client's answer, asks for a check, lets the pending promises
 * run out, and then compares the published state with the titles of the boxes that were shown.
 * Progress, finished downloads and later failures are emitted on the client by hand. The last two
 * tests do without the manager and look at the rollout gate and the choice of channel alone.
 */
import assert from "node:assert/strict";
import { EventEmitter } from "node:events";
import { type TestContext, test } from "node:test";
import { configureStore } from "@reduxjs/toolkit";
import type { CrashReport } from "#shared/logger/crash-reporting.ts";
import { crashReporting } from "#shared/logger/logger.ts";
import { rootReducer } from "#shared/state/root-reducer.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { AppUpdateManager } from "./app-update-manager.ts";
import type { UpdateClient, UpdateClientEvents, UpdateInfo } from "./update-client.ts";
import { UpdateDialogsNotifier } from "./update-dialogs-notifier.ts";
import { getUpdateChannel } from "./update-feed.ts";
import { UpdateRolloutGate } from "./update-rollout-gate.ts";

/** Answers each search for updates as the test says, at once. */
class FakeClient extends EventEmitter<UpdateClientEvents> implements UpdateClient {
  feed = "";
  path: string | undefined = "linux";
  /**
   * By default nothing is found, so the check that the manager makes on starting ends in the idle
   * phase.
   */
  answer: () => void = () => this.emit("update-not-available");
  hasInstalled = false;

  async isStagingMatch({ stagingPercentage = 0 }: UpdateInfo) {
    // This installation stands at 30 percent: a share of 20 misses it, and a share of exactly 30
    // reaches it. A missing share counts as 0 and does not match.
    return stagingPercentage >= 30;
  }

  async readConfiguration() {
    return { path: this.path };
  }

  setFeed(address: string) {
    this.feed = address;
  }

  async checkForUpdates() {
    // An answer that throws does so inside an async method, so the manager sees a rejected
    // promise, as it would from a failed request.
    this.answer();
  }

  quitAndInstall() {
    this.hasInstalled = true;
  }
}

function startManager(t: TestContext) {
  useTestEnvironment(t);
  const client = new FakeClient();
  const store = configureStore({ reducer: rootReducer });
  const boxes: string[] = [];
  const manager = new AppUpdateManager({
    client,
    feedAddress: "https://updates.example/releases",
    rolloutGate: new UpdateRolloutGate(() => "free"),
    createNotifier: (onRestartAndUpdate) =>
      new UpdateDialogsNotifier({
        onRestartAndUpdate,
        openChangelog: () => {},
        showMessageBox: async ({ title }) => {
          boxes.push(title);
          // 2 is the cancel answer of the box for a finished download, so no box restarts the
          // program or opens the changelog. Restarts come from the tests' own calls.
          return 2;
        },
      }),
  });
  t.after(() => manager.stop());
  manager.start(store);
  // An immediate runs after the queued promise callbacks, so a check with this fake client has
  // ended by then.
  const settle = () => new Promise(setImmediate);
  const check = async (answer: () => void, isInteractive = true) => {
    // The answer must be set before the check is asked for. In a test that has not settled first,
    // the check begun by the start is still reading its configuration, so it meets this answer,
    // too.
    client.answer = answer;
    manager.checkForUpdates({ isInteractive });
    await settle();
  };
  return {
    client,
    manager,
    boxes,
    settle,
    check,
    state: () => store.getState().appUpdate,
  };
}

test("an update is found, downloaded and installed, and the windows see its progress", async (t) => {
  const { client, manager, boxes, settle, check, state } = startManager(t);
  // The automatic check ends here. It ran in the background, so there is no box, and the path
  // "linux" has no entry in the channel tables, so it ends the feed's address unchanged.
  await settle();
  assert.deepEqual(
    [state().phase, boxes, client.feed],
    ["idle", [], "https://updates.example/releases/linux"],
  );

  const offer = (version: string) => () => client.emit("update-available", { version });
  await check(offer("2"));
  assert.partialDeepStrictEqual(state(), { phase: "updateAvailable", pendingVersion: "2" });
  client.emit("download-progress", { percent: 40 });
  assert.partialDeepStrictEqual(state(), { phase: "downloadProgress", downloadProgress: 40 });
  // A check during the download is skipped with a notice; the same offer after the download asks
  // for the restart instead.
  await check(offer("2"));
  client.emit("update-downloaded", { version: "2" });
  assert.partialDeepStrictEqual(state(), { phase: "updateDownloaded", downloadedVersion: "2" });
  await check(offer("2"));
  assert.deepEqual(boxes, ["New update is available", "Update is downloading", "Update available"]);

  // A restart searches the feed once more before it installs. The last answer still offers version
  // 2, so the installation goes ahead.
  manager.restartAndUpdate();
  await settle();
  assert.deepEqual([state().phase, client.hasInstalled], ["restarting", true]);
});

test("a failure is only shown to a user who asked for the check, and being offline is not reported as a crash", async (t) => {
  const reports: CrashReport[] = [];
  t.after(crashReporting.start((report) => void reports.push(report)));
  const { client, boxes, check, state } = startManager(t);
  const fail = (error: Error) => () => {
    throw error;
  };
  await check(fail(new Error("net::ERR_TIMED_OUT")), false);
  assert.deepEqual([boxes, reports.length, state().phase], [[], 0, "error"]);
  await check(fail(Object.assign(new Error("full"), { code: "ENOSPC" })));
  // Without a path the check fails before the client is asked, so the empty answer below has no
  // effect. This failure and the full disk make the two reports.
  client.path = undefined;
  await check(() => {});
  assert.deepEqual(boxes, ["Insufficient Disk Space", "Configuration Error"]);
  assert.equal(reports.length, 2);
});

test("after a failed download the update button tries it again, until the release is withdrawn", async (t) => {
  const { client, manager, boxes, settle, check, state } = startManager(t);
  const offer = () => client.emit("update-available", { version: "2" });
  await check(offer, false);
  client.emit("error", new Error("net::ERR_TIMED_OUT"));
  assert.partialDeepStrictEqual(state(), { phase: "error", pendingVersion: "2" });
  // The pending version turns the restart into a new attempt. It counts as asked for by the user:
  // the first check ran silently, yet this one shows a box, and so does the failure after it.
  manager.restartAndUpdate();
  await settle();
  assert.equal(state().phase, "updateAvailable");

  client.emit("error", new Error("net::ERR_TIMED_OUT"));
  client.answer = () => client.emit("update-not-available");
  manager.restartAndUpdate();
  await settle();
  assert.partialDeepStrictEqual(state(), { phase: "idle", pendingVersion: undefined });
  assert.deepEqual(boxes, ["New update is available", "Update Error", "No Update Available"]);
  assert.equal(client.hasInstalled, false);
});

test("a downloaded update that is withdrawn is not installed", async (t) => {
  const { client, manager, boxes, settle, check, state } = startManager(t);
  await check(() => client.emit("update-available", { version: "2" }), false);
  client.emit("update-downloaded", { version: "2" });
  // The release disappears between the download and the restart. The box about it appears although
  // the first check ran in the background.
  client.answer = () => client.emit("update-not-available");
  manager.restartAndUpdate();
  await settle();
  assert.deepEqual([boxes, client.hasInstalled], [["Update Revoked"], false]);
  assert.equal(state().downloadedVersion, undefined);
});

test("a release reaches the share of each cohort that it names", async () => {
  const client = new FakeClient();
  new UpdateRolloutGate(() => "free").initialize(client);
  // The gate is asked for the cohort "free", so a share for "paid" alone offers nothing, just as a
  // missing rollout does.
  const rollouts: [rollout: UpdateInfo["rollout"], isOffered: boolean][] = [
    [undefined, false],
    [{ paid: 100 }, false],
    [{ free: 0 }, false],
    [{ free: 20 }, false],
    [{ free: 30 }, true],
    [{ free: 100 }, true],
  ];
  for (const [rollout, isOffered] of rollouts) {
    assert.equal(await client.isStagingMatch({ version: "2", rollout }), isOffered, JSON.stringify(rollout));
  }
});

test("the update feed matches the processor", () => {
  // An unlisted pair keeps its path: "mac-universal" has no entry in the table for translated
  // programs, so it stays as it is even there.
  const cases: [path: string, arch: string, isTranslated: boolean, channel: string][] = [
    ["mac-universal", "x64", false, "mac"],
    ["mac-beta-universal", "arm64", false, "mac-beta-arm64"],
    ["mac", "x64", true, "mac-arm64"],
    ["mac-arm64", "arm64", false, "mac-arm64"],
    ["mac-universal", "x64", true, "mac-universal"],
  ];
  for (const [path, arch, isTranslated, channel] of cases) {
    assert.equal(getUpdateChannel(path, arch, isTranslated), channel);
  }
});
