/*
 * Runs the whole program with 2,000 hosts and drives its lists by mouse and keyboard. The subtests
 * share one page and rely on what earlier ones leave behind, such as layout, order, search text
 * and selection, so their order matters. A second window makes changes that reach the page from
 * outside.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { Host } from "#shared/records/host.ts";
import { saveRecord } from "#testing/connection-flow.ts";
import { editRecord } from "#testing/host-forms.ts";
import {
  card,
  chooseInHeader,
  drawnLabels,
  grid,
  selectedLabels,
  startWithManyHosts,
} from "#testing/lists.ts";
import { nextFrames, untilEqual } from "#testing/tab-bar.ts";
import { untilConnected } from "#testing/terminal-tabs.ts";

const hostsNumbered = (...numbers: number[]) => numbers.map((number) => `Host ${number}`);

async function search(page: Page, text: string): Promise<void> {
  await page.getByRole("searchbox").focus();
  await page.getByRole("searchbox").fill(text);
}

async function scrollTo(page: Page, place: "start" | "end", label: string): Promise<void> {
  // The browser limits a scroll to the list's height, so a huge number means the end.
  await grid(page).evaluate((element, place) => element.scrollTo(0, place === "end" ? 1e7 : 0), place);
  // Only entries near the view are drawn, so the card's presence shows that the list has caught
  // up.
  await card(page, label).waitFor();
}

/** From the margin at the left of one entry to the middle of another. */
async function drawBand(page: Page, from: string, to: string): Promise<void> {
  const [start, end] = [(await card(page, from).boundingBox())!, (await card(page, to).boundingBox())!];
  // Eight pixels left of the entry is outside it, so the press starts a band instead of a click on
  // the entry.
  await page.mouse.move(start.x - 8, start.y + 20);
  await page.mouse.down();
  await page.mouse.move(end.x + end.width / 2, end.y + 30, { steps: 4 });
  await page.mouse.up();
}

