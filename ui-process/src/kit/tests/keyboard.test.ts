/*
 * Operates the kit mostly by keyboard and checks where the focus goes, which part uses a key and
 * what gets through to the parts around it. Scenes record their events, and a key that should do
 * nothing is proved by its absence from the list. As `openScene` reuses one page, events have to
 * be taken in the order in which the steps cause them.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { startKitPage } from "./open-kit-page.ts";

const { open, openScene } = await startKitPage();

/**
 * Suits buttons and menu items. A text field has no text content, so its tests read the value
 * instead.
 */
const focusedText = (page: Page) => page.evaluate(() => document.activeElement?.textContent);

test("by keyboard alone: fill a form, open a menu, choose, close a dialog", async () => {
  let page = await open("light", "menus");
  await page.getByRole("button", { name: "More" }).focus();
  // The key is held until the menu gets its repetitions.
  await page.keyboard.down("Enter");
  // A second press without a release is sent as a repetition. The first entry must still have the
  // focus afterwards, so the held key has opened the menu but chosen nothing.
  await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  assert.match((await focusedText(page)) ?? "", /^Connect/);
  // Reaches an entry of a sub-menu by keys alone: a letter finds its parent, ArrowRight opens it
  // and ArrowDown moves on inside.
  await page.keyboard.press("m");
  await page.keyboard.press("ArrowRight");
  await page.keyboard.press("ArrowDown");
  assert.equal(await focusedText(page), "Team");
  await page.keyboard.press("Enter");
  await page.getByText("Chosen: Team").waitFor();
  // The focus must be back on the button, or the next Enter would not open the menu again.
  assert.equal(await page.evaluate(() => document.activeElement?.getAttribute("aria-label")), "More");
  await page.keyboard.press("Enter");
  await page.keyboard.press("Escape");
  // Joining the locator with `:focus` waits until the focus arrives, where a single look might
  // come too early.
  await page.getByRole("button", { name: "More" }).and(page.locator(":focus")).waitFor();

  page = await open("light", "more-buttons");
  const arrow = page.getByTestId("menu-button").first();
  await arrow.focus();
  await page.keyboard.press("Enter");
  await page.getByRole("menuitem").and(page.locator(":focus")).waitFor();
  await page.keyboard.press("Escape");
  await arrow.and(page.locator(":focus")).waitFor();

  page = await open("dark", "fields");
  await page.getByLabel("Address").first().focus();
  await page.keyboard.type("10.0.0.1");
  await page.keyboard.press("Tab");
  // Typed without focusing a field first, so the value below also proves where Tab has led.
  await page.keyboard.type("10.0.0.2");
  assert.equal(await page.getByPlaceholder("IP or Hostname").inputValue(), "10.0.0.2");
  await page.getByRole("combobox", { name: "Protocol" }).focus();
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("End");
  await page.keyboard.press("Enter");
  assert.equal(await page.getByRole("combobox", { name: "Protocol" }).inputValue(), "Mosh");

  page = await open("light", "dialog-frames");
  const opener = page.getByRole("button", { name: "Open a question" });
  // Sends the click without moving the focus, so the focus on "Confirm" must come from the dialog
  // itself.
  await opener.dispatchEvent("click");
  const question = page.getByRole("button", { name: "Confirm" });
  await question.waitFor();
  assert.equal(await focusedText(page), "Confirm");
  await page.keyboard.press("Escape");
  await question.waitFor({ state: "detached" });
});

test("a field with a list leaves Home to its text, and the arrow keys with Alt to the window", async () => {
  const page = await open("light", "selects");
  const single = page.getByRole("combobox").first();
  // Home has to move the caret: "D" before "ocker" makes "Docker". If the list used the key, the
  // letter would land at the end, as "ockerD".
  await single.fill("ocker");
  await page.keyboard.press("Home");
  await page.keyboard.type("D");
  await page.keyboard.press("Enter");
  assert.equal(await single.inputValue(), "Docker");

  await page.getByRole("combobox").nth(1).focus();
  // Hears a key only if the field lets it pass, since the field stops the propagation of keys that
  // it uses. The page belongs to this test, so the listener disturbs no other.
  await page.evaluate(() =>
    window.addEventListener("keydown", ({ key }) => document.body.setAttribute("data-heard", key)),
  );
  await page.keyboard.press("Alt+ArrowRight");
  assert.equal(await page.locator("body").getAttribute("data-heard"), "ArrowRight");
});

