/*
 * Takes two devices, a cloud service and an SSH server through one continuous story of recorded
 * sessions. The subtests share entries and recordings and must run in order: the one without an
 * account precedes the login, and "colours" and "flood" are recorded early, then used again for
 * bookmarks and sorting. The first device makes the sessions, and the second shows what has
 * reached it through the service. Two relays let the test cut a download, or take the first device
 * offline, separately from each other.
 */
import assert from "node:assert/strict";
import { existsSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { Host, type HostFields } from "#shared/records/host.ts";
import { openHosts, saveRecord } from "#testing/connection-flow.ts";
import { freePort } from "#testing/free-port.ts";
import { startServerWithKey, trustServer } from "#testing/saved-host.ts";
import {
  filesIn,
  filesWith,
  logRow,
  logRows,
  logsFolderOf,
  openLog,
  showLogs,
  untilEntry,
  untilUploaded,
} from "#testing/session-logs.ts";
import { openSettings } from "#testing/settings.ts";
import { ownUserName } from "#testing/ssh-connection.ts";
import { dropSessions } from "#testing/sshd.ts";
import { closeTabByButton, runOnce, tabsOf, untilEqual, untilTabsAre } from "#testing/tab-bar.ts";
import { startTcpRelay } from "#testing/tcp-relay.ts";
import { startTeam } from "#testing/team.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import {
  terminalText,
  untilConnected,
  untilDropped,
  untilTerminalHasFocus,
  untilTerminalSays,
} from "#testing/terminal-tabs.ts";
import { settled, startDevice } from "../../../background-process/src/account/test-program.ts";
import { startCloudService } from "../../../cloud-service/start-cloud-service.ts";

/**
 * Does nothing unless SHOTS is set, so an ordinary run writes no images.
 */
const shot = async (page: Page, name: string) => { if (process.env.SHOTS) await page.screenshot({ path: `/tmp/logs-shots/${name}.png` }); }; // SHOT
/**
 * Printed in a session and typed into a comment, then searched for on disk, where finding it would
 * mean that either was stored readably. It must therefore be a word that nothing else writes.
 */
const PLANTED = "planted42word";
/**
 * Five characters of two columns each, six times over: 60 columns, but 96 bytes in UTF-8. Counting
 * bytes or characters as columns would garble the replay.
 */
const WIDE_LINE = "漢字かな🙂".repeat(6);

async function closeTab(page: Page): Promise<void> {
  await tabsOf(page).hover();
  await closeTabByButton(tabsOf(page));
  await untilTabsAre(page, []);
}

/**
 * These look the row up by its label, so each session in this test needs a label of its own.
 */
const markOf = (page: Page, label: string) => logRow(page, label).getByRole("button", { name: "Bookmark" });
const editorOf = (page: Page) => page.getByRole("dialog", { name: "Bookmark comment" });
const untilMarked = (page: Page, label: string, pressed: boolean) =>
  logRow(page, label).getByRole("button", { name: "Bookmark", pressed }).waitFor();

