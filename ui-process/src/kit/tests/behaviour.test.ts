/*
 * Operates parts of the kit in a real browser and compares what they report or draw with what is
 * expected. Tests that use `openScene` share one page, and its `takeEvents` returns only what came
 * since the last call, so the order of reads within a test matters. Tests that call `open` get a
 * new page of their own.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { startKitPage } from "./open-kit-page.ts";

const { open, openScene } = await startKitPage();

test("a panel reports its state to its form, and its start and end to its owner", async () => {
  const { page, takeEvents } = await openScene("slider");
  const toggle = page.getByRole("button", { name: "Toggle" });
  // The text is handed over as an argument because the function runs in the browser, where the
  // test's variables don't exist.
  const settle = (text: string) =>
    page.waitForFunction((state) => document.querySelector("[data-state]")?.textContent === state, text);

  // Starts from the toggle, so that the result depends only on what Tab reaches next. An element
  // without a label gives null.
  const tabInto = async () => {
    await toggle.focus();
    await page.keyboard.press("Tab");
    return page.evaluate(() => document.activeElement?.ariaLabel);
  };
  // While the panel is closed, Tab must not lead to the field inside it.
  assert.equal(await tabInto(), null);
  await toggle.click();
  await settle("opened");
  // The set drops repeated reports and keeps the order in which they first came, so drawing a
  // state twice does no harm.
  const opening = [...new Set(await takeEvents())];
  assert.deepEqual(opening, ["closed", "open started", "opening", "open ended", "opened"]);
  assert.equal(await tabInto(), "Inside");
  await toggle.click();
  await settle("closed");
  assert.deepEqual([...new Set(await takeEvents())], ["closing", "close started", "close ended", "closed"]);
});

test("an asynchronous click reports its outcome, but not after its view has unmounted", async () => {
  const { page, takeEvents } = await openScene("handledClick");
  await page.getByRole("button", { name: "Run" }).click();
  await page.getByRole("button", { name: "Fail" }).click();
  await page.getByRole("status").getByText("error").waitFor();
  assert.deepEqual([...new Set(await takeEvents())], ["default", "loading", "error"]);

  await page.getByRole("button", { name: "Run" }).click();
  await page.getByRole("status").getByText("loading").waitFor();
  // The wait for "loading" ensures that the view goes while the click is still being handled. No
  // outcome may follow in the events.
  await page.getByRole("button", { name: "Leave" }).click();
  assert.deepEqual([...new Set(await takeEvents())], ["loading"]);
});

test("overflow is detected at the start, the end and both sides, and when rows are added", async () => {
  const { page, takeEvents } = await openScene("scrolling");
  assert.deepEqual(await takeEvents(), ["none"]);
  // With and without the padding.
  await page.getByRole("status").getByText("200 180").waitFor();

  // An empty list gives undefined, so the page is asked again until something was reported. Of
  // several events that came together, the last one counts.
  const nextEvent = async () => {
    const event = await page.waitForFunction(() => kitTests.takeEvents().at(-1));
    return event.jsonValue();
  };
  await page.getByRole("button", { name: "More rows" }).click();
  assert.equal(await nextEvent(), "end");
  // Each position gives a state other than the one before, so an event is due after each scroll:
  // "end", then "both", "start" and "end" again. The browser limits 10,000 to the last possible
  // position.
  for (const [top, overflow] of [
    [50, "both"],
    [10_000, "start"],
    [0, "end"],
  ] as const) {
    await page.getByTestId("list").evaluate((list, position) => list.scrollTo(0, position), top);
    assert.equal(await nextEvent(), overflow);
  }
});

test("of several classes the later one wins, over the library's own as well", async () => {
  const { page } = await openScene("styles");
  const styleOf = (text: string, property: "color" | "fontWeight") =>
    page
      .getByText(text, { exact: true })
      .last()
      .evaluate((element, name) => getComputedStyle(element)[name], property);
  const colors = {
    "later wins": "rgb(0, 0, 255)",
    "either way": "rgb(255, 0, 0)",
    "by parameter": "rgb(1, 2, 3)",
    "by another rule": "rgb(0, 255, 0)",
    "of the caller": "rgb(255, 0, 0)",
    button: "rgb(255, 0, 0)",
  };
  // Computed colours come in the rgb form however the rule wrote them. The text is passed as the
  // message, so a failure names its example.
  for (const [text, color] of Object.entries(colors)) assert.equal(await styleOf(text, "color"), color, text);
  assert.deepEqual(
    [await styleOf("heavy", "fontWeight"), await styleOf("bold", "fontWeight")],
    ["900", "700"],
  );
});

test("elements over a terminal use the terminal's colours, not the theme's", async () => {
  const monochrome = async (theme: "light" | "dark") => {
    const page = await open(theme, "colors");
    return page.getByText("terminal", { exact: true }).evaluateAll((labels) =>
      labels.map((label) => {
        // The probe inherits the variables that apply beside the label. Reading its computed style
        // turns them into plain colours, which a variable's own text would not give.
        const probe = label.parentElement!.appendChild(document.createElement("i"));
        probe.style.backgroundColor = "var(--monochrome-a10)";
        probe.style.color = "var(--progress-spinner-color)";
        const { backgroundColor, color } = getComputedStyle(probe);
        return [backgroundColor, color];
      }),
    );
  };
  // One row for each terminal label. The same rows are expected in both themes, which shows that
  // the page's theme has no influence here.
  const expected = [
    ["rgba(255, 255, 255, 0.1)", "rgb(33, 181, 104)"],
    ["rgba(0, 0, 0, 0.1)", "rgb(50, 54, 74)"],
  ];
  assert.deepEqual(await monochrome("light"), expected);
  assert.deepEqual(await monochrome("dark"), expected);
});

test("a screen reports its end once, after it has gone", async () => {
  const page = await open("light", "dialog-frames");
  // Looked at within the page, which may have faded out before a busy machine asks.
  const isGoneAtOnce = await page
    .getByRole("button", { name: "Leave" })
    .evaluate(async (button: HTMLElement) => {
      button.click();
      await new Promise(requestAnimationFrame);
      return document.body.textContent.includes("Gone: done");
    });
  assert.equal(isGoneAtOnce, false);
  await page.getByText("Gone: done").waitFor();
});

test("options are picked, created and removed by keyboard", async () => {
  const page = await open("light", "selects");
  const input = page.locator("#root input").first();
  await input.focus();
  // Part of a name is enough for Enter to pick the option: "Dock" becomes "Docker".
  await page.keyboard.type("Dock");
  await page.keyboard.press("Enter");
  await page.locator('#root input[value="Docker"]').waitFor();
  await input.focus();
  await page.keyboard.type("Backups");
  await page.keyboard.press("Enter");
  await page.locator('#root input[value="Backups"]').waitFor();
  const chips = page.locator(".MuiChip-root");
  const count = await chips.count();
  await page.locator("#root input").nth(1).focus();
  // With nothing typed in the second field, Backspace takes away a chip. The chips are counted
  // beforehand, so the test doesn't depend on how many the examples show.
  await page.keyboard.press("Backspace");
  assert.equal(await chips.count(), count - 1);
});
