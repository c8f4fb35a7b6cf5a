/*
 * Drives the application menu in a running program by keyboard and mouse. The first test checks
 * which window a command goes to, using actions recorded in the page; the others check where the
 * menu opens and that its editing commands act on the field in use. Fields are added to the page
 * by the tests themselves, so they wait for the first screen before touching it.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import type { Page } from "playwright-core";
import { untilFirstScreen } from "#testing/hosts-screen.ts";
import { startProgram } from "#testing/program.ts";

declare global {
  var commands: { type: string; payload: unknown }[];
}

/** Records the commands that the menu sends to terminals. */
function recordCommands(page: Page): Promise<void> {
  return page.evaluate(() => {
    globalThis.commands = [];
    const { store } = storeForUi;
    const { dispatch } = store;
    // Notes the two command types the tests look for, then hands every action to the real
    // dispatch.
    store.dispatch = ((action: (typeof commands)[number]) => {
      if (["SELECT_ALL", "OPEN_SFTP_TAB"].includes(action.type)) commands.push(action);
      return dispatch(action);
    }) as typeof dispatch;
  });
}

/**
 * For tests that need just one window, with its first screen already shown.
 */
async function startAtRest(t: TestContext): Promise<Page> {
  const page = await (await startProgram(t)).window(3);
  await untilFirstScreen(page);
  return page;
}

test("the menu's keys work in every page, unless the page has used them", async (t) => {
  const program = await startProgram(t);
  const first = await program.window(3);
  await untilFirstScreen(first);
  await program.startAgain(["--new-window"]);
  const second = await program.window(4);

  // The settings shortcut is pressed in a primary window, in the settings window itself and in a
  // second primary window. The count at the end of the test expects one settings page from all
  // three.
  await first.keyboard.press("Control+,");
  const settings = await program.window(2);
  await settings.keyboard.press("Control+,");
  await second.keyboard.press("Control+,");

  await recordCommands(first);
  await first.evaluate(() => {
    const field = document.body.appendChild(document.createElement("input"));
    // This field claims every key press, so the first Control+A must not reach the menu. If it
    // did, an extra command would spoil the comparison below.
    field.addEventListener("keydown", (event) => event.preventDefault());
    field.focus();
  });
  await first.keyboard.press("Control+A");
  // The field stays in the document but no longer has the focus, so the next Control+A is not
  // claimed.
  await first.evaluate(() => (document.activeElement as HTMLElement).blur());
  // The command goes to the window of the key press, whichever window has the focus when it reaches the main
  // process.
  await Promise.all([second.bringToFront(), first.keyboard.press("Control+A")]);
  await first.waitForFunction(() => commands.length > 0);
  await first.getByRole("button", { name: "Menu" }).click();
  await first.getByRole("menuitem", { name: "SFTP" }).waitFor();
  await Promise.all([
    second.bringToFront(),
    first.getByRole("menuitem", { name: "SFTP" }).dispatchEvent("click"),
  ]);
  await first.waitForFunction(() => commands.length > 1);
  // The key press comes first and carries a `source`; the click on SFTP follows. Both name window
  // 3 although window 4 was being brought to the front.
  assert.deepEqual(await first.evaluate(() => commands.map(({ payload }) => payload)), [
    { windowId: 3, source: "SystemMenu" },
    { windowId: 3 },
  ]);
  assert.equal(program.pages().filter((page) => page.url().endsWith("id=2")).length, 1);
});

test("the menu opens below its button, and edits the field that has the focus", async (t) => {
  const page = await startAtRest(t);
  await page.evaluate(() => {
    const input = document.body.appendChild(document.createElement("input"));
    input.value = "everything";
    input.focus();
  });
  await page.getByRole("button", { name: "Menu" }).click({ position: { x: 9, y: 8 } });

  // While the menu is open its button may be hidden from the accessibility tree, where a search by
  // role would miss it without `includeHidden`.
  const button = await page.getByRole("button", { name: "Menu", includeHidden: true }).boundingBox();
  const menu = await page.getByRole("menu").boundingBox();
  assert.equal(Math.round(menu!.x), Math.round(button!.x));
  // The gap between the button's lower edge and the menu: a button at y 10 with height 30 needs a
  // menu at y 46.
  assert.equal(Math.round(menu!.y - button!.y - button!.height), 6);

  await page.getByRole("menuitem", { name: "Edit" }).hover();
  await page.getByRole("menuitem", { name: "Select All" }).click();
  // Just the field's own text may be selected, which shows that the command reached the field and
  // not the whole page.
  await page.waitForFunction(() => getSelection()?.toString() === "everything");
  await page.getByRole("menu").waitFor({ state: "detached" });
});

test("a right click in a field gives the editing commands, and the field does not count as left", async (t) => {
  const page = await startAtRest(t);
  await page.evaluate(() => {
    const input = document.body.appendChild(document.createElement("input"));
    Object.assign(input, {
      id: "field",
      value: "twice",
      style: "position: fixed; inset: 200px auto auto 300px",
    });
    // Turns a lost focus into a visible failure: if opening the menu made the field fire
    // `focusout`, the field would be gone and the later steps could not find it.
    input.addEventListener("focusout", () => input.remove());
  });
  const field = page.locator("#field");
  const choose = async (name: string) => {
    await field.click({ button: "right", position: { x: 10, y: 8 } });
    await page.getByRole("menuitem", { name }).click();
  };
  // A removed field yields undefined, which equals no expected text, so the wait fails by timing
  // out.
  const untilValue = (value: string) =>
    page.waitForFunction(
      (value) => document.querySelector<HTMLInputElement>("#field")?.value === value,
      value,
    );

  // Each step feeds the next: Cut needs the selection, and Paste brings back `twice` from what Cut
  // put on the clipboard.
  await choose("Select All");
  await page.waitForFunction(() => getSelection()?.toString() === "twice");
  await choose("Cut");
  await untilValue("");
  await choose("Paste");
  await untilValue("twice");

  await field.evaluate((input: HTMLInputElement) => {
    input.type = "password";
    // With the text selected, a missing selection cannot be the reason that Copy is disabled; the
    // password type is.
    input.select();
  });
  await field.click({ button: "right", position: { x: 10, y: 8 } });
  assert.ok(await page.getByRole("menuitem", { name: "Copy" }).isDisabled());
});