test("a form keeps the keys that it handles to itself", async () => {
  const { page, takeEvents } = await openScene("forms");
  await page.getByLabel("First").focus();
  for (const key of ["a", "Escape", "Enter"]) await page.keyboard.press(key);
  // "outside" marks keys that got past the form. The first form uses Escape and Enter itself; the
  // second, below, lets both through.
  assert.deepEqual(await takeEvents(), ["outside a", "esc", "submit"]);

  await page.getByLabel("Second").focus();
  for (const key of ["Escape", "Enter"]) await page.keyboard.press(key);
  assert.deepEqual(await takeEvents(), ["outside Escape", "outside Enter"]);

  assert.ok(await page.getByRole("button", { name: "Toggle password visibility" }).isDisabled());
  assert.equal((await page.getByRole("button", { name: "Save" }).boundingBox())?.height, 24);
});

test("an open question gets all keys, and Enter answers it", async () => {
  const { page, takeEvents } = await openScene("question");
  await page.getByLabel("Text").focus();
  // The letter leaves no event, and Escape is reported as "close". The scene goes on showing the
  // question, so "Confirm" can still be focused and answer with "ok".
  for (const key of ["x", "Escape"]) await page.keyboard.press(key);
  await page.getByRole("button", { name: "Confirm" }).focus();
  await page.keyboard.press("Enter");
  assert.deepEqual(await takeEvents(), ["close", "ok"]);
});

test("a second key press that comes too soon removes nothing, and another button keeps the focus", async () => {
  const { page, takeEvents } = await openScene("question");
  // Showing the question and pressing the keys happen in one call, so no round trip to the browser
  // lies between them.
  const isIgnored = await page.evaluate(async () => {
    await kitTests.show("removal");
    return ["Enter", " "].every((key) => {
      // Without `cancelable`, `preventDefault` would have no effect and the result below could not
      // tell whether the key was refused.
      const press = new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true });
      // However long a busy machine has taken to show the question.
      Object.defineProperty(press, "timeStamp", { value: 1 });
      // `dispatchEvent` returns false if a handler prevented the default, so true here means that
      // the key was ignored.
      return !document.activeElement!.dispatchEvent(press);
    });
  });
  assert.ok(isIgnored);
  await page.keyboard.press("Shift+Tab");
  // Waits to see that nothing moves the focus back from "Cancel" later. After that, Enter on the
  // other button is accepted, and "ok" is the only event.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 400)));
  assert.equal(await focusedText(page), "Cancel");
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  assert.deepEqual(await takeEvents(), ["ok"]);
});

test("a dialog gets its keys even if none of its buttons has the focus", async () => {
  const notice = await openScene("notice");
  for (const key of ["Enter", "Escape"]) await notice.page.keyboard.press(key);
  assert.deepEqual(await notice.takeEvents(), ["ok", "close"]);

  const { page, takeEvents } = await openScene("busyQuestion");
  await page.keyboard.press("Enter");
  await page.locator("[aria-busy]").waitFor();
  // Pressed while the question is busy, this Escape must be ignored. Only the one after the work
  // is reported, hence a single "close" from two presses.
  await page.keyboard.press("Escape");
  await page.locator("[aria-busy]").waitFor({ state: "detached" });
  assert.equal(await focusedText(page), "Confirm");
  await page.keyboard.press("Escape");
  assert.deepEqual(await takeEvents(), ["close"]);
});

test("of two questions only the upper one gets the keys", async () => {
  const { page, takeEvents } = await openScene("stacked");
  await page.getByRole("button", { name: "Ask twice" }).click();
  const [lower, upper] = [page.getByLabel("Field 1"), page.getByLabel("Field 2")];
  await upper.waitFor();
  // An element underneath that takes the focus loses it again.
  await page.getByLabel("Field 0").evaluate((field) => field.focus());
  // Neither the lower question nor the page may receive what is typed, even after the attempt to
  // focus a field there.
  await page.keyboard.press("Tab");
  await page.keyboard.type("ab");
  assert.deepEqual([await lower.inputValue(), await page.getByLabel("Field 0").inputValue()], ["", ""]);

  // A list that opens from a dialog belongs to it.
  await page.getByRole("combobox", { name: "Select 2" }).focus();
  // The first Enter opens the list and the second chooses from it. The dialog must not take either
  // as its answer, so the choice is the only event.
  await page.keyboard.press("Enter");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  assert.deepEqual(await takeEvents(), ["1"]);

  // Each Escape closes just the uppermost question, so the lower one needs a second press.
  await page.keyboard.press("Escape");
  await upper.waitFor({ state: "detached" });
  assert.ok(await lower.isVisible());
  await page.keyboard.press("Escape");
  await lower.waitFor({ state: "detached" });
  assert.deepEqual(await takeEvents(), []);
});

