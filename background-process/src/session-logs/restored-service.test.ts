/*
 * Checks that devices send again what a service has forgotten after its data was put back from a
 * backup. Each test takes a backup, lets devices store and upload more, calls putBack and then
 * syncs. Whether it worked is read from a device that signs in only afterwards, since that one can
 * know nothing but what the service tells it. The first test covers a team with several devices,
 * the second a log-out right after the restore.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { logout } from "#shared/actions/account.ts";
import { setBookmark, syncHistory } from "#shared/state/history.ts";
import { runLogWorkflows, storeConnection, storeSession, upload } from "#testing/session-logs.ts";
import { startTeam, Teammate } from "#testing/team.ts";
import { ServiceProcess } from "../account/test-service-process.ts";

const output = [Buffer.from("output")];
const team = { vault: "Team" };

test("a service put back from a backup gets again the sessions and recordings that it has lost", async (t) => {
  const service = await ServiceProcess.start(t);
  const { owner: ada, add } = await startTeam(t, service);
  const bob = await add("bob");
  for (const user of [ada, bob]) runLogWorkflows(t, user);

  await storeSession(ada, "old", output, team);
  await upload(ada, "old");
  const { localId: open } = await storeSession(ada, "open", output, team);
  // While the log counts as being written, its entry is synced but its recording is not. The
  // backup thus knows the entry "open" without its log.
  ada.store.historyRepository.startSessionLogWriting([open]);
  await ada.ask(syncHistory, undefined);
  const putBack = await service.backUp(t);

  ada.store.historyRepository.sessionLogFinishedWriting([open]);
  await upload(ada, "open");
  const { localId } = await storeSession(ada, "lost", output, team);
  await ada.ask(setBookmark, { historyLocalId: localId, comment: "remember" });
  await upload(ada, "lost");
  await storeSession(ada, "personal", output);
  await upload(ada, "personal");
  await storeSession(bob, "of bob", output, team);
  await upload(bob, "of bob");
  await ada.ask(syncHistory, undefined);
  // The phone signs in after the backup was taken, so the restore loses the phone itself as well
  // as its entry.
  const phone = await Teammate.signIn(t, service, ada.email);
  await storeConnection(phone, "of the phone");
  await phone.ask(syncHistory, undefined);
  await putBack();

  // The first label is a new session, made after the restore; the others were uploaded between
  // backup and restore and have to go up once more.
  for (const [user, name, ...lost] of [
    [ada, "new of ada", "open", "lost", "personal"],
    [bob, "new of bob", "of bob"],
  ] as [Teammate, ...string[]][]) {
    await storeSession(user, name!, output, team);
    for (const label of [name!, ...lost]) await upload(user, label);
  }
  const laptop = await Teammate.signIn(t, service, ada.email);
  // The service does not know this device any more, and takes it for a new one.
  await phone.device.signIn({ username: ada.email });
  for (let run = 0; run < 2; run++) await phone.ask(syncHistory, undefined);
  // These devices sync after the phone, so that its connection has reached the service before they
  // ask.
  for (const user of [ada, bob, laptop]) await user.ask(syncHistory, undefined);
  const describe = ({ state, store }: Teammate) => {
    const comments = store.historyRepository.getBookmarksMap();
    return state.entities.histories
      .map(({ label, log_status, local_id }) => [
        label,
        /UPLOAD_COMPLETE|SYNCHRONIZED/.test(log_status),
        comments.get(local_id!),
      ])
      .sort();
  };
  // The labels stand in sorted order because describe sorts its rows. Bob is compared with these
  // alone, as he must not see Ada's personal entries.
  const shared = ["lost", "new of ada", "new of bob", "of bob", "old", "open"].map((label) => [
    label,
    true,
    label === "lost" ? "remember" : undefined,
  ]);
  assert.deepEqual(describe(bob), shared);
  const personal = [
    ["of the phone", false, undefined],
    ["personal", true, undefined],
  ];
  for (const device of [ada, laptop, phone]) {
    assert.deepEqual(describe(device), [...shared, ...personal].sort());
  }
});

test("a log-out sends a service put back from a backup first what it has lost", async (t) => {
  const service = await ServiceProcess.start(t);
  const ada = await Teammate.signUp(t, service, "ada");
  runLogWorkflows(t, ada);
  const putBack = await service.backUp(t);
  const localId = await storeConnection(ada, "unrecorded");
  // Ends the connection without preparing a log, so it stays an entry with no recording.
  ada.store.historyRepository.deactivateHistoryElement({ localIds: [localId], prepareLog: false });
  await storeSession(ada, "recorded", output);
  await upload(ada, "recorded");
  await ada.sync();
  await ada.ask(syncHistory, undefined);
  await putBack();

  // No sync is asked for between the restore and the log-out, so the log-out itself has to send
  // both entries. The laptop then shows whether they arrived.
  await ada.ask(logout, {});
  const laptop = await Teammate.signIn(t, service, ada.email);
  await laptop.ask(syncHistory, undefined);
  const entries = laptop.state.entities.histories.map(({ label, log_status }) => [label, log_status]);
  assert.deepEqual(entries.sort(), [
    ["recorded", "LOG_SYNCHRONIZED"],
    ["unrecorded", "UNKNOWN"],
  ]);
});
