/*
 * Drives the running program through two long scenarios on the new tab screen. The first saves a
 * workspace of three terminals, restarts on the same user data and checks that layout, directory
 * and change notice come back right. The second builds up a connection history on a test server,
 * restores a selection from it, and turns it into templates that are renamed, deleted and opened.
 * Each step relies on the state left by the ones before, so the order within a test is fixed.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Locator, Page } from "playwright-core";
import { openHosts, saveRecord } from "#testing/connection-flow.ts";
import { refuseWrites } from "#testing/full-disk.ts";
import { startProgram } from "#testing/program.ts";
import { saveHostAt, startServerWithKey, trustServer } from "#testing/saved-host.ts";
import {
  closeTabByButton,
  dropInPlaceOf,
  moveGutter,
  openShells,
  paneOf,
  panesOf,
  pickUp,
  renameTab,
  runInPane,
  splitWith,
  tabOf,
  untilEqual,
  untilFocused,
  untilTabsAre,
} from "#testing/tab-bar.ts";
import { untilConnected } from "#testing/terminal-tabs.ts";

const rowsOf = (page: Page, section: string) =>
  page.getByRole("listbox", { name: section }).getByRole("option");
/**
 * A row's text spans several lines, of which the first is its label.
 */
const labelsOf = async (rows: Locator) => (await rows.allInnerTexts()).map((text) => text.split("\n")[0]);
/**
 * Gives one array per pane, with its label and then its position and size. Rounding to whole
 * pixels keeps fractions from failing the comparison.
 */
const paneBoxes = (page: Page) =>
  panesOf(page).evaluateAll((panes) =>
    panes.map((pane) => {
      const { x, y, width, height } = pane.getBoundingClientRect();
      return [pane.ariaLabel, ...[x, y, width, height].map(Math.round)];
    }),
  );
/**
 * Both runs of the first test need the same size, or the pane boxes could not be compared.
 */
const viewport = { width: 1200, height: 800 };

test("a workspace is saved from its tab, opens after a restart as it was, and tells of changes", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  await page.setViewportSize(viewport);
  await openShells(page, "a", "b", "c");
  await splitWith(page, "a", "left");
  await splitWith(page, "b", "bottom", paneOf(page, "c"));
  await untilFocused(page, "b");
  await page.keyboard.type("cd /usr/share\n");
  await paneOf(page, "b").locator("header").getByText("/usr/share").waitFor();
  // A directory that is reported only after the saving would count as a change.
  await page.waitForFunction(() =>
    Object.values(storeForUi.store.getState().terminals.all).every(({ cwd }) => cwd),
  );
  // Moves the gutter off its initial place, so that the later comparison shows that the sizes were
  // really stored and not just laid out afresh.
  await moveGutter(page.locator("[data-gutter-index]").first(), -150);
  await page.mouse.up();
  await renameTab(tabOf(page, "Workspace"), "Three");
  // The second click comes before the first is answered, and must not store a second template.
  await page.getByRole("button", { name: "Save workspace" }).evaluate((button: HTMLElement) => {
    button.click();
    button.click();
  });
  // The button goes away once the workspace is saved; only then are the boxes taken and the
  // program ended.
  await page.getByRole("button", { name: "Save workspace" }).waitFor({ state: "detached" });
  const boxes = await paneBoxes(page);
  await program.quit();

  // From now on the store refuses to change a template, until it holds a host.
  const { userDataPath } = program;
  refuseWrites(userDataPath, "workspace_templates", { table: "hosts", rows: 0 });
  const again = await (await startProgram(t, { userDataPath })).window(3);
  await again.setViewportSize(viewport);
  await again.getByRole("button", { name: "New tab" }).click();
  await again.getByRole("option", { name: "Three 3 connections" }).dblclick();
  await untilTabsAre(again, ["Three"]);
  await untilEqual(() => paneBoxes(again), boxes);
  await paneOf(again, "b").locator("header").getByText("/usr/share").waitFor();
  assert.equal(await runInPane(again, "b", "pwd"), "/usr/share");
  const notice = again.getByRole("button", { name: "Save changes" });
  // A command counts as a change for as long as it runs, which on a busy machine is long enough to be seen.
  await notice.waitFor({ state: "detached" });
  // A change of layout alone has to bring the notice back.
  await moveGutter(again.locator("[data-gutter-index]").first(), 100);
  await again.mouse.up();
  await notice.waitFor();

  await again.keyboard.press("Control+S");
  await again.getByRole("alert").getByText("The workspace was not saved").waitFor();
  // A failed save must leave the notice standing, as the change is still unsaved.
  assert.equal(await notice.count(), 1);
  // Storing a host lifts the refusal set up above, so the same shortcut now succeeds.
  await saveHostAt(again, "any", 22, {});
  await again.keyboard.press("Control+S");
  await notice.waitFor({ state: "detached" });
  // Neither the double click nor the later saves may have added a second template.
  assert.equal(await again.evaluate(() => storeForUi.store.getState().entities.workspaceTemplates.length), 1);
});

