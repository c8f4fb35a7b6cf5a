/*
 * Moves terminals between tabs and workspaces at moments when their connection is not finished:
 * while it asks for a password, before it has begun, and when the shell is ready but the new view
 * is still being drawn. Each test drives the real program through key presses and store actions,
 * and forces the moment either by waiting for a prompt or by hooking into the page. Terminal ids
 * are read from the keys of the store's collection, which the tests take to be in the order of
 * opening.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { answer, connectionFlow } from "#testing/connection-flow.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { startProgram } from "#testing/program.ts";
import { makeTestUser, startSshd } from "#testing/sshd.ts";
import { runInTerminal, untilConnected, untilUserIsKnown } from "#testing/terminal-tabs.ts";

/**
 * Sends an action with local scope to the page's own store. The values are passed as an argument,
 * because the function runs in the page and cannot see the test's variables.
 */
const dispatchLocal = (page: Page, type: string, payload: unknown) =>
  page.evaluate(
    ({ type, payload }) => void storeForUi.store.dispatch({ type, payload, meta: { scope: "local" } }),
    { type, payload },
  );

// The connection waits at its password prompt during both moves. Only after the second move is the
// password given, so the login succeeds only if the same attempt has survived.
test(
  "a connection that is still asking continues when it moves into a workspace, and out of it",
  needsRoot("to make a user"),
  async (t) => {
    const user = makeTestUser(t);
    // Without keyboard-interactive login, the server leaves the plain password method, whose
    // prompt the test waits for.
    const sshd = await startSshd(t, ["KbdInteractiveAuthentication no"]);
    const program = await startProgram(t, { args: [`ssh://${user.name}@127.0.0.1:${sshd.port}`] });
    const page = await program.window(3);
    // The server's host key is new to the program, so this question comes before the one about the
    // password.
    await answer(page, /can not be established/);
    await connectionFlow(page).getByText("Password").first().waitFor();
    await page.keyboard.press("Control+L");
    await page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 2);
    // The first id is the waiting connection and the second the local terminal just opened, so the
    // connection is what moves into the other's tab.
    const [terminalId, targetTerminalId] = await page.evaluate(() =>
      Object.keys(storeForUi.store.getState().terminals.all),
    );

    const split = { terminalId, targetTerminalId, layout: "horizontal", position: "end", windowId: 3 };
    await dispatchLocal(page, "SPLIT_TERMINAL", split);
    // Two tabs become one, since both terminals now share a workspace tab.
    await page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 1);
    await page.getByRole("button", { name: "Enter password" }).click();
    await connectionFlow(page).getByText("Password").first().waitFor();

    // The split has created the only workspace, so its id is the first key.
    const workspaceId = await page.evaluate(() => Object.keys(storeForUi.store.getState().workspaces.all)[0]);
    await dispatchLocal(page, "MOVE_WORKSPACE_TERMINAL_TO_NEW_TAB", {
      workspaceId,
      terminalId,
      newTabId: "/tabs/terminals/new",
      newTabIndex: 0,
    });
    // The connection has left the workspace, which leaves two tabs again.
    await page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 2);
    await page.getByText("127.0.0.1").first().click();
    await answer(page, "Password", user.password);
    await untilConnected(page);
    // The name of the made user shows that the shell is the remote one, not the local shell opened
    // beside it.
    assert.equal(await runInTerminal(page, "whoami"), user.name);
  },
);

// The split has to be dispatched from inside the page, in the very store update that brings the
// second tab. A request from the test process would arrive later, when the tab may already have
// begun to connect.
test("a local shell that is split off before its tab has begun to connect it opens in the workspace", async (t) => {
  const page = await (await startProgram(t)).window(3);
  await page.evaluate(() => {
    const { store } = storeForUi;
    const stopWaiting = store.subscribe(() => {
      const { all, tabs } = store.getState().terminals;
      const [targetTerminalId, terminalId] = Object.keys(all);
      if (tabs.length < 2) return;
      // Dispatching calls the subscribers again, so the listener is removed first; otherwise it
      // could run into itself and split twice.
      stopWaiting();
      const payload = { terminalId, targetTerminalId, layout: "vertical", position: "end", windowId: 3 };
      store.dispatch({ type: "SPLIT_TERMINAL", payload, meta: { scope: "local" } } as never);
    });
  });
  await untilUserIsKnown(page);
  // Two terminals are needed: the first is the target and the second is split off as soon as it
  // appears.
  for (let opened = 0; opened < 2; opened++) await page.keyboard.press("Control+L");
  await page.waitForFunction(() => Object.keys(storeForUi.store.getState().workspaces.all).length === 1);
  await untilConnected(page);
});

