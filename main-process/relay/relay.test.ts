/*
 * Floods several windows with actions while others reload or open, then checks that all replicas
 * end in the same state. Two windows also record the actions they see, which shows the order and
 * not just the result. The recorders have to run before the first storm starts, or the early
 * actions would be missing from their lists.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { startProgram } from "#testing/program.ts";

/** Each action adds its number to the shared state or toggles a switch, so a lost or duplicated one is noticed. */
function storm(page: Page, count: number): Promise<void> {
  // The function runs inside the page and cannot reach variables of the test, so `count` is passed
  // as an argument.
  return page.evaluate(async (count) => {
    const { store } = storeForUi;
    // Gives each window a range of its own: window 3 sends 300000 to 300399 when `count` is 400.
    const own = Number(new URLSearchParams(location.search).get("id")) * 100_000;
    for (let number = 0; number < count; number++) {
      store.dispatch({
        type: "FAN_OUT_NAVIGATION_PATH",
        payload: { path: "/pf", windowId: own + number },
      });
      if (number % 3 === 0) store.dispatch({ type: "TOGGLE_UI_BLOCK" });
      // Uneven pauses mix the storms of the windows: 0 ms at number 0, 3 ms at 10 and 6 ms at 20.
      if (number % 10 === 0) await new Promise((resolve) => setTimeout(resolve, number % 7));
    }
  }, count);
}

/** Records every action that the window's workflows see. */
function record(page: Page): Promise<void> {
  return page.evaluate(() => {
    const seen: string[] = [];
    Object.assign(globalThis, { seen });
    // The workflow runner also passes every action to a plain generator.
    storeForUi.runner.run(function* () {
      while (true) {
        const { type, payload, meta } = yield {
          "@@redux-saga/IO": true,
          combinator: false,
          type: "TAKE",
          payload: { pattern: "*" },
        };
        // An entry joins the sending window and its number, as in "5 500000".
        if (type === "FAN_OUT_NAVIGATION_PATH") seen.push(`${meta.windowId} ${payload.windowId}`);
      }
    });
  });
}

const sharedState = (page: Page) =>
  page.evaluate(() => {
    // The two local paths are blanked, so they cannot make the replicas differ.
    const { navigation, ...state } = storeForUi.store.getState();
    return JSON.stringify({ ...state, navigation: { ...navigation, localPath: "", homePath: "" } });
  });

test("every replica sees every action once and in the same order", async (t) => {
  const program = await startProgram(t);
  const first = await program.window(3);
  await program.startAgain(["--new-window"]);
  const second = await program.window(4);
  await program.startAgain(["--new-window"]);
  const third = await program.window(5);
  await Promise.all([first, third].map(record));

  const count = 400;
  const storms = [storm(first, count), storm(third, count)];
  // The second window reloads after 100 actions and the fourth opens without waiting for the other
  // storms, so both may have to pick up the state in the middle of the traffic.
  await Promise.all([
    storm(second, count / 4).then(() => second.reload()),
    program.startAgain(["--new-window"]),
  ]);
  const fourth = await program.window(6);
  await Promise.all([...storms, storm(second, count), storm(fourth, count)]);
  await program.startAgain(["--new-window"]);
  const late = await program.window(7);

  const pages = [first, second, third, fourth, late];
  const patienceEnds = Date.now() + 60_000;
  let states: string[];
  // The pages may still be processing actions.
  while (true) {
    states = await Promise.all(pages.map(sharedState));
    // Equal strings collapse into one entry of the set, so a size of 1 means that all five pages
    // agree.
    if (new Set(states).size === 1) break;
    assert.ok(Date.now() < patienceEnds, "The replicas differ.");
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
  const numbers = JSON.parse(states[0]!).navigation.global.map(
    ({ windowId }: { windowId: number }) => windowId,
  );
  // The second window sends 400000 to 400099 twice, before and after its reload, yet each number
  // is expected once: 4 × 400 = 1600. The filter drops entries below the ranges of the storms.
  assert.equal(numbers.filter((number: number) => number >= 100_000).length, 4 * count);

  const [seenByFirst, seenByThird] = await Promise.all(
    [first, third].map((page) => page.evaluate(() => (globalThis as unknown as { seen: string[] }).seen)),
  );
  // Equal lists prove a common order across all senders. The check after it proves that the third
  // window's actions also kept the order in which they were sent, without gaps or repeats.
  assert.deepEqual(seenByFirst, seenByThird);
  const fromThird = seenByThird!.filter((entry) => entry.startsWith("5 "));
  assert.deepEqual(
    fromThird,
    Array.from({ length: count }, (_, number) => `5 ${500_000 + number}`),
  );
});
