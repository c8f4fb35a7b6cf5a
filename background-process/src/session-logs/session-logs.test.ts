/*
 * Runs the exchange of recordings, entries and comments between two teammates against a test
 * service, with real files in temporary folders. The cases share one team and run in order, and
 * later ones build on what earlier ones left, such as Bob's copy of "two" or the entry "spoilt".
 * Most follow one path: Ada stores a session, her upload workflow sends it, Bob syncs his history
 * and downloads the log. Crash reports gather in one shared array, so a case that causes some has
 * to empty it or count them.
 */
import assert from "node:assert/strict";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { take, takeEvery } from "typed-redux-saga";
import {
  deactivateHistoryByWindowId,
  deleteSessionLogsByVault,
  pushHistory,
  updateHistoryEntities,
} from "#shared/actions/entities.ts";
import { serviceHostsEnded } from "#shared/actions/windows.ts";
import { LOG_PART_BYTES } from "#shared/cloud/logs.ts";
import { createSessionLogData } from "#shared/connecting/session-log-data.ts";
import { RequestError } from "#shared/failure.ts";
import { crashReporting } from "#shared/logger/logger.ts";
import { History } from "#shared/records/history.ts";
import { Host } from "#shared/records/host.ts";
import {
  canDownloadSessionLogFile,
  downloadSessionLog,
  getLogFileStatuses,
  removeBookmark,
  replaceDamagedSessionLog,
  setBookmark,
  syncHistory,
  validateSessionLogFileExists,
} from "#shared/state/history.ts";
import { sync } from "#shared/state/sync.ts";
import { setVaults } from "#shared/state/vaults.ts";
import { pretendFreeSpace } from "#testing/free-disk-space.ts";
import {
  appendRecording,
  entryOf,
  filesIn,
  megabytes,
  runLogWorkflows,
  storeSession,
  upload,
} from "#testing/session-logs.ts";
import { startTeam, type Teammate } from "#testing/team.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { startTestCloud } from "../api/test-cloud.ts";
import { serveHistoryRequests } from "../history/history-requests.ts";

const output = [Buffer.from("output")];

/** Resolves when so many upload passes that had work to do have ended. */
const passes = ({ device }: Teammate, count: number) =>
  device.runner
    .run(function* () {
      // Start this before the sync that sets off the passes, as in the Promise.all calls below; a
      // pass that ends earlier is not counted.
      for (let pass = 0; pass < count; pass++) yield* take(updateHistoryEntities.success.type);
    })
    .toPromise();

const untilComment = (teammate: Teammate, label: string, comment: string | undefined) =>
  teammate.until((state) => state.history.bookmarksMap[entryOf({ state }, label)!.local_id!] === comment);