// Two gates hold the moment in place: the script of the single-terminal view is not delivered
// until the test allows it, and the shell's ready callback is kept back until an element with the
// terminal's id is found after a change in the document.
test("a shell that becomes ready while its terminal's new tab is being drawn stays, and counts as connected", async (t) => {
  const page = await (await startProgram(t)).window(3);
  await untilUserIsKnown(page);
  const viewMayLoad = Promise.withResolvers<void>();
  // Set up before the first terminal is opened, so that no request for this script gets past it.
  await page.route("**/single-terminal-view*.js", (route) =>
    viewMayLoad.promise.then(() => route.continue()),
  );
  const open = async (count: number) => {
    await page.keyboard.press("Control+L");
    await page.waitForFunction((count) => storeForUi.store.getState().terminals.tabs.length === count, count);
  };
  await open(1);
  const shellIsOpen = await page.evaluateHandle(() => {
    const provider = singletonsForUi.serviceProviders.select({ protocol: "local" } as never);
    // Bound to the provider, because the method is replaced below and the original still needs its
    // own object as this.
    const openShell = provider.shell.bind(provider);
    const { promise, resolve } = Promise.withResolvers<void>();
    provider.shell = (connection, options, callbacks) => {
      const onReady: typeof callbacks.onReady = (...shell) => {
        const terminalId = Object.keys(storeForUi.store.getState().terminals.all)[1];
        // Only the second terminal's shell is held back. The first one, or a connection that does
        // not belong to the second, is reported at once.
        if (!terminalId || connection.id !== singletonsForUi.controllerMap.get(terminalId)?.connection.id)
          return callbacks.onReady(...shell);
        // Tells the test that the shell is open, while the program has not heard of it yet.
        resolve();
        // The new view is in the document before it can listen.
        new MutationObserver((_, observer) => {
          // The observer is called for every change in the page, and stops at the first one that
          // finds the element, so the callback runs once.
          if (!document.getElementById(terminalId)) return;
          observer.disconnect();
          callbacks.onReady(...shell);
        }).observe(document.body, { childList: true, subtree: true });
      };
      return openShell(connection, options, { ...callbacks, onReady });
    };
    // Wrapped in an object, because evaluateHandle would wait for a bare promise, and that one
    // resolves only after the second terminal has been opened.
    return { promise };
  });
  await open(2);
  const [targetTerminalId, terminalId] = await page.evaluate(() =>
    Object.keys(storeForUi.store.getState().terminals.all),
  );
  const split = { terminalId, targetTerminalId, layout: "horizontal", position: "end", windowId: 3 };
  await dispatchLocal(page, "SPLIT_TERMINAL", split);
  await shellIsOpen.evaluate(({ promise }) => promise);
  const workspaceId = await page.evaluate(() => Object.keys(storeForUi.store.getState().workspaces.all)[0]);
  const newTabId = "/tabs/terminals/new";
  const move = { workspaceId, terminalId, newTabId, newTabIndex: 0 };
  await dispatchLocal(page, "MOVE_WORKSPACE_TERMINAL_TO_NEW_TAB", move);
  await page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 2);
  // Only now can the view load, with the terminal already in its new tab.
  viewMayLoad.resolve();
  await untilConnected(page);
  await dispatchLocal(page, "OPEN_TAB", newTabId);
  // The typed command does not contain 42, so the number has to come from a working shell.
  assert.equal(await runInTerminal(page, "echo $((6*7))"), "42");
});
