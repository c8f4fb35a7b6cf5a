import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { startProgram } from "#testing/program.ts";
import {
  chooseInTabMenu,
  closeTabByButton,
  dropInPlaceOf,
  dropOn,
  nextFrames,
  openShells,
  paneOf,
  pickUp,
  pointAt,
  release,
  renameTab,
  splitWith,
  tabOf,
  untilEqual,
  untilFocused,
  untilLabelsAre,
  untilLayoutIs,
  untilTabsAre,
} from "#testing/tab-bar.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";

test("a focus view lists its terminals, which are walked through, marked, reordered, added and taken out", async (t) => {
  const page = await (await startProgram(t)).window(3);
  await page.setViewportSize({ width: 1300, height: 800 });
  const list = page.getByRole("list", { name: "Terminals" });
  const itemOf = (name: string) => list.getByRole("listitem", { name, exact: true });
  const untilListIs = (...titles: string[]) => untilLabelsAre(list.getByRole("listitem"), titles);
  await openShells(page, "a", "b", "c", "d");
  await splitWith(page, "c", "left");
  await paneOf(page, "d").hover();
  await paneOf(page, "d").getByRole("button", { name: "Focus mode" }).click();
  await untilListIs("c", "d");
  await untilFocused(page, "d");

  await pickUp(tabOf(page, "a"));
  await pointAt(itemOf("d"));
  await page.locator("[data-draft]").waitFor();
  await release(page);
  await untilListIs("c", "a", "d");
  await pickUp(tabOf(page, "b"));
  await dropOn(list, "bottom");
  await untilListIs("c", "a", "d", "b");
  await untilLayoutIs(page, "h(v(a c) v(b d))");
  await pickUp(itemOf("b"));
  await dropInPlaceOf(itemOf("c"));
  await untilListIs("b", "c", "a", "d");

  // The arrows stop at the ends.
  await untilFocused(page, "b");
  await page.keyboard.press("Control+Alt+ArrowUp");
  await nextFrames(page);
  await page.keyboard.press("Control+Alt+ArrowDown");
  await untilFocused(page, "c");

  const signal = join(temporaryFolder(t), "go");
  await page.keyboard.type(`until [ -e ${signal} ]; do sleep 0.1; done; echo done\n`);
  await itemOf("c").getByRole("status", { name: "A command is running" }).waitFor();
  await itemOf("a").click();
  await untilFocused(page, "a");
  writeFileSync(signal, "");
  await itemOf("c").getByRole("status", { name: "Unread output" }).waitFor();
  await tabOf(page, "Workspace").locator("[data-badge=primary]").waitFor();
  await page.getByRole("button", { name: "Split view" }).click();
  await tabOf(page, "Workspace").locator("[data-badge]").waitFor({ state: "detached" });
  await untilFocused(page, "a");
  await page.keyboard.press("Control+Alt+M");
  await list.waitFor();

  // A double click counts once.
  await page.getByRole("button", { name: "Broadcast" }).dblclick();
  await untilEqual(() => list.getByRole("status", { name: "Broadcast indicator" }).count(), 4);
  await page.keyboard.press("Control+Alt+B");
  await untilEqual(() => list.getByRole("status", { name: "Broadcast indicator" }).count(), 0);

  // A joined session in the workspace ends broadcast, and its own menu can only close it.
  const setProtocolOfD = (connectionProtocol: string) =>
    page.evaluate((connectionProtocol) => {
      const { id } = Object.values(storeForUi.store.getState().terminals.all).find(
        ({ title }) => title === "d",
      )!;
      storeForUi.store.dispatch({
        type: "UPDATE_TERMINAL",
        payload: { id, changes: { connectionProtocol } },
      } as never);
    }, connectionProtocol);
  await page.keyboard.press("Control+Alt+B");
  await page.getByRole("button", { name: "Broadcast", pressed: true }).waitFor();
  await setProtocolOfD("stream");
  await page.getByRole("button", { name: "Broadcast" }).waitFor({ state: "detached" });
  await page.keyboard.press("Control+Alt+B");
  await itemOf("d").click({ button: "right" });
  assert.deepEqual(await page.getByRole("menuitem").allInnerTexts(), ["Close"]);
  await page.keyboard.press("Escape");
  await setProtocolOfD("local");
  await page.getByRole("button", { name: "Broadcast", pressed: false }).waitFor();

  await renameTab(itemOf("a"), "first");
  await untilFocused(page, "first");
  await chooseInTabMenu(itemOf("first"), "Duplicate");
  await untilListIs("b", "c", "first", "d", "Local Terminal");
  await closeTabByButton(itemOf("Local Terminal"));
  await untilFocused(page, "b");
  await pickUp(itemOf("d"));
  await dropOn(page.getByRole("button", { name: "New tab" }));
  await untilTabsAre(page, ["Workspace", "d"]);
  await untilListIs("b", "c", "first");
});
