/*
 * Follows a team member who may only view a vault, and checks what that allows with the logs in
 * it. The owner and the viewer each store a log before the viewer's program starts, and the
 * subtests then share that one program and its page. They therefore run in order, and those that
 * open a tab close it again for the next. Changes by the owner are made through the team's
 * helpers, while the page shows what reaches the viewer.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { updateVaultLogSettings } from "#shared/actions/team.ts";
import { setBookmark } from "#shared/state/history.ts";
import { openHosts } from "#testing/connection-flow.ts";
import { startServerWithKey, trustServer } from "#testing/saved-host.ts";
import {
  logRow,
  openLog,
  runLogWorkflows,
  showLogs,
  storeSession,
  untilPrompt,
  untilUploaded,
  upload,
} from "#testing/session-logs.ts";
import { openSettings } from "#testing/settings.ts";
import { dropSessions } from "#testing/sshd.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { startTeam } from "#testing/team.ts";
import { startProgramOf } from "#testing/team-program.ts";
import {
  pauseTyping,
  untilConnected,
  untilDropped,
  untilTerminalHasFocus,
  untilTerminalSays,
} from "#testing/terminal-tabs.ts";
import { startTestCloud } from "../../../background-process/src/api/test-cloud.ts";
import { closeTab, markOf } from "./test-devices.ts";

test("the logs of a vault that the user may only view", async (t) => {
  const service = await startTestCloud(t);
  const { owner, add } = await startTeam(t, service);
  const viewer = await add("viewer", "Member");
  // One log by each of the two, in the same vault, makes the author the only difference between
  // the rows compared later.
  for (const [teammate, label] of [
    [owner, "theirs"],
    [viewer, "own"],
  ] as const) {
    runLogWorkflows(t, teammate);
    const { localId } = await storeSession(teammate, label, [Buffer.from(`text of ${label}`)], {
      vault: "Team",
    });
    await teammate.ask(setBookmark, { historyLocalId: localId, comment: `on ${label}` });
    await upload(teammate, label);
  }
  const device = await startProgramOf(t, service, viewer);
  const { page, program } = device;
  await untilUploaded(page, "theirs");
  await showLogs(page);

  await t.test("a teammate's comment can only be read, and the user's own can be changed", async () => {
    const editor = page.getByRole("dialog", { name: "Bookmark comment" });
    // The comment opens in the same editor in both cases, but its text box and the bookmark button
    // are locked for the teammate's log alone.
    for (const [label, isLocked] of [
      ["theirs", true],
      ["own", false],
    ] as const) {
      await logRow(page, label).getByText(`on ${label}`).click();
      const comment = editor.getByRole("textbox", { name: "Comment" });
      assert.equal(await comment.isEditable(), !isLocked);
      await comment.press("Escape");
      // The next pass looks for a dialog of the same name, so the old one has to be gone first.
      await editor.waitFor({ state: "detached" });
      assert.equal(await markOf(page, label).isDisabled(), isLocked);
    }
    await logRow(page, "theirs").getByText(owner.email).waitFor();
  });

  await t.test("a teammate's log is replayed and can be copied", async () => {
    await openLog(page, "theirs");
    await untilTerminalSays(page, "text of theirs");
    await untilTerminalHasFocus(page);
    // Takes the first terminal of the pool, which is the replay as long as no other one is open.
    await page.evaluate(() =>
      [...singletonsForUi.mediatorPool.values()][0]!.terminalApi.terminal.selectAll(),
    );
    await page.keyboard.press("Control+Shift+C");
    // Selecting everything may take in blank space around the text, so the ends are trimmed.
    await untilEqual(
      async () => (await page.evaluate(() => navigator.clipboard.readText())).trim(),
      "text of theirs",
    );
    await closeTab(page);
  });

  await t.test("a terminal stays recorded when its vault has been out of reach for a while", async () => {
    const { sshd, saveHost } = await startServerWithKey(t, page);
    await trustServer(page, sshd);
    // In this vault the viewer is an editor, because a host has to be moved there and its session
    // recorded.
    await owner.createVault("Ops", [owner, "Editor"], [viewer, "Editor"]);
    await owner.catchUp();
    await viewer.catchUp();
    const targetState = viewer.inVault("Ops");
    // The program learns of the new vault with a delay, and the host can only be moved once the
    // vault is there.
    await page.waitForFunction(() =>
      storeForUi.store.getState().vault.items.some(({ name }) => name === "Ops"),
    );
    await device.ask("MOVE_TO_VAULT", { entities: [await saveHost("shaky")], targetState });
    const countEntries = () =>
      page.evaluate(
        () => storeForUi.store.getState().entities.histories.filter(({ label }) => label === "shaky").length,
      );
    // Read after the move, so that the connection uses the host as the store now has it.
    const [host] = await page.evaluate(() =>
      storeForUi.store.getState().entities.hosts.filter(({ label }) => label === "shaky"),
    );
    await openHosts(page, host!);
    await untilPrompt(page);
    await untilEqual(countEntries, 1);
    // By itself, the terminal would not wait until the vault is back.
    await page.evaluate(() => storeForUi.store.dispatch({ type: "DISABLE_AUTORECONNECT" }));
    // The session may be dropped only after the setting has arrived, or the terminal could still
    // reconnect by itself.
    await page.waitForFunction(() => !storeForUi.store.getState().globalTerminalSettings.autoreconnect);
    await dropSessions(sshd);
    await untilDropped(page);
    // Without a role the viewer loses the vault, and the entry goes from the list (1 to 0). With
    // the role back, the entry returns (0 to 1).
    for (const [role, count] of [
      [null, 0],
      ["Editor", 1],
    ] as const) {
      await owner.setRole("Ops", viewer, role);
      await owner.catchUp();
      await untilEqual(countEntries, count);
    }
    await pauseTyping(page);
    // With automatic reconnection off, this key press is what starts the new connection. Its log
    // is the second entry, next to that of the dropped session.
    await page.keyboard.press("Enter");
    await untilConnected(page);
    await untilPrompt(page);
    // A session that is over before it has an entry leaves no log.
    await untilEqual(countEntries, 2);
    await closeTab(page);
    await untilUploaded(page, "shaky");
  });

  await t.test("the setting cannot be changed, and follows the owner's change", async () => {
    const settings = await openSettings(program, "/logs");
    const row = settings
      .getByRole("list", { name: "Logs settings list" })
      .getByRole("listitem", { name: "Team" });
    // Looks for a button that is both "Enabled" and disabled: the viewer sees the value but cannot
    // press it.
    await row.getByRole("button", { name: "Enabled", disabled: true }).waitFor();
    await owner.ask(updateVaultLogSettings, { vaultId: owner.vault("Team").id, enabled: false });
    // Nothing is done in the viewer's window in between, so the new value can only have come from
    // the owner's change.
    await row.getByRole("button", { name: "Disabled", disabled: true }).waitFor();
  });
});
