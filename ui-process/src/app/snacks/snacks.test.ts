/*
 * Starts the real program and follows two kinds of notice through its windows: one that holds back
 * work of another process until the user decides, and one that offers to reconnect dropped
 * terminals. The tests find notices by role and text as a user would, and use the page's
 * `storeForUi` to dispatch actions and wait for state. Later steps in each test count on what
 * earlier ones left behind, such as terminals still in the queue or an empty list of notices, so
 * their order matters.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { builtInColorSchemes } from "#shared/terminal/built-in-color-schemes.ts";
import { untilFirstScreen } from "#testing/hosts-screen.ts";
import { startProgram } from "#testing/program.ts";
import { requestInPage } from "#testing/request-in-page.ts";

/**
 * `--import` takes a URL, and resolving it from this module keeps it independent of the working
 * directory.
 */
const preload = new URL("../../../../testing/background-requests.preload.ts", import.meta.url);

test("Undo in the focused window stops work of the background process before it begins", async (t) => {
  const program = await startProgram(t, { env: { NODE_OPTIONS: `--import=${preload}` } });
  const other = await program.window(3);
  await other.waitForFunction(() => storeForUi.store.getState().authorized);
  await program.startAgain(["--new-window"]);
  const focused = await program.window(4);
  // The notice should appear in the window that had the focus last, so the store must name window
  // 4 before any work is requested.
  await focused.waitForFunction(() => storeForUi.store.getState().windows.lastFocused === 4);
  await other.getByRole("region", { name: "Notices" }).waitFor({ state: "detached" });

  // Not awaited yet, because the request is only answered once the notice is decided, and the test
  // has to press Undo in between. The long timer keeps the countdown from deciding first.
  const undone = requestInPage(focused, "TEST_MOVE", { id: "undone", timer: 60_000 });
  const notice = focused.getByText("Moving a host to Production");
  await notice.waitFor();
  assert.equal(await other.getByText("Moving a host to Production").count(), 0);
  await focused.getByRole("button", { name: "Undo" }).click();
  assert.deepEqual(await undone, { error: "UserCancelDialogueError" });
  await notice.waitFor({ state: "detached" });

  // Closing the notice is no undo: the work goes ahead at once instead of waiting for the rest of
  // the timer.
  const dismissed = requestInPage(focused, "TEST_MOVE", { id: "dismissed", timer: 60_000 });
  await focused.getByRole("button", { name: "Close" }).click();
  assert.deepEqual(await dismissed, { result: "moved" });
  // Nobody touches this notice, so the countdown itself has to let the work go ahead.
  const left = requestInPage(focused, "TEST_MOVE", { id: "left alone", timer: 500 });
  assert.deepEqual(await left, { result: "moved" });
  await notice.waitFor({ state: "detached" });
  assert.deepEqual(await other.evaluate(() => storeForUi.store.getState().snacks), []);
  // The program's output can arrive later than the answer to the request, so wait for the last
  // line before comparing the list. That "undone" is missing from the list proves its work never
  // began.
  await program.says(/^moved left alone$/m);
  assert.deepEqual(program.output().match(/^moved .*/gm), ["moved dismissed", "moved left alone"]);

  await focused.evaluate(() => {
    const notice = { id: "told", createdAt: new Date(), variant: "message", message: "Copied.", actions: [] };
    storeForUi.store.dispatch({ type: "@SNACK/ADD_SNACK_NOTIFICATION", payload: notice });
  });
  // The locator must match exactly one element, so this also fails if an earlier notice is still
  // on screen.
  assert.equal(await focused.getByRole("status").innerText(), "Copied.");
});

