/*
 * Runs two windows of the program against each other and checks that their shared tab state ends
 * up the same. Both windows open, reorder and split terminals at once; the test then polls the
 * stores until they agree, looks at each window's share, and closes one window to see that its
 * tabs, workspaces and search are gone from the state of the other. The state is read inside the
 * pages, so it has to cross over as plain JSON.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import type { RootState } from "#shared/state/root-reducer.ts";
import { startProgram } from "#testing/program.ts";
import { checkPlaces } from "#testing/terminal-places.ts";
import { runInTerminal, untilConnected, untilUserIsKnown } from "#testing/terminal-tabs.ts";

/**
 * The arrow function runs in the page, so the action goes in as an argument. With void, no result
 * has to be sent back.
 */
const dispatch = (page: Page, type: string, payload: unknown, meta = {}) =>
  page.evaluate((action) => void storeForUi.store.dispatch(action), { type, payload, meta });

/** The part of the tab state that all windows share. */
const sharedState = (page: Page): Promise<RootState> =>
  page.evaluate(() => {
    // Only these three slices are compared; the rest of the state may differ between windows.
    const { terminals, workspaces, sidepanel } = storeForUi.store.getState();
    // The round trip through JSON drops keys whose value is undefined, so they cannot count as a
    // difference.
    return JSON.parse(JSON.stringify({ terminals, workspaces, sidepanel }));
  });

/** Waits until all windows have the same state, with this many terminals. */
async function untilEqual(pages: Page[], terminals: number): Promise<RootState> {
  const end = Date.now() + 60_000;
  while (true) {
    const [first, ...others] = await Promise.all(pages.map(sharedState));
    // Comparing strings makes the order of keys count too. With a single page there are no others,
    // and only the number of terminals decides.
    const isEqual = others.every((each) => JSON.stringify(each) === JSON.stringify(first));
    if (isEqual && Object.keys(first!.terminals.all).length === terminals) return first!;
    // After the time limit this shows the difference between two windows. If they agree but the
    // count is wrong, it passes and the next assertion fails instead.
    if (Date.now() > end) assert.deepEqual(others, [first], `The windows never had ${terminals} terminals`);
    assert.ok(Date.now() < end, `The windows have not ${terminals} terminals`);
    await pages[0]!.waitForTimeout(100);
  }
}

const ofWindow = (state: RootState, windowId: number) => ({
  tabs: state.terminals.tabs.filter((tab) => tab.windowId === windowId),
  layouts: Object.values(state.workspaces.all).flatMap((each) =>
    each.windowId === windowId ? each.layout : [],
  ),
});

test("windows change their tabs at once, and one that dies leaves nothing", async (t) => {
  const program = await startProgram(t);
  const first = await program.window(3);
  await program.startAgain(["--new-window"]);
  const second = await program.window(4);

  const count = 4;
  // Both windows work at the same time, so that their changes to the shared state interleave.
  await Promise.all(
    [first, second].map(async (page, index) => {
      const windowId = 3 + index;
      await untilUserIsKnown(page);
      for (let opened = 0; opened < count; opened++) {
        await page.keyboard.press("Control+L");
        // Moves the first tab to index 0, 1, 2 and then 3, while the other window does the same.
        await dispatch(page, "REORDER_TERMINAL_TABS", { oldIndex: 0, newIndex: opened });
      }
      // The collection holds the terminals of both windows, so only those with this window's id
      // are counted.
      await page.waitForFunction(
        ({ windowId, count }) =>
          Object.values(storeForUi.store.getState().terminals.all).filter(
            (each) => each.windowId === windowId,
          ).length === count,
        { windowId, count },
      );
      const ids = Object.values((await sharedState(page)).terminals.all)
        .filter((each) => each.windowId === windowId)
        .map(({ id }) => id);
      await dispatch(page, "OPEN_TERMINAL_SEARCH", { windowId, source: "Hotkey" });
      const split = {
        terminalId: ids[1],
        targetTerminalId: ids[0],
        layout: "vertical",
        position: "end",
        windowId,
      };
      await dispatch(page, "SPLIT_TERMINAL", split, { scope: "local" });
    }),
  );
  await Promise.all([first, second].map(untilConnected));
  // A split may still be under way, with its terminal between two places.
  await first.waitForFunction(
    () =>
      storeForUi.store.getState().terminals.tabs.filter(({ tabType }) => tabType === "workspaceTab")
        .length === 2,
  );
  // Two windows with four terminals each make eight.
  const both = await untilEqual([first, second], 2 * count);
  checkPlaces(both, new Set(Object.keys(both.terminals.all)));
  for (const windowId of [3, 4]) {
    const { tabs, layouts } = ofWindow(both, windowId);
    // Of four terminals, two share one workspace tab and two keep their own, which makes three
    // tabs and one layout.
    assert.deepEqual([tabs.length, layouts.length], [count - 1, 1]);
  }

  // Keys that look like integers are listed in ascending order, so it does not matter which window
  // opened its search first.
  assert.deepEqual(Object.keys(both.terminals.search), ["3", "4"]);

  await second.close();
  const left = await untilEqual([first], count);
  assert.deepEqual(ofWindow(left, 3), ofWindow(both, 3));
  // Searches the whole text for the closed window's id, both as a value and as a key, so leftovers
  // in any of the three slices are found.
  assert.deepEqual(JSON.stringify(left).match(/"windowId":4|"4":/g), null);
  checkPlaces(left, new Set(Object.keys(left.terminals.all)));
  // The search has the keyboard if it was opened after the terminal had taken it.
  await first.locator(".xterm").filter({ visible: true }).first().click();
  assert.equal(await runInTerminal(first, "echo still here"), "still here");
  await program.startAgain(["--new-window"]);
  // A window that starts later must arrive at the same state, still with four terminals.
  await untilEqual([first, await program.window(5)], count);
});