test("session logs between the devices of a team", async (t) => {
  const folder = temporaryFolder(t);
  const service = await startTestCloud(t, folder);
  const { owner: ada, add } = await startTeam(t, service);
  const bob = await add("bob");
  for (const teammate of [ada, bob]) {
    // The cases count upload passes, so no sync from making the team may still be on its way.
    await teammate.sync();
    await teammate.ask(syncHistory, undefined);
    runLogWorkflows(t, teammate);
  }
  // Emptied in place through its length, because the listener below keeps pushing to this same
  // array.
  const reports: string[] = [];
  t.after(crashReporting.start(({ message }) => void reports.push(message)));
  const team = { vault: "Team" };
  const pathAtBob = (label: string) => bob.store.historyService.sessionLogPath(`${label}.log`);
  const fetchAtBob = async (label: string) => {
    // The sync has to come first: the local id is Bob's own and exists only once the entry has
    // reached his device.
    await bob.ask(syncHistory, undefined);
    return entryOf(bob, label)!.local_id!;
  };

  await t.test(
    "a log of exactly two parts arrives whole, although the completion's answer is lost",
    async () => {
      const { path } = await storeSession(ada, "two", undefined, team);
      await storeSession(ada, "personal", output);
      // The file ends exactly where its second part ends, the edge at which an empty third part
      // could slip in.
      writeFileSync(path, Buffer.concat(megabytes((2 * LOG_PART_BYTES) / 2 ** 20)));
      // The first pass therefore ends with UPLOAD_FAILED, and the upload that follows must cope
      // with a log it has tried to complete before.
      service.answerNext("completeLogUpload", "lost");
      await Promise.all([passes(ada, 1), ada.ask(syncHistory, undefined)]);
      assert.equal(entryOf(ada, "two")!.log_status, "UPLOAD_FAILED");
      const { disconnectedAt } = await upload(ada, "two");

      const localId = await fetchAtBob("two");
      const { actorId, disconnectedAt: seenEnd } = entryOf(bob, "two")!;
      // Bob sees the end in whole seconds, so 10:00:05.678 at Ada's device is 10:00:05.000 at his.
      assert.deepEqual([actorId, seenEnd], [ada.userId, new Date(disconnectedAt!).setMilliseconds(0)]);
      assert.equal(entryOf(bob, "personal"), undefined);
      await bob.ask(canDownloadSessionLogFile, localId);
      // Two requests at once for one log must share a single download, or both would write the
      // same file.
      await Promise.all([bob.ask(downloadSessionLog, localId), bob.ask(downloadSessionLog, localId)]);
      assert.ok(readFileSync(pathAtBob("two")).equals(readFileSync(path)));
      // Two parts of "two" and one of "personal": the repeated upload has left no extra parts
      // behind.
      assert.equal(filesIn(join(folder, "cloud/logs")).length, 3);
      assert.deepEqual(reports, []);
    },
  );

  await t.test("a long log waits until the disk has room for the service's copy, too", async (t) => {
    const restore = pretendFreeSpace(t, 605);
    await storeSession(ada, "short", output);
    await storeSession(ada, "long", megabytes(10));
    // For the long log uploadLog returns before it asks the service for anything, while the short
    // one is small enough to go up regardless of the free space.
    await Promise.all([passes(ada, 1), ada.ask(syncHistory, undefined)]);
    assert.deepEqual(
      ["short", "long"].map((label) => entryOf(ada, label)!.log_status),
      ["UPLOAD_COMPLETE", "UPLOAD_FAILED"],
    );
    restore();
    await upload(ada, "long");
    // Waiting for room is not an error, so nothing may be reported.
    assert.deepEqual(reports, []);
  });

  await t.test("a damaged file is fetched again, and stays while the service is away", async () => {
    const localId = entryOf(bob, "two")!.local_id!;
    const whole = readFileSync(pathAtBob("two"));
    // Bytes 1000 to 1009 are overwritten with zeros. The length stays the same, so only the
    // contents can give the damage away.
    const damaged = Buffer.from(whole).fill(0, 1000, 1010);
    writeFileSync(pathAtBob("two"), damaged);
    service.answerNext("getLogDownloadUrl", 503);
    // The request succeeds in spite of the 503, because its handler logs the error and swallows
    // it. The damaged file must be left as it is, not deleted before a new one has come.
    await bob.ask(replaceDamagedSessionLog, localId);
    assert.ok(readFileSync(pathAtBob("two")).equals(damaged));
    await bob.ask(replaceDamagedSessionLog, localId);
    assert.ok(readFileSync(pathAtBob("two")).equals(whole));
    // The failed attempt was logged on purpose here; the next case expects an empty list.
    reports.length = 0;
  });

  await t.test("an entry without a file loses its log, unreported", async () => {
    // No output means no file. The upload pass finds nothing to measure, and as no log is known
    // for the entry its status becomes UNKNOWN.
    const { localId } = await storeSession(ada, "missing");
    await Promise.all([passes(ada, 1), ada.ask(syncHistory, undefined)]);
    assert.equal(entryOf(ada, "missing")!.log_status, "UNKNOWN");
    assert.equal((await ada.ask(getLogFileStatuses, undefined))[localId], "not available");
    await assert.rejects(ada.ask(canDownloadSessionLogFile, localId));
    assert.deepEqual(reports, []);
  });

  await t.test("a log that is always refused asks for one more sync, and for no further one", async () => {
    await storeSession(ada, "refused", output);
    service.answerNext("startLogUpload", ...Array(10).fill(403));
    let syncCount = 0;
    const counting = ada.device.runner.run(function* () {
      yield* takeEvery(sync.request.type, () => syncCount++);
    });
    // The first refusal asks for a sync and so leads to a second pass. That one is refused as well
    // but must not ask again, or the two would go round for ever.
    await Promise.all([passes(ada, 2), ada.ask(syncHistory, undefined)]);
    await Promise.all([passes(ada, 1), ada.ask(syncHistory, undefined)]);
    counting.cancel();
    // Three passes used up three of the ten refusals, which leaves seven, and only one sync was
    // asked for.
    assert.deepEqual([syncCount, service.countWaiting("startLogUpload")], [1, 7]);
    service.answerNext("startLogUpload");
    await upload(ada, "refused");
  });

  await t.test("a download that does not fit its checksum leaves no file", async () => {
    // Listed before the upload, so that the part of "spoilt" can be found as the one name that is
    // new.
    const known = filesIn(join(folder, "cloud/logs"));
    await storeSession(ada, "spoilt", output, team);
    await upload(ada, "spoilt");
    const part = join(
      folder,
      "cloud/logs",
      filesIn(join(folder, "cloud/logs")).find((name) => !known.includes(name))!,
    );
    // The length is kept, so a check of the size alone would not notice the change.
    writeFileSync(part, readFileSync(part).fill(0));
    await assert.rejects(bob.ask(downloadSessionLog, await fetchAtBob("spoilt")), RequestError);
    // Bob's folder holds only the log from the first case: neither the spoilt file nor a partial
    // one is left.
    assert.deepEqual(filesIn(dirname(pathAtBob("spoilt"))), ["two.log"]);
  });

  await t.test("a teammate's entry named ../x.log reaches nothing outside the folder", async () => {
    // This is where the name would lead if it were simply joined to the folder of the logs.
    const outside = join(dirname(pathAtBob("x")), "../x.log");
    writeFileSync(outside, "not a log");
    const sessionLogData = { name: "../x.log", secretKey: "key" };
    const { localId: own } = await storeSession(ada, "hostile", undefined, { ...team, sessionLogData });
    await Promise.all([passes(ada, 1), ada.ask(syncHistory, undefined)]);
    await ada.store.historyService.removeSessionLogsByLocalIds([own]);
    const localId = await fetchAtBob("hostile");
    await assert.rejects(bob.ask(validateSessionLogFileExists, "../x.log"));
    await assert.rejects(bob.ask(downloadSessionLog, localId));
    await bob.store.historyService.cleanUpSessionLogsDirectory();
    // That "two" is gone proves that the clean-up really ran; the file outside must have outlived
    // it. Later cases cannot count on Bob's copy of "two" any more.
    assert.deepEqual([readFileSync(outside, "utf8"), existsSync(pathAtBob("two"))], ["not a log", false]);
  });

  await t.test("a teammate's entry with the name of an unsent recording does not take it along", async () => {
    const { localId, path } = await storeSession(ada, "unsent", output, team);
    // Keeps the recording unsent while its entry is already shared, so Ada's file is the only
    // copy.
    ada.store.historyRepository.startSessionLogWriting([localId]);
    await ada.ask(syncHistory, undefined);
    await fetchAtBob("unsent");
    const sessionLogData = entryOf(bob, "unsent")!.session_log_data!;
    // Bob's own entry reuses the name and key of Ada's, so after the next sync Ada has two entries
    // that point to one file name.
    await storeSession(bob, "namesake", output, { ...team, sessionLogData });
    const { id } = await upload(bob, "namesake");
    await ada.ask(syncHistory, undefined);
    // The contents now fit no uploaded log. Replacing the "damaged" file of the namesake would
    // overwrite Ada's only copy, so it must not happen.
    writeFileSync(path, "longer than before");
    await ada.ask(replaceDamagedSessionLog, entryOf(ada, "namesake")!.local_id!);
    assert.equal(readFileSync(path, "utf8"), "longer than before");

    // Deletes only the namesake at the service. When Ada's sync drops that entry, the shared file
    // name must not lead to the removal of her recording.
    await bob.facade.api.syncHistory({
      historyconnection_set: [],
      delete_historyconnection_set: [id!],
      history_last_id: null,
      revision: null,
    });
    await ada.ask(syncHistory, undefined);
    assert.deepEqual([entryOf(ada, "namesake"), existsSync(path)], [undefined, true]);
    ada.store.historyRepository.sessionLogFinishedWriting([localId]);
    await upload(ada, "unsent");
  });

  await t.test("a sync publishes only the entries that have changed, or whose host has come", async () => {
    // Bob syncs before the host exists, so the history entry reaches him ahead of its host, whose
    // local_id is then null.
    await bob.sync();
    await ada.store.setHost(new Host({ label: "early", ssh_config: {}, ...ada.inVault("Team") }));
    await ada.sync();
    const hostAt = ({ store }: Teammate) => store.getHosts().find(({ label }) => label === "early")!;
    const entry = History.createFromConnection({ host: hostAt(ada), protocol: "ssh" }, new Date());
    ada.store.historyService.setHistory(entry);
    await ada.ask(syncHistory, undefined);
    const unchanged = entryOf(bob, "spoilt");
    await fetchAtBob("early");
    assert.equal(entryOf(bob, "early")!.host!.local_id, null);

    await bob.sync();
    await fetchAtBob("early");
    assert.equal(entryOf(bob, "early")!.host!.local_id, hostAt(bob).local_id);
    // Compares identity, not contents: an entry that did not change must remain the very same
    // object through both syncs.
    assert.equal(entryOf(bob, "spoilt"), unchanged);
  });

  await t.test("a part that is answered without an ETag is reported, and goes up again", async (t) => {
    const { api } = ada.facade;
    // Bound before the mock replaces the method, so the call inside still reaches the real one.
    const openPresigned = api.openPresigned.bind(api);
    const stripping = t.mock.method(
      api,
      "openPresigned",
      async (request: Parameters<typeof openPresigned>[0]) => {
        // The mock removes itself on its first call, so only one answer lacks the ETag and the
        // repeated part goes through.
        stripping.mock.restore();
        const response = await openPresigned(request);
        delete response.headers.etag;
        return response;
      },
    );
    reports.length = 0;
    await storeSession(ada, "untagged", output);
    await upload(ada, "untagged");
    assert.equal(reports.filter((report) => report.startsWith("Failed to upload")).length, 1);
  });

  await t.test("the log of a closed window waits until its service hosts have exited", async (t) => {
    const { runner, state } = ada.device;
    const serving = runner.run(serveHistoryRequests, ada.store);
    t.after(() => serving.cancel());
    const sessionLogData = createSessionLogData({ id: "closing" });
    const host = new Host({ label: "closing", ssh_config: {} });
    const push = pushHistory.request(
      History.createFromConnection({ host, protocol: "ssh", sessionLogData }, new Date()),
    );
    // Writes the recording straight into the folder, as no real service host runs here.
    await appendRecording(
      dirname(ada.store.historyService.sessionLogPath("any.log")),
      sessionLogData,
      output,
    );
    // The window's id travels in the action's meta; the two actions with 7 below find the entry by
    // it.
    state.dispatch({ ...push, meta: { ...push.meta, windowId: 7 } });
    await ada.until(() => entryOf(ada, "closing"));

    state.dispatch(deactivateHistoryByWindowId(7));
    await ada.until(() => !entryOf(ada, "closing")!.active);
    // A sync after the window has closed must not start the upload: the status stays WRITING until
    // the hosts of window 7 have ended.
    await ada.ask(syncHistory, undefined);
    assert.equal(entryOf(ada, "closing")!.log_status, "WRITING");
    state.dispatch(serviceHostsEnded(7));
    await ada.until(() => /UPLOAD_COMPLETE|SYNCHRONIZED/.test(entryOf(ada, "closing")!.log_status));
  });

  await t.test("a comment that is refused goes back to the stored one, and holds up no other", async () => {
    const { localId } = await storeSession(ada, "of ada", output, team);
    await ada.ask(setBookmark, { historyLocalId: localId, comment: "first" });
    await upload(ada, "of ada");
    const { localId: own } = await storeSession(bob, "of bob", output, team);
    await upload(bob, "of bob");
    await untilComment(bob, "of ada", "first");

    await ada.setRole("Team", bob, "Member");
    // Written straight to the repository, so the comment waits there unsent. Bob's role has just
    // been lowered, and the service is to refuse it while "mine" still gets through.
    bob.store.historyRepository.setBookmarkByHistoryLocalId(entryOf(bob, "of ada")!.local_id!, "second");
    await bob.ask(setBookmark, { historyLocalId: own, comment: "mine" });
    await bob.ask(syncHistory, undefined);
    // The refused "second" gives way to "first", the comment that the service holds.
    await untilComment(bob, "of ada", "first");
    await ada.ask(syncHistory, undefined);
    await untilComment(ada, "of bob", "mine");

    await ada.ask(removeBookmark, { historyLocalId: entryOf(ada, "of bob")!.local_id! });
    await ada.ask(syncHistory, undefined);
    await bob.ask(syncHistory, undefined);
    await untilComment(bob, "of bob", undefined);
  });

  await t.test("a vault whose key is not known does not take the personal logs along", async () => {
    const { path } = await storeSession(ada, "own", output);
    const { items } = ada.state.vault;
    // Keeps the vaults but takes away their keys. A null key also stands for personal entries, so
    // without the guard in the handler this request would delete Ada's own log.
    const withoutKeys = items.map((vault) => ({ ...vault, encryptionKeyId: null }));
    ada.device.state.dispatch(setVaults({ items: withoutKeys }));
    await ada.ask(deleteSessionLogsByVault, { vaultId: items[0]!.id });
    // Puts the keys back for the cases that follow.
    ada.device.state.dispatch(setVaults({ items }));
    assert.ok(existsSync(path));
  });

  await t.test("items that come before their vault's key come again, and go with the vault", async () => {
    await ada.createVault("Ops", [ada, "Editor"]);
    await ada.catchUp();
    const { localId } = await storeSession(ada, "secret", output, { vault: "Ops" });
    await ada.ask(setBookmark, { historyLocalId: localId, comment: "of ops" });
    await upload(ada, "secret");
    await bob.sync();
    await bob.ask(syncHistory, undefined);

    const { api } = bob.facade;
    // Bob joins the vault at the moment his history request goes out. The answer can then hold
    // items whose key he does not have yet. The mock restores itself first, so this happens only
    // once.
    const granting = t.mock.method(
      api,
      "syncHistory",
      async (request: Parameters<typeof api.syncHistory>[0]) => {
        granting.mock.restore();
        await ada.setRole("Ops", bob, "Member");
        return api.syncHistory(request);
      },
    );
    await bob.ask(syncHistory, undefined);
    // Without the key the entry must not be listed. After catchUp has brought the key, the next
    // sync has to deliver the entry and its comment again.
    assert.equal(entryOf(bob, "secret"), undefined);
    await bob.catchUp();
    await bob.ask(downloadSessionLog, await fetchAtBob("secret"));
    await untilComment(bob, "secret", "of ops");

    await ada.setRole("Ops", bob, null);
    // Losing the vault takes the entry, the downloaded file and the comment from Bob's device with
    // the next sync.
    await bob.ask(syncHistory, undefined);
    assert.deepEqual([entryOf(bob, "secret"), existsSync(pathAtBob("secret"))], [undefined, false]);
    assert.ok(![...bob.store.historyRepository.getBookmarksMap().values()].includes("of ops"));
  });
});