test("among 2,000 hosts", async (t) => {
  const { program, page } = await startWithManyHosts(t, 2000);
  await page.setViewportSize({ width: 1200, height: 800 });
  await program.startAgain(["--new-window"]);
  const second = await program.window(4);
  const { keyboard } = page;
  // Sorting both sides leaves the order on the screen out of the comparison. With no numbers it
  // expects no selected entry among those drawn.
  const expectSelected = async (...numbers: number[]) =>
    assert.deepEqual((await selectedLabels(page)).sort(), hostsNumbered(...numbers).sort());

  for (const [layout, columns] of [
    ["Grid", 3],
    ["List", 1],
  ] as const) {
    await t.test(`the selection is made, undone and kept in the layout "${layout}"`, async () => {
      await chooseInHeader(page, "Change layout", layout);
      await chooseInHeader(page, "Sort options", "A to Z");
      // No group is called so.
      await search(page, "host");
      await scrollTo(page, "start", "Host 0");
      assert.ok((await drawnLabels(page)).length < 100, "only what is in view is drawn");
      // The search field still has the focus from the search above, and the key must not scroll
      // the list.
      await keyboard.press("ArrowDown");
      await nextFrames(page);
      assert.equal(await grid(page).evaluate(({ scrollTop }) => scrollTop), 0);
      // One row down is as many entries further as there are columns: from 0 to 3 in the grid,
      // from 0 to 1 in the list.
      const below = (index: number) => index + columns;

      // The band ends in the column it starts in, so in the grid it takes Host 0 and Host 3 but
      // not the two between them.
      await drawBand(page, "Host 0", `Host ${below(0)}`);
      await expectSelected(0, below(0));
      await card(page, "Host 1").click();
      await card(page, "Host 2").click({ modifiers: ["Shift"] });
      await card(page, "Host 4").click({ modifiers: ["Control"] });
      await expectSelected(1, 2, 4);
      // The arrow starts from the entry clicked last, Host 4, and drops the others: Host 7 in the
      // grid, Host 5 in the list. With Shift it adds the next one down, Host 10 or Host 6.
      await keyboard.press("ArrowDown");
      await expectSelected(below(4));
      await keyboard.press("Shift+ArrowDown");
      await expectSelected(below(4), below(below(4)));
      await keyboard.press("Control+a");
      // Selected entries out of view aren't in the page, so everything drawn is the most that can
      // be compared.
      assert.deepEqual(await selectedLabels(page), await drawnLabels(page));
      await keyboard.press("Escape");
      await expectSelected();
      // Four steps back and one forward must land on the selection that the clicks made, before
      // the arrows, Control+A and Escape.
      for (const key of ["z", "z", "z", "z", "Shift+Z"]) await keyboard.press(`Control+${key}`);
      await expectSelected(1, 2, 4);

      await chooseInHeader(page, "Sort options", "Z to A");
      await card(page, "Host 1999").waitFor();
      // Hosts 1, 2 and 4 now lie near the far end and aren't drawn. They are still selected, as
      // the check after scrolling there shows.
      await expectSelected();
      // In this order the new host comes before Host 1999 and moves the others by one place, so
      // the selection has to follow the hosts and not their places. The layout in the label keeps
      // the two rounds apart.
      const label = `Host Z ${layout}`;
      await saveRecord(second, "SAVE_HOST", { host: new Host({ address: "new.example", label }) });
      await card(page, label).waitFor();
      await scrollTo(page, "end", "Host 0");
      await expectSelected(1, 2, 4);
      // After the entries have changed places, undo must not bring back an earlier selection.
      await grid(page).press("Control+z");
      await expectSelected(1, 2, 4);
    });
  }

  await t.test("an arrow, and a rubber band beyond the edge, scroll the list", async () => {
    await chooseInHeader(page, "Sort options", "A to Z");
    await scrollTo(page, "start", "Host 0");
    await card(page, "Host 0").click();
    // The loop above ended with the list layout, so each press moves by one host and thirty lead
    // from Host 0 to Host 30.
    for (let step = 0; step < 30; step++) await keyboard.press("ArrowDown");
    await card(page, "Host 30").waitFor();
    await expectSelected(30);

    const { x, y } = (await card(page, "Host 30").boundingBox())!;
    await page.mouse.move(x - 8, y + 10);
    await page.mouse.down();
    await page.mouse.move(x + 50, 10, { steps: 3 });
    // The button stays down until Host 0 is drawn and selected, since it is the held band that has
    // to scroll the list there.
    await card(page, "Host 0").and(page.locator("[aria-selected=true]")).waitFor();
    await page.mouse.up();
  });

  await t.test("a screen is found as it was left, and takes no keys meanwhile", async () => {
    await search(page, "host 1");
    await scrollTo(page, "end", "Host 1999");
    await card(page, "Host 1998").click();
    const scrolled = await grid(page).evaluate(({ scrollTop }) => scrollTop);

    await keyboard.press("Control+L");
    await untilConnected(page);
    // With nothing focused, the next key goes to the page itself, where the list left behind must
    // ignore it, like the event after it.
    await page.evaluate(() => (document.activeElement as HTMLElement).blur());
    await keyboard.press("ArrowUp");
    await page.evaluate(() => dispatchEvent(new Event("vellmar:selectAll")));
    await page.evaluate(() =>
      storeForUi.store.dispatch({ type: "OPEN_TAB", payload: "/hosts", meta: { scope: "local" } }),
    );
    await page.getByRole("searchbox").and(page.locator(":focus")).waitFor();
    assert.equal(await page.getByRole("searchbox").inputValue(), "host 1");
    assert.equal(await grid(page).evaluate(({ scrollTop }) => scrollTop), scrolled);
    // An arrow or a select-all that had reached the list would have changed this.
    await expectSelected(1998);
  });

  await t.test("a selected host that another window deletes leaves no other one selected", async () => {
    // Deleting takes whole records, so they are read from the second window's store.
    const hosts = await second.evaluate(() =>
      storeForUi.store.getState().entities.hosts.filter(({ label }) => label === "Host 1998"),
    );
    await saveRecord(second, "DELETE_HOSTS_AND_GROUPS", { hosts, groups: [] });
    await card(page, "Host 1998").waitFor({ state: "detached" });
    // Host 1999 moves up into the place of the deleted host and must not inherit its selection.
    await expectSelected();
  });

  await t.test("a list that becomes shorter while its end is in view has no gap", async () => {
    await search(page, "host");
    await scrollTo(page, "end", "Host 1999");
    // Observers are called before the browser reports that it has scrolled.
    const shortening = await grid(page).evaluateHandle((list) => {
      const { promise: isEmptyAbove, resolve } = Promise.withResolvers<boolean>();
      const { scrollHeight } = list;
      const observer = new MutationObserver(() => {
        // Changes that leave the height alone are passed over; the first one that alters it is
        // measured at once.
        if (list.scrollHeight === scrollHeight) return;
        observer.disconnect();
        const [first] = list.querySelectorAll("[role=option]");
        // A first drawn entry that starts below the list's upper edge means an empty strip above
        // it.
        resolve(first!.getBoundingClientRect().top > list.getBoundingClientRect().top);
      });
      observer.observe(list, { childList: true, subtree: true });
      // The promise is wrapped in an object because evaluateHandle would wait for a bare one, and
      // it settles only after the search below.
      return { isEmptyAbove };
    });
    await search(page, "host 1");
    assert.equal(await shortening.evaluate(({ isEmptyAbove }) => isEmptyAbove), false);
  });

  await t.test("hosts stay in view when a form closes and the list gets another column", async () => {
    await chooseInHeader(page, "Change layout", "Grid");
    // Narrowing the search to one address brings Host 302 into view, so that its form can be
    // opened.
    await search(page, "host-302.example");
    await editRecord(page, "Host 302");
    await search(page, "host");
    // The index 300 begins a row with three columns as well as with two. Three put Host 302 in
    // that same row, while two put it in the next, so comparing the heights tells the widths
    // apart.
    const areInOneRow = async () => {
      const boxes = await Promise.all([300, 302].map((number) => card(page, `Host ${number}`).boundingBox()));
      const [first, second] = boxes;
      // Each has none for a moment while the list draws its entries in other columns.
      return first && second && first.y === second.y;
    };
    await untilEqual(areInOneRow, false);
    // In the list, this key also takes the selection away.
    await grid(page).press("Escape");
    await untilEqual(areInOneRow, true);
  });

  await t.test("a list that comes back beside an open form keeps its first rows in view", async () => {
    await search(page, "group");
    await scrollTo(page, "start", "group 0");
    await editRecord(page, "group 20");
    await search(page, "found nowhere");
    await grid(page).waitFor({ state: "detached" });
    // The grid is built anew here. Group 20 is still selected, yet the list has to start at its
    // top.
    await search(page, "group");
    await card(page, "group 20").and(page.locator("[aria-selected=true]")).waitFor();
    assert.equal(await grid(page).evaluate(({ scrollTop }) => scrollTop), 0);
  });
});
