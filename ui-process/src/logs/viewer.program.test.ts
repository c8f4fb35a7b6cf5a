import assert from "node:assert/strict";
import { test } from "node:test";
import { updateVaultLogSettings } from "#shared/actions/team.ts";
import { setBookmark } from "#shared/state/history.ts";
import {
  logRow,
  openLog,
  runLogWorkflows,
  showLogs,
  storeSession,
  untilUploaded,
  upload,
} from "#testing/session-logs.ts";
import { openSettings } from "#testing/settings.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { startTeam } from "#testing/team.ts";
import { startProgramOf } from "#testing/team-program.ts";
import { untilTerminalHasFocus, untilTerminalSays } from "#testing/terminal-tabs.ts";
import { startTestCloud } from "../../../background-process/src/api/test-cloud.ts";
import { closeTab, markOf } from "./test-devices.ts";

test("the logs of a vault that the user may only view", async (t) => {
  const service = await startTestCloud(t);
  const { owner, add } = await startTeam(t, service);
  const viewer = await add("viewer", "Member");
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
  const { page, program } = await startProgramOf(t, service, viewer);
  await untilUploaded(page, "theirs");
  await showLogs(page);

  await t.test("a teammate's comment can only be read, and the user's own can be changed", async () => {
    const editor = page.getByRole("dialog", { name: "Bookmark comment" });
    for (const [label, isLocked] of [
      ["theirs", true],
      ["own", false],
    ] as const) {
      await logRow(page, label).getByText(`on ${label}`).click();
      const comment = editor.getByRole("textbox", { name: "Comment" });
      assert.equal(await comment.isEditable(), !isLocked);
      await comment.press("Escape");
      await editor.waitFor({ state: "detached" });
      assert.equal(await markOf(page, label).isDisabled(), isLocked);
    }
    await logRow(page, "theirs").getByText(owner.email).waitFor();
  });

  await t.test("a teammate's log is replayed and can be copied", async () => {
    await openLog(page, "theirs");
    await untilTerminalSays(page, "text of theirs");
    await untilTerminalHasFocus(page);
    await page.evaluate(() =>
      [...singletonsForUi.mediatorPool.values()][0]!.terminalApi.terminal.selectAll(),
    );
    await page.keyboard.press("Control+Shift+C");
    await untilEqual(
      async () => (await page.evaluate(() => navigator.clipboard.readText())).trim(),
      "text of theirs",
    );
    await closeTab(page);
  });

  await t.test("the setting cannot be changed, and follows the owner's change", async () => {
    const settings = await openSettings(program, "/logs");
    const row = settings
      .getByRole("list", { name: "Logs settings list" })
      .getByRole("listitem", { name: "Team" });
    await row.getByRole("button", { name: "Enabled", disabled: true }).waitFor();
    await owner.ask(updateVaultLogSettings, { vaultId: owner.vault("Team").id, enabled: false });
    await row.getByRole("button", { name: "Disabled", disabled: true }).waitFor();
  });
});