test("sessions are recorded, listed, bookmarked and replayed on two devices", async (t) => {
  const folder = temporaryFolder(t);
  // Downloads go to the public address, so the test can cut them.
  const port = await freePort();
  // This relay leads to the same port as the service itself, and its address is the one that the
  // service gives out as public.
  const storeLine = await startTcpRelay(t, port);
  const service = await startCloudService({ folder, port, publicAddress: `http://127.0.0.1:${storeLine.port}` });
  t.after(() => service.close());
  const line = await startTcpRelay(t, port);
  const { owner } = await startTeam(t, service);
  // The first device reaches the service through line and the second directly, so refusing
  // connections on line takes just the first one offline.
  const [first, second] = await Promise.all([
    startDevice(t, { address: `http://127.0.0.1:${line.port}` }),
    startDevice(t, service),
  ]);
  const { page } = first;
  const [here, there] = [logsFolderOf(first.program), logsFolderOf(second.program)];
  // The name of an entry's recording, as the first device knows it. It requires an entry that has
  // session_log_data, which excludes sessions made without an account.
  const nameOf = async (label: string) => (await untilEntry(page, label)).session_log_data!.name;

  await t.test("without an account a session is listed, but neither recorded nor bookmarked", async () => {
    await settled(first);
    await showLogs(page);
    await page.getByText("Logs will appear here").waitFor();
    await shot(page, "empty"); // SHOT
    await page.keyboard.press("Control+L");
    await untilConnected(page);
    await untilEntry(page, "Local Terminal", "UNKNOWN");
    await closeTab(page);
    await showLogs(page);
    await logRow(page, "Local Terminal").getByText("No account").waitFor();
    assert.ok(await markOf(page, "Local Terminal").isDisabled());
    await openLog(page, "Local Terminal");
    await page.getByText("No Session Logs").waitFor();
    await shot(page, "noaccount"); // SHOT
    // Opening the entry must leave no replay tab behind, and the session itself must have left no
    // recording file.
    assert.deepEqual([await tabsOf(page).count(), filesIn(here)], [0, []]);
  });

  for (const device of [first, second]) {
    await settled(device);
    await device.ask("LOGIN", owner.login);
    // Whether a session is recorded depends on the log settings of its vault, so nothing is
    // connected until both devices hold the two entries expected here.
    await device.page.waitForFunction(() => storeForUi.store.getState().vault.logs.length === 2);
  }
  const { sshd, key, saveHost } = await startServerWithKey(t, page);
  await trustServer(page, sshd);
  const connect = async (host: HostFields) => {
    await openHosts(page, host);
    await untilConnected(page);
    // A first command that has run shows that the shell is answering before a test types into it.
    await runOnce(page, "echo ready");
  };
  // Types without waiting for a result, unlike runOnce, because the commands sent this way end in
  // a full-screen display or go on printing.
  const type = async (command: string) => {
    await untilTerminalHasFocus(page);
    await page.keyboard.type(`${command}\n`);
  };

  await t.test("a replay shows what the session showed, across a reconnect, and takes no input", async () => {
    const script = join(temporaryFolder(t), "show");
    // The script prints a red word, then 900 wide lines of 97 bytes each, about 87 kB, and finally
    // switches to the alternate screen with mouse reporting on. It never switches back, so the
    // session is dropped in that state. The doubled backslashes leave \033 for printf to
    // interpret.
    writeFileSync(
      script,
      `printf '\\033[31m${PLANTED}\\033[0m\\n'
       yes ${WIDE_LINE} | head -n 900
       printf '\\033[?1049h\\033[2J\\033[H\\033[?1000hfull screen'`,
    );
    await connect(await saveHost("colours"));
    await type(`sh ${script}`);
    await untilTerminalSays(page, "full screen");
    await dropSessions(sshd);
    await untilDropped(page);
    await page.keyboard.press("Enter");
    await untilConnected(page);
    // The shell prints again2 while the typed command reads again$((1 + 1)), so a match on again2
    // can't be the mere echo of the typing.
    await runOnce(page, "echo again$((1 + 1))");
    // The pattern asks for text on a line after the output, so the snapshot compared below is not
    // taken before that has been drawn.
    const shown = await untilTerminalSays(page, /again2\n>\n.+/);
    await closeTab(page);
    await untilUploaded(page, "colours");

    for (const { page: viewer } of [first, second]) {
      // Each device learns of the upload through its own store, so the wait is repeated for the
      // second one.
      await untilUploaded(viewer, "colours");
      await showLogs(viewer);
      await logRow(viewer, "colours").getByText(/^127\.0\.0\.1・./).waitFor();
      await logRow(viewer, "colours").getByText(/^\d\d:\d\d - \d\d:\d\d/).waitFor();
      await openLog(viewer, "colours");
      await untilEqual(() => terminalText(viewer), shown);
      assert.match((await tabsOf(viewer).ariaSnapshot()), /Log: colours, /);
      await untilTerminalHasFocus(viewer);
      // These keys must have no effect. The comparison after the search would show them if the
      // replay took input.
      await viewer.keyboard.type("typed\n");
      await viewer.keyboard.press("Control+Shift+F");
      await viewer.getByLabel("Search terminal").fill(PLANTED);
      // Search selects its match, so this selection proves that the word, printed before the 900
      // lines, can still be found in the replay. The first mediator is the right one because a
      // single tab is open.
      await viewer.waitForFunction(
        (word) => [...singletonsForUi.mediatorPool.values()][0]!.terminalApi.terminal.getSelection() === word,
        PLANTED,
      );
      await shot(viewer, "replay"); // SHOT
      assert.equal(await terminalText(viewer), shown);
      await closeTab(viewer);
    }
    // Covers the service's storage as well as the data of both devices, including the copy that
    // the second one has just downloaded.
    for (const place of [folder, first.program.userDataPath, second.program.userDataPath]) {
      assert.deepEqual(filesWith(PLANTED, place), []);
    }
  });

  await t.test("a tab closed in a flood uploads its whole log, and a cut download leaves nothing", async () => {
    await connect(await saveHost("flood"));
    await type("seq 1 100000000");
    // A line of seven digits means that seq has passed 999999 and so printed at least 6,888,888
    // bytes, while most of its output is still to come when the tab closes.
    await untilTerminalSays(page, /\n\d{7}\n/);
    await closeTab(page);
    await untilUploaded(second.page, "flood");
    const name = await nameOf("flood");

    await showLogs(second.page);
    // Set up before the log is opened, so that the relay is ready to stop the transfer part-way.
    const halfway = storeLine.holdAfter(2_000_000);
    await openLog(second.page, "flood");
    await halfway;
    const status = second.page.getByRole("status", { name: "Session log fetching" });
    await status.getByText("fetching").waitFor();
    storeLine.cut();
    await status.getByText("The log could not be downloaded.").waitFor();
    await shot(second.page, "cut"); // SHOT
    // Comparing by prefix also catches a partial file that carries the log's name with something
    // added to it.
    assert.deepEqual(filesIn(there).filter((each) => each.startsWith(name)), []);
    await closeTab(second.page);

    await showLogs(second.page);
    await openLog(second.page, "flood");
    // The same entry opens again after the failure, this time with a relay that lets the download
    // finish.
    await untilTerminalSays(second.page, /\n\d{5,}\n/);
    await closeTab(second.page);
    assert.ok(readFileSync(join(there, name)).equals(readFileSync(join(here, name))));
  });

  await t.test("bookmarks that are set offline reach the other device, and a removal there comes back", async () => {
    await connect(await saveHost("running"));
    // The session is already connected and doesn't run through this relay, so it stays open while
    // the device loses the service.
    line.refuse();
    await showLogs(page);
    await markOf(page, "running").click();
    // Enter in an empty comment still sets the bookmark.
    await editorOf(page).getByRole("textbox", { name: "Comment" }).press("Enter");
    await untilMarked(page, "running", true);

    // The comment cell is a second way into the editor, beside the bookmark button.
    await logRow(page, "colours").getByRole("cell").last().click();
    const comment = editorOf(page).getByRole("textbox", { name: "Comment" });
    await comment.fill("x".repeat(3000));
    // Of the 3000 characters filled in, the field keeps 2000.
    assert.equal((await comment.inputValue()).length, 2000);
    await shot(page, "editor"); // SHOT
    // Escape discards the text, and the entry stays unmarked.
    await comment.press("Escape");
    await editorOf(page).waitFor({ state: "detached" });
    await untilMarked(page, "colours", false);
    await markOf(page, "colours").click();
    await comment.fill(`  ${PLANTED}: see https://example.com/a, not file:///etc/passwd `);
    // A click elsewhere saves, in contrast to Escape. The spaces around the comment are gone when
    // the second device shows it below.
    await page.getByRole("columnheader", { name: "Host" }).click();
    await untilMarked(page, "colours", true);

    // A bookmark on an entry that the background does not have cannot be stored; the typed comment stays.
    await first.failure("SYNC_HISTORY");
    // Copying an existing entry gives the list a complete one to draw, with just the id and the
    // label changed.
    await page.evaluate(
      (entry) => storeForUi.store.dispatch({ type: "UPSERT_HISTORY_ENTITIES", payload: [entry], meta: { scope: "local" } }),
      { ...(await untilEntry(page, "flood")), local_id: 9999, label: "gone" },
    );
    await markOf(page, "gone").click();
    await comment.fill("typed");
    await comment.press("Enter");
    await page.getByText("Couldn't save the bookmark").waitFor();
    assert.equal(await comment.inputValue(), "typed");
    await comment.press("Escape");
    await untilMarked(page, "gone", false);

    await closeTab(page);
    // The recording ended while the service was out of reach, so its upload has to fail before the
    // line is released.
    await untilEntry(page, "running", "UPLOAD_FAILED");

    line.release();
    await first.ask("SYNC_HISTORY");
    await showLogs(second.page);
    for (const label of ["running", "colours"]) await untilMarked(second.page, label, true);
    const cell = logRow(second.page, "colours").getByRole("cell").last();
    assert.equal(await cell.textContent(), `${PLANTED}: see https://example.com/a, not file:///etc/passwd`);
    // Both addresses stay in the text, but only the https one becomes a link.
    assert.deepEqual(await cell.getByRole("link").allTextContents(), ["https://example.com/a"]);
    assert.deepEqual(filesWith(PLANTED, folder), []);
    await shot(second.page, "list"); // SHOT
    if (process.env.SHOTS) { await second.page.evaluate(() => storeForUi.store.dispatch({ type: "CHANGE_THEME", payload: { theme: storeForUi.store.getState().ui.theme === "dark" ? "light" : "dark" } })); await second.page.waitForTimeout(800); await logRow(second.page, "flood").getByRole("cell").last().hover(); await shot(second.page, "list2"); } // SHOT

    const order = () => logRows(second.page).locator("td:nth-child(3) span[title]").allTextContents();
    // By default the newest connection comes first, whether or not it is bookmarked.
    assert.deepEqual(await order(), ["running", "flood", "colours", "Local Terminal"]);
    await second.page.getByRole("button", { name: "Saved", exact: true }).click();
    // Bookmarked entries move to the front, and each group keeps its order by date: running and
    // colours, then flood and Local Terminal.
    await untilEqual(order, ["running", "colours", "flood", "Local Terminal"]);
    await second.page.getByRole("button", { name: "Date", exact: true }).click();
    // The date order flips within each group, while the bookmarked group stays in front.
    await untilEqual(order, ["colours", "running", "Local Terminal", "flood"]);

    await markOf(second.page, "running").click();
    await showLogs(page);
    await untilMarked(page, "running", false);
    // None of the clicks on bookmarks and headers above may have opened a replay.
    assert.equal(await tabsOf(second.page).count(), 0);
  });


  await t.test("a recording that cannot be written ends with a notice, and the session goes on", async () => {
    // With an empty file in place of the folder, no recording can be created under that path.
    renameSync(here, `${here}.away`);
    writeFileSync(here, "");
    await connect(await saveHost("unwritable"));
    await page.getByText("Recording stopped").waitFor();
    assert.equal(await runOnce(page, "echo alive"), "alive");
    // The file has to go first, since a folder can't be renamed onto an existing file.
    rmSync(here);
    renameSync(`${here}.away`, here);
    await closeTab(page);
  });

  await t.test("turning a vault's logs off deletes its recordings everywhere, and no others", async () => {
    const identity = { is_visible: false, username: ownUserName, ssh_key: { private_key: key.privateKey } };
    const ssh_config = { port: sshd.port, identity };
    // This host lies in the team's vault, so its recording is the one that must survive when the
    // logs of the personal vault are turned off.
    const host = new Host({ label: "shared", address: "127.0.0.1", ssh_config, ...owner.inVault("Team") });
    await connect(await saveRecord<HostFields>(page, "SAVE_HOST", { host }));
    await closeTab(page);
    const { local_id } = await untilUploaded(second.page, "shared");
    // Gives the second device a local copy too, so that the final check can expect the same kept
    // file on both.
    await second.ask("DOWNLOAD_SESSION_LOG_FILE", local_id);
    const kept = [await nameOf("shared")];
    await connect(await saveHost("open"));
    const open = await nameOf("open");
    // The session stays open with its recording already on disk, so turning logs off has to deal
    // with a file that is still being written.
    await untilEqual(() => existsSync(join(here, open)), true);

    const settings = await openSettings(first.program, "/logs");
    const row = settings.getByRole("list", { name: "Logs settings list" }).getByRole("listitem", { name: "Personal" });
    const dialog = settings.getByRole("dialog").filter({ hasText: "Confirm disabling logs" });
    // Chooses Disabled for the personal vault and gives the confirmation the named answer. Waiting
    // for the dialog to go keeps the next call from finding the old one.
    const turnOff = async (answer: string) => {
      await row.getByRole("button", { name: "Enabled" }).click();
      await settings.getByRole("menuitemradio", { name: "Disabled" }).click();
      await dialog.waitFor(); if (process.env.SHOTS) await settings.waitForTimeout(600); await shot(settings, "confirm"); // SHOT
      await dialog.getByRole("button", { name: answer }).click();
      await dialog.waitFor({ state: "detached" });
    };
    await turnOff("Cancel");
    // Makes the service refuse the next update. Together with the cancelled attempt before it,
    // this shows that recordings stay until the change has succeeded.
    service.answerNext("updatePersonalVault", 500);
    await turnOff("Disable Logs");
    await settings.getByRole("alert").getByText("Couldn't disable logs in Personal").waitFor();
    if (process.env.SHOTS) await settings.waitForTimeout(600); await shot(settings, "settings"); // SHOT
    assert.ok(existsSync(join(here, await nameOf("colours"))));
    await turnOff("Disable Logs");
    await row.getByRole("button", { name: "Disabled" }).waitFor();
    await settings.close();

    await page.bringToFront();
    // The open session must outlive the deletion of its recording.
    assert.equal(await runOnce(page, "echo alive"), "alive");
    await closeTab(page);
    // Each device keeps just the team's recording, and the service's store is down to one file.
    await untilEqual(() => [filesIn(here), filesIn(there), filesIn(join(folder, "logs")).length], [kept, kept, 1]);
    await untilMarked(second.page, "colours", false);
    await connect(await saveHost("afterwards"));
    // A null here means that a new session in this vault doesn't even begin a recording.
    assert.equal((await untilEntry(page, "afterwards")).session_log_data, null);
  });
});
