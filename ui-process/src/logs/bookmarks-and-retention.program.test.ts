/*
 * Plays two devices with one account against a test service and follows session recordings between
 * them. The setup leaves two finished, uploaded recordings, which both subtests build on, so their
 * order matters. The first subtest sets bookmarks while the connection is refused, then checks
 * that they arrive on the other device and that a removal there comes back. The second turns off
 * the logs of the personal vault and checks which recordings are deleted, on both devices, while
 * one from a team vault has to stay.
 */
import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { Host, type HostFields } from "#shared/records/host.ts";
import { SshKey, type SshKeyFields } from "#shared/records/ssh-key.ts";
import { saveRecord } from "#testing/connection-flow.ts";
import {
  filesIn,
  filesWith,
  logRow,
  logRows,
  showLogs,
  untilEntry,
  untilUploaded,
} from "#testing/session-logs.ts";
import { openSettings } from "#testing/settings.ts";
import { ownUserName } from "#testing/ssh-connection.ts";
import { runOnce, tabsOf, untilEqual } from "#testing/tab-bar.ts";

import { closeTab, markOf, startTwoDevices } from "./test-devices.ts";

/**
 * A word that occurs nowhere else, so that a search through the files can tell whether the comment
 * was written as plain text.
 */
const PLANTED = "planted42word";

const editorOf = (page: Page) => page.getByRole("dialog", { name: "Bookmark comment" });
/**
 * The pressed state is part of the query, so this waits for the change and not just for the
 * button.
 */
const untilMarked = (page: Page, label: string, pressed: boolean) =>
  logRow(page, label).getByRole("button", { name: "Bookmark", pressed }).waitFor();

