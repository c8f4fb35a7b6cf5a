/*
 * Checks that a click during which the pointer moves far enough to count as a drag does not
 * disturb later keyboard input. One program window serves the three steps, which run in order: a
 * host card, a terminal tab and a file row. Each sends the moving click and then types, and passes
 * only if the keys have their effect.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { Locator } from "playwright-core";
import { saveRecord } from "#testing/connection-flow.ts";
import { field } from "#testing/forms.ts";
import { card } from "#testing/lists.ts";
import { startProgram } from "#testing/program.ts";
import { openSftpScreen, sftpPanel } from "#testing/sftp-screen.ts";
import { openShells, tabOf } from "#testing/tab-bar.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { untilTerminalHasFocus, untilTerminalSays } from "#testing/terminal-tabs.ts";

/** A click by a hand that moves: the browser brings its last move and the release within one frame. */
const clickOnTheMove = (target: Locator) =>
  target.evaluate((element) => {
    const { left, top } = element.getBoundingClientRect();
    const send = (type: string, moved: number) => {
      const place = { clientX: left + 10 + moved, clientY: top + 10 };
      element.dispatchEvent(new PointerEvent(type, { ...place, bubbles: true, isPrimary: true }));
    };
    // The three events leave in one synchronous run, so no frame is drawn between them. The move
    // of 9 pixels exceeds the drag distance of 5: with the left edge at 100, the press is at 110
    // and the release at 119.
    send("pointerdown", 0);
    send("pointermove", 9);
    send("pointerup", 9);
  });

test("a click on the move leaves the keyboard as it was", async (t) => {
  const page = await (await startProgram(t)).window(3);
  await page.getByPlaceholder("Type IP or Hostname").waitFor();
  await saveRecord(page, "SAVE_HOST", { host: { address: "web" } });

  await t.test("on a host", async () => {
    await card(page, "web").click();
    await clickOnTheMove(card(page, "web").locator("> *").first());
    await page.keyboard.press("e");
    await field(page, "IP or Hostname").waitFor();
  });

  await t.test("on a tab", async () => {
    await openShells(page, "shell");
    await untilTerminalHasFocus(page);
    // The shell would still read a key that comes before the program runs.
    await page.keyboard.type("echo $((6*7)); cat -v\n");
    // The echoed command holds only the sum, so a line with 42 proves that the shell has run it.
    await untilTerminalSays(page, /^42$/m);
    await clickOnTheMove(tabOf(page, "shell").getByRole("button", { name: "shell" }));
    // Escape shows up in the terminal as ^[, so the awaited text needs both this key and the word
    // after it to arrive.
    await page.keyboard.press("Escape");
    await page.keyboard.type("typed\n");
    await untilTerminalSays(page, "^[typed");
  });

  await t.test("on a file", async () => {
    const folder = temporaryFolder(t);
    writeFileSync(join(folder, "file"), "");
    await openSftpScreen(page);
    const panel = sftpPanel(page, "left");
    await panel.goTo(folder);
    await clickOnTheMove(panel.row("file"));
    // The filter has to take the focus and the letter after the moving click on the row.
    await panel.root.getByPlaceholder("Filter").click();
    await page.keyboard.type("f");
    await panel.root.locator("input[value=f]").waitFor();
  });
});
