/*
 * Checks what survives when an account is reset by a new password and signed up again under the
 * same email. Devices first record, upload and comment on sessions; then the reset runs through
 * the emailed link, and the devices sign in again and send what they still hold. At the end the
 * published entries, their upload state and the comments are compared on an old device and on
 * another one. The second test also spreads the recordings over two devices, so that neither can
 * restore everything alone.
 */
import assert from "node:assert/strict";
import { rmSync } from "node:fs";
import { test } from "node:test";
import { downloadSessionLog, setBookmark, syncHistory } from "#shared/state/history.ts";
import { entryOf, runLogWorkflows, storeConnection, storeSession, upload } from "#testing/session-logs.ts";
import { followLatestLink, startTeam, Teammate } from "#testing/team.ts";
import { password } from "../account/test-account.ts";
import { startTestCloud } from "../api/test-cloud.ts";

const output = [Buffer.from("output")];
const team = { vault: "Team" };

test("a team's owner who resets the account keeps the sessions and recordings that this device has made", async (t) => {
  const service = await startTestCloud(t);
  const { owner, add } = await startTeam(t, service);
  const bob = await add("bob");
  for (const user of [owner, bob]) runLogWorkflows(t, user);
  // Bob's session reaches the owner through the team, but the owner's device did not make it, so
  // it must be absent from the lists at the end.
  await storeSession(bob, "of bob", output, team);
  await upload(bob, "of bob");
  const { localId } = await storeSession(owner, "uploaded", output, team);
  await owner.ask(setBookmark, { historyLocalId: localId, comment: "remember" });
  await upload(owner, "uploaded");
  await storeConnection(owner, "unrecorded", team);
  await owner.ask(syncHistory, undefined);
  // Stored after the last sync before the reset, so it is sent for the first time under the new
  // account.
  await storeSession(owner, "unsent", output, team);

  await owner.facade.api.resetPassword(owner.email);
  await followLatestLink(service, owner.email);
  await owner.facade.auth.signUp({ email: owner.email, password });
  await owner.device.signIn({ username: owner.email });
  await owner.sync();
  // "uploaded" has to go up a second time, as its first upload belonged to the account before the
  // reset.
  for (const label of ["uploaded", "unsent"]) await upload(owner, label);

  const laptop = await Teammate.signIn(t, service, owner.email);
  await laptop.ask(syncHistory, undefined);
  for (const { state, store } of [owner, laptop]) {
    const comments = store.historyRepository.getBookmarksMap();
    // The sessions were made in the team's vault, yet encrypted_with is expected to be null
    // afterwards: they come back as personal ones.
    const entries = state.entities.histories.map(({ label, encrypted_with, log_status, local_id }) => {
      const isUploaded = /UPLOAD_COMPLETE|SYNCHRONIZED/.test(log_status);
      return [label, encrypted_with, isUploaded, comments.get(local_id!)];
    });
    assert.deepEqual(entries.sort(), [
      ["unrecorded", null, false, undefined],
      ["unsent", null, true, undefined],
      ["uploaded", null, true, "remember"],
    ]);
  }
});

test("devices that sign in one after the other once the account is reset list each session once, with its recording", async (t) => {
  const service = await startTestCloud(t);
  const desktop = await Teammate.signUp(t, service, "ada");
  const laptop = await Teammate.signIn(t, service, desktop.email);
  const devices = [desktop, laptop];
  for (const device of devices) runLogWorkflows(t, device);
  const syncAll = async () => {
    // Two rounds, because what the laptop sends in the first round can reach the desktop only in
    // the second.
    for (const device of [...devices, ...devices]) await device.ask(syncHistory, undefined);
  };
  for (const label of ["replayed", "only at its maker"]) {
    const { localId } = await storeSession(desktop, label, output);
    await desktop.ask(setBookmark, { historyLocalId: localId, comment: label });
    await upload(desktop, label);
  }
  // Two terminals that were opened in one second.
  for (let tab = 0; tab < 2; tab++) await storeConnection(desktop, "unrecorded");
  const { localId: late } = await storeSession(desktop, "late", output);
  // Marked as being written, the log is held back until sessionLogFinishedWriting is called after
  // the reset.
  desktop.store.historyRepository.startSessionLogWriting([late]);
  await storeSession(laptop, "of the laptop", output);
  await upload(laptop, "of the laptop");
  await syncAll();
  // The laptop fetches the recording before the desktop's file is deleted. From then on only the
  // laptop can send "replayed" again.
  await laptop.ask(downloadSessionLog, entryOf(laptop, "replayed")!.local_id!);
  rmSync(desktop.store.historyService.sessionLogPath(entryOf(desktop, "replayed")!.session_log_data!.name));

  await desktop.facade.api.resetPassword(desktop.email);
  await followLatestLink(service, desktop.email);
  await desktop.facade.auth.signUp({ email: desktop.email, password });
  for (const device of devices) {
    await device.device.signIn({ username: desktop.email });
    await device.sync();
    for (let run = 0; run < 2; run++) await device.ask(syncHistory, undefined);
    // The desktop signs in first, uploads and changes the comment before the laptop joins. The
    // laptop must then take over "changed" and not bring back the earlier comment.
    if (device === laptop) continue;
    const { local_id } = await upload(desktop, "only at its maker");
    await desktop.ask(setBookmark, { historyLocalId: local_id!, comment: "changed" });
  }
  await upload(laptop, "replayed");
  desktop.store.historyRepository.sessionLogFinishedWriting([late]);
  await upload(desktop, "late");
  await syncAll();
  for (const { state, store } of devices) {
    const comments = store.historyRepository.getBookmarksMap();
    const entries = state.entities.histories.map(({ label, log_status, local_id, session_log_data }) => {
      const isUploaded = /UPLOAD_COMPLETE|SYNCHRONIZED/.test(log_status);
      return [label, isUploaded && session_log_data !== null, comments.get(local_id!)];
    });
    // Two rows named "unrecorded" are expected: entries with equal label and time must be neither
    // merged into one nor doubled to four by the second device.
    assert.deepEqual(entries.sort(), [
      ["late", true, undefined],
      ["of the laptop", true, undefined],
      ["only at its maker", true, "changed"],
      ["replayed", true, "replayed"],
      ["unrecorded", false, undefined],
      ["unrecorded", false, undefined],
    ]);
  }
});