test("the reconnect notice counts dropped terminals, and only takes keys while it has the focus", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  await untilFirstScreen(page);
  await page.waitForFunction(() => storeForUi.store.getState().windows.lastFocused === 3);
  // `void` drops the result of the dispatch, which would otherwise have to be serialized on its
  // way out of the page.
  const dispatch = (type: string, payload?: unknown, meta = {}) =>
    page.evaluate((action) => void storeForUi.store.dispatch(action), { type, payload, meta });
  /** A terminal that waits to be connected again, in a tab of its own. */
  const addDropped = async (id: string, windowId = 3) => {
    const [colorScheme] = builtInColorSchemes;
    const terminal = { id, windowId, title: id, connectionId: id, host: {}, colorScheme };
    await dispatch("ADD_TERMINAL_TAB", {
      id: `/tabs/terminals/${id}`,
      title: id,
      variant: "instant",
      terminal,
    });
    // The notice counts the terminals in this queue, not the tabs: further down, removing an id
    // lowers the count while its tab stays.
    await dispatch("ADD_TERMINAL_TO_RECONNECT_QUEUE", { id });
    // These come back through the main process, the offer does not: it would find nobody waiting, and cancel itself.
    await page.waitForFunction(
      (id) => storeForUi.store.getState().reconnect.terminalReconnectQueue.some((each) => each.id === id),
      id,
    );
  };
  // The id comes back in the action that answers the notice, which lets the last check tell
  // "first" from "second".
  const offer = (id: string) =>
    dispatch(
      "@SNACK/ADD_LOCAL_SNACK_NOTIFICATION",
      { id, createdAt: new Date(), variant: "reconnect", timer: 60_000 },
      { scope: "local" },
    );
  await page.evaluate(() => {
    // A redux-saga `take` effect written out by hand, since a function that runs in the page can't
    // use imports of the test. The library knows its effects by the first key.
    const take = { "@@redux-saga/IO": true, combinator: false, type: "TAKE", payload: { pattern: "*" } };
    globalThis.toldByHint = [];
    storeForUi.runner.run(function* () {
      while (true) {
        const { type, payload } = yield take;
        if (type.startsWith("UNIVERSAL_UNDO")) toldByHint.push([type, payload]);
      }
    });
  });
  const told = () => page.evaluate(() => globalThis.toldByHint);

  await addDropped("one");
  await addDropped("two");
  // This one belongs to window 4, so the notice here has to say 2 sessions although three
  // terminals are in the queue.
  await addDropped("in another window", 4);
  await page.evaluate(() => {
    const field = document.body.appendChild(document.createElement("input"));
    field.ariaLabel = "Elsewhere";
    field.focus();
  });
  const elsewhere = page.getByRole("textbox", { name: "Elsewhere" });
  await offer("first");
  const hint = page.getByRole("status").filter({ hasText: "2 sessions are disconnected" });
  await hint.waitFor();
  await page
    .getByRole("button", { name: "Close all disconnected terminals" })
    .getByText("Close terminals")
    .waitFor();
  // With the focus in the field, Enter and Escape must not answer the notice, so nothing has been
  // told yet.
  await elsewhere.focus();
  await page.keyboard.press("Enter");
  await page.keyboard.press("Escape");
  assert.deepEqual(await told(), []);
  // Now the notice itself has the focus, and Enter accepts it. As it closes, the focus has to
  // return to the field that had it before.
  await hint.focus();
  await page.keyboard.press("Enter");
  await hint.waitFor({ state: "detached" });
  assert.ok(await elsewhere.evaluate((field) => field === document.activeElement));

  // Over a terminal, a notice has its colours.
  const notice = { id: "told", createdAt: new Date(), variant: "message", message: "Copied." };
  await dispatch("@SNACK/ADD_SNACK_NOTIFICATION", notice);
  const colors = await page
    .getByRole("status")
    .filter({ hasText: "Copied." })
    .evaluate((snack) => [getComputedStyle(snack).color, getComputedStyle(snack).backgroundColor]);
  assert.equal(colors[0], "rgb(33, 181, 104)");
  // A browser reports a missing background as this transparent black.
  assert.notEqual(colors[1], "rgba(0, 0, 0, 0)");

  await dispatch("REMOVE_TERMINAL_FROM_RECONNECT_QUEUE", { id: "one" });
  await offer("second");
  await page.getByText("1 session is disconnected").waitFor();
  // If the user has moved the focus elsewhere, it stays there when the notice closes.
  const menu = page.getByRole("button", { name: "Menu" });
  await menu.focus();
  // No terminal of this window is waiting any more, so the notice closes by itself. The list below
  // records that as a cancel of "second", after the Enter that processed "first".
  await dispatch("REMOVE_TERMINAL_FROM_RECONNECT_QUEUE", { id: "two" });
  await page.getByText("1 session is disconnected").waitFor({ state: "detached" });
  assert.ok(await menu.evaluate((button) => button === document.activeElement));
  assert.deepEqual(await told(), [
    ["UNIVERSAL_UNDO_PROCESSED", { id: "first", data: { connectionOrigin: "Reconnect Hotkey" } }],
    ["UNIVERSAL_UNDO_CANCELED", { id: "second" }],
  ]);
});

declare global {
  /** The actions that the notice has sent to the waiting workflow. */
  var toldByHint: [type: string, payload: unknown][];
}