test("bookmarks and the vault's setting on two devices", async (t) => {
  const { folder, service, line, owner, first, second, page, here, there, nameOf, signIn, connect } =
    await startTwoDevices(t);
  const { sshd, key, saveHost } = await signIn();
  for (const label of ["finished", "plain"]) {
    await connect(await saveHost(label));
    const { connected_at } = await untilEntry(page, label);
    // The session is closed only once its file exists, so that there is a recording to upload.
    await untilEqual(async () => existsSync(join(here, await nameOf(label))), true);
    await closeTab(page);
    await untilUploaded(page, label);
    // The list orders by whole seconds.
    await untilEqual(() => Date.now() >= connected_at! + 1000, true);
  }

  await t.test(
    "bookmarks that are set offline reach the other device, and a removal there comes back",
    async () => {
      await connect(await saveHost("running"));
      await untilEqual(async () => existsSync(join(here, await nameOf("running"))), true);
      // From here until the line is released the program is offline. The session "running" began
      // before that and is still open.
      line.refuse();
      await showLogs(page);
      await markOf(page, "running").click();
      // Enter without any text sets the bookmark too; a comment is not required.
      await editorOf(page).getByRole("textbox", { name: "Comment" }).press("Enter");
      await untilMarked(page, "running", true);

      // The editor also opens from the row's last cell, not only from the bookmark button.
      await logRow(page, "finished").getByRole("cell").last().click();
      const comment = editorOf(page).getByRole("textbox", { name: "Comment" });
      await comment.fill("x".repeat(3000));
      // The field cuts the text off at 2000 characters. Escape then has to discard it and leave
      // the entry without a bookmark.
      assert.equal((await comment.inputValue()).length, 2000);
      await comment.press("Escape");
      await editorOf(page).waitFor({ state: "detached" });
      await untilMarked(page, "finished", false);
      await markOf(page, "finished").click();
      await comment.fill(`  ${PLANTED}: see https://example.com/a, not file:///etc/passwd `);
      // A click elsewhere stores the comment, in contrast to Escape.
      await page.getByRole("columnheader", { name: "Host" }).click();
      await untilMarked(page, "finished", true);

      // A bookmark on an entry that the background does not have cannot be stored; the typed comment stays.
      await assert.rejects(first.ask("SYNC_HISTORY"));
      // Puts a copy of "plain" under another id and name into the window's store alone, which
      // makes an entry that can be clicked but not saved.
      await page.evaluate(
        (entry) =>
          storeForUi.store.dispatch({
            type: "UPSERT_HISTORY_ENTITIES",
            payload: [entry],
            meta: { scope: "local" },
          }),
        { ...(await untilEntry(page, "plain")), local_id: 9999, label: "gone" },
      );
      await markOf(page, "gone").click();
      await comment.fill("typed");
      await comment.press("Enter");
      await page.getByText("Couldn't save the bookmark").waitFor();
      assert.equal(await comment.inputValue(), "typed");
      await comment.press("Escape");
      await untilMarked(page, "gone", false);

      await closeTab(page);
      // The recording ends while the line is refused, so its upload has to fail.
      await untilEntry(page, "running", "UPLOAD_FAILED");

      line.release();
      await first.ask("SYNC_HISTORY");
      await showLogs(second.page);
      for (const label of ["running", "finished"]) await untilMarked(second.page, label, true);
      const cell = logRow(second.page, "finished").getByRole("cell").last();
      // The spaces typed around the comment are gone.
      assert.equal(await cell.textContent(), `${PLANTED}: see https://example.com/a, not file:///etc/passwd`);
      // Only the web address becomes a link; the file address stays plain text.
      assert.deepEqual(await cell.getByRole("link").allTextContents(), ["https://example.com/a"]);
      assert.deepEqual(filesWith(PLANTED, folder), []);

      const order = () => logRows(second.page).locator("td:nth-child(3) span[title]").allTextContents();
      // The newest comes first. "Saved" then moves the two bookmarked entries to the front, and
      // "Date" turns the order around within each group, so "finished" precedes "running" while
      // "plain" stays last.
      assert.deepEqual(await order(), ["running", "plain", "finished"]);
      await second.page.getByRole("button", { name: "Saved", exact: true }).click();
      await untilEqual(order, ["running", "finished", "plain"]);
      await second.page.getByRole("button", { name: "Date", exact: true }).click();
      await untilEqual(order, ["finished", "running", "plain"]);

      // This click takes the bookmark away on the second device, and the first has to follow.
      await markOf(second.page, "running").click();
      await showLogs(page);
      await untilMarked(page, "running", false);
      // Working with the list must not have opened any tab on the second device.
      assert.equal(await tabsOf(second.page).count(), 0);
    },
  );

  await t.test("turning a vault's logs off deletes its recordings everywhere, and no others", async () => {
    const entity = new SshKey({
      label: "of the team",
      private_key: key.privateKey,
      ...owner.inVault("Team"),
    });
    // The key is stored in the team's vault first, because the host saved there refers to it.
    const ssh_key = await saveRecord<SshKeyFields>(page, "SET_SSHKEY", { entity });
    const ssh_config = { port: sshd.port, identity: { is_visible: false, username: ownUserName, ssh_key } };
    const host = new Host({ label: "shared", address: "127.0.0.1", ssh_config, ...owner.inVault("Team") });
    await connect(await saveRecord<HostFields>(page, "SAVE_HOST", { host }));
    await untilEqual(async () => existsSync(join(here, await nameOf("shared"))), true);
    await closeTab(page);
    const { local_id } = await untilUploaded(second.page, "shared");
    // The second device fetches the file too, so that both have a copy that must survive.
    await second.ask("DOWNLOAD_SESSION_LOG_FILE", local_id);
    const kept = [await nameOf("shared")];
    // This session belongs to the personal vault and stays open while that vault's logs are turned
    // off.
    await connect(await saveHost("open"));
    const open = await nameOf("open");
    await untilEqual(() => existsSync(join(here, open)), true);

    const settings = await openSettings(first.program, "/logs");
    const row = settings
      .getByRole("list", { name: "Logs settings list" })
      .getByRole("listitem", { name: "Personal" });
    const dialog = settings.getByRole("dialog").filter({ hasText: "Confirm disabling logs" });
    // Goes through the whole dialog and waits until it is gone, so the next call cannot find the
    // old one. It needs the row to say "Enabled", which also proves that a cancelled or failed
    // attempt changed nothing.
    const turnOff = async (answer: string) => {
      await row.getByRole("button", { name: "Enabled" }).click();
      await settings.getByRole("menuitemradio", { name: "Disabled" }).click();
      await dialog.getByRole("button", { name: answer }).click();
      await dialog.waitFor({ state: "detached" });
    };
    await turnOff("Cancel");
    service.answerNext("updatePersonalVault", 500);
    const failure = settings.getByRole("alert").getByText("Couldn't disable logs in Personal");
    // The wait for the alert starts together with the clicks, so that a message shown only briefly
    // is not missed.
    await Promise.all([failure.waitFor(), turnOff("Disable Logs")]);
    // After the failed update, the recordings must still be there.
    assert.ok(existsSync(join(here, await nameOf("finished"))));
    await turnOff("Disable Logs");
    await row.getByRole("button", { name: "Disabled" }).waitFor();
    // What a running session shows in the meantime is not recorded, even if the logs are on again when it ends.
    await untilEqual(() => existsSync(join(here, open)), false);
    await page.bringToFront();
    // The session goes on working although its recording has been deleted.
    assert.equal(await runOnce(page, "echo alive"), "alive");
    // The logs are on again before the session ends, and still its entry must not turn into an
    // uploaded recording.
    await first.ask("UPDATE_VAULT_LOG_SETTINGS", { vaultId: null, enabled: true });
    await closeTab(page);
    await untilEntry(page, "open", "UNKNOWN");
    await turnOff("Disable Logs");
    await settings.close();
    await page.bringToFront();
    // Each device keeps only the team's recording, and a single file remains in the common logs
    // folder.
    await untilEqual(
      () => [filesIn(here), filesIn(there), filesIn(join(folder, "logs")).length],
      [kept, kept, 1],
    );
    // The bookmark goes from the second device along with the deleted recording.
    await untilMarked(second.page, "finished", false);
    await connect(await saveHost("afterwards"));
    // A session begun after the logs were turned off appears in the history, but without log data.
    assert.equal((await untilEntry(page, "afterwards")).session_log_data, null);
  });
});