test("a panel over a form takes the keyboard from it", async () => {
  const { page } = await openScene("rightSlider");
  const inside = page.getByLabel("Inside");
  const underneath = page.getByLabel("Underneath");
  await underneath.focus();
  await inside.waitFor();
  // Three letters show the way of the focus: "a" and "c" land in neither field, and "b" in the one
  // inside. Shift+Tab thus doesn't lead back to the form underneath.
  await page.keyboard.type("a");
  await page.keyboard.press("Tab");
  await page.keyboard.type("b");
  await page.keyboard.press("Shift+Tab");
  await page.keyboard.type("c");
  assert.deepEqual([await underneath.inputValue(), await inside.inputValue()], ["", "b"]);
  // Escape is pressed only after the panel has reported that it came in.
  await page.getByText("entered").waitFor();
  await inside.press("Escape");
  await inside.waitFor({ state: "detached" });
  // Once the panel has gone, the form can be used again.
  await underneath.fill("d");
});

test("a refused value keeps its dialog open and moves nothing", async () => {
  const { page, takeEvents } = await openScene("input");
  const confirm = page.getByRole("button", { name: "Confirm" });
  const field = page.getByLabel("Name");
  assert.ok(await confirm.isDisabled());
  // Measured before the message appears. The same box afterwards shows that the message pushes
  // nothing away.
  const before = await confirm.boundingBox();
  await field.fill("a");
  await field.fill("");
  await page.getByText("Required").waitFor();
  // So a screen reader reads the message with its field.
  await page.getByRole("textbox", { name: "Name", description: "Required" }).waitFor();
  assert.deepEqual(await confirm.boundingBox(), before);
  // Enter with an empty field must report nothing; the list at the end holds only the later
  // "uploads".
  await page.keyboard.press("Enter");
  await field.fill("uploads");
  await page.keyboard.press("Enter");
  assert.deepEqual(await takeEvents(), ["uploads"]);
});

test("at the right edge a sub-menu opens to the left, and stays while the pointer moves into it", async () => {
  const { page, takeEvents } = await openScene("edge");
  assert.equal(await page.getByText("Only a footer").count(), 0);
  await page.getByText("Open", { exact: true }).click();
  const row = page.getByRole("menuitem", { name: "Move to" });
  await row.hover();
  const entry = page.getByRole("menuitem", { name: "Team" });
  const [rowBox, entryBox] = [(await row.boundingBox())!, (await entry.boundingBox())!];
  // The entry's right edge lies at or before the row's left edge, so the sub-menu is entirely on
  // the left.
  assert.ok(entryBox.x + entryBox.width <= rowBox.x);
  await page.mouse.move(rowBox.x + 20, rowBox.y + 20);
  // The steps create moves in between, as a hand would. A single jump would never touch the places
  // on the way, where the sub-menu might close.
  await page.mouse.move(entryBox.x + entryBox.width - 10, entryBox.y + 20, { steps: 20 });
  await entry.click();
  await row.waitFor({ state: "detached" });
  assert.deepEqual(await takeEvents(), ["team"]);

  await page.getByText("Open", { exact: true }).click();
  // Forced, because Playwright would otherwise wait until the element itself can receive the
  // pointer.
  await page.getByRole("menuitem", { name: "Off" }).hover({ force: true });
  assert.equal(await page.getByText("Never").count(), 0);
  // An item that can't be chosen still tells why.
  await page.getByLabel("Only owners share").click();
  await page.getByRole("tooltip", { name: "Only owners share" }).waitFor();
  await page.getByRole("menuitem", { name: "Note" }).click();
  // Choosing this entry reports its event but leaves the menu open.
  assert.ok(await row.isVisible());
  assert.deepEqual(await takeEvents(), ["note"]);
  // The press that closes the menu doesn't open it again.
  await page.getByText("Open", { exact: true }).click();
  await row.waitFor({ state: "detached" });

  await page.getByText("Open", { exact: true }).click();
  await row.waitFor();
  // Stands for a shortcut used elsewhere in the window, which has to close an open menu.
  await page.evaluate(() => kitTests.shortcutEvents.emit(new KeyboardEvent("keydown")));
  await row.waitFor({ state: "detached" });
});
