import assert from "node:assert/strict";
import { test } from "node:test";
import { setBookmark, syncHistory } from "#shared/state/history.ts";
import { runLogWorkflows, storeConnection, storeSession, upload } from "#testing/session-logs.ts";
import { followLatestLink, startTeam, Teammate } from "#testing/team.ts";
import { password } from "../account/test-account.ts";
import { startTestCloud } from "../api/test-cloud.ts";

const output = [Buffer.from("output")];
const team = { vault: "Team" };

test("a team's owner who resets the account keeps the sessions and recordings that this device has made", {
  timeout: 120_000,
}, async (t) => {
  const service = await startTestCloud(t);
  const { owner, add } = await startTeam(t, service);
  const bob = await add("bob");
  for (const user of [owner, bob]) runLogWorkflows(t, user);
  await storeSession(bob, "of bob", output, team);
  await upload(bob, "of bob");
  const { localId } = await storeSession(owner, "uploaded", output, team);
  await owner.ask(setBookmark, { historyLocalId: localId, comment: "remember" });
  await upload(owner, "uploaded");
  await storeConnection(owner, "unrecorded", team);
  await owner.ask(syncHistory, undefined);
  await storeSession(owner, "unsent", output, team);

  await owner.facade.api.resetPassword(owner.email);
  await followLatestLink(service, owner.email);
  await owner.facade.auth.signUp({ email: owner.email, password });
  await owner.device.signIn({ username: owner.email });
  await owner.sync();
  for (const label of ["uploaded", "unsent"]) await upload(owner, label);

  const laptop = await Teammate.signIn(t, service, owner.email);
  await laptop.ask(syncHistory, undefined);
  for (const { state, store } of [owner, laptop]) {
    const comments = store.historyRepository.getBookmarksMap();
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