test("recent connections are restored in the order of their selection, or become a template", async (t) => {
  const page = await (await startProgram(t)).window(3);
  const { sshd, saveHost } = await startServerWithKey(t, page);
  await trustServer(page, sshd);
  const hosts = [
    await saveHost("one"),
    await saveHost("two"),
    await saveHost("three"),
    await saveHost("gone"),
  ];
  // Opens the first host once more at the end, five connections in all, so "one" must move to the
  // top and still be listed only once. Waiting for the history to grow each time keeps the order
  // certain.
  for (const [index, host] of [...hosts, hosts[0]!].entries()) {
    await openHosts(page, host);
    await page.waitForFunction(
      (count) => storeForUi.store.getState().entities.histories.length === count,
      index + 1,
    );
    await closeTabByButton(tabOf(page, host.label));
    await untilTabsAre(page, []);
  }
  const recent = rowsOf(page, "Recent connections");
  const rowOf = (label: string) => recent.filter({ hasText: label });
  await page.keyboard.press("Control+T");
  await untilEqual(() => labelsOf(recent), ["one", "gone", "three", "two"]);
  // Deleting the host must take its row off the list.
  await saveRecord(page, "DELETE_HOSTS_AND_GROUPS", { hosts: [hosts[3]], groups: [] });
  await untilEqual(() => labelsOf(recent), ["one", "three", "two"]);

  await openShells(page, "last");
  await page.keyboard.press("Control+T");
  // With the New Tab in front of "last", the restored tabs show that they take its place and are
  // not added at the end.
  await pickUp(tabOf(page, "New Tab"));
  await dropInPlaceOf(tabOf(page, "last"));
  await untilTabsAre(page, ["New Tab", "last"]);
  // Nothing is selected yet, so there is nothing to restore.
  assert.ok(await page.getByRole("button", { name: "Restore" }).isDisabled());
  // The clicks go in another order than the list's "one", "three", "two", so the tabs below prove
  // that the order of selection counts.
  for (const label of ["three", "one", "two"]) await rowOf(label).click({ modifiers: ["Control"] });
  await page.getByRole("button", { name: "Restore" }).click();
  await untilTabsAre(page, ["three", "one", "two", "last"]);
  await untilConnected(page);
  await page.waitForFunction(() => storeForUi.store.getState().entities.histories.length === 9);

  const templates = rowsOf(page, "Workspace templates");
  const editor = page.getByPlaceholder("New Workspace");
  // Selects the whole list by a click and a Shift click, then waits for the editor to have the
  // focus, because the name is typed through the page's keyboard and would otherwise land
  // elsewhere.
  const createWorkspace = async () => {
    await recent.first().click();
    await recent.last().click({ modifiers: ["Shift"] });
    await page.getByRole("button", { name: "Create a workspace" }).click();
    await editor.and(page.locator(":focus")).waitFor();
  };
  await page.keyboard.press("Control+T");
  await createWorkspace();
  // Enter without a name does nothing.
  await page.keyboard.type("\nAll three\n");
  await page.getByRole("option", { name: "All three 3 connections", selected: true }).waitFor();
  await createWorkspace();
  // Escape leaves the new template in place under its default name, and as the newest it is listed
  // first.
  await page.keyboard.press("Escape");
  await untilEqual(() => labelsOf(templates), ["New Workspace Template", "All three"]);

  // The key's own name serves as the text. Escape must drop it, which the second round sees when
  // the editor still starts with "All three"; Enter must keep it, which leaves a template called
  // "Enter".
  for (const key of ["Escape", "Enter"]) {
    await templates.last().getByRole("button", { name: "Rename workspace template" }).click();
    assert.equal(await editor.inputValue(), "All three");
    await editor.fill(key);
    // The list behind the editor gets the repetitions of a key that is held a little too long.
    await page.keyboard.down(key);
    await page.keyboard.down(key);
    await page.keyboard.up(key);
  }
  await templates.first().getByRole("button", { name: "Delete workspace template" }).click();
  await untilEqual(() => labelsOf(templates), ["Enter"]);
  // Opens the one template left. The list of tabs also shows that the held keys above had not
  // opened it already.
  await page.keyboard.press("Enter");
  await untilTabsAre(page, ["three", "one", "two", "last", "Enter"]);
  await page.getByText("Terminals • 3").waitFor();
});
