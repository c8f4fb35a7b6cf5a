/*
 * Starts the real program with a link, then sends more links through further launches, and checks
 * what reaches the page of window 3. The launch link is judged by the terminal it creates, the
 * later ones by the actions recorded in the page.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { startProgram } from "#testing/program.ts";

declare global {
  /** What the window has opened because of links. */
  var opened: unknown[];
}

function recordOpenedLinks(page: Page): Promise<void> {
  return page.evaluate(() => {
    globalThis.opened = [];
    const { store } = storeForUi;
    const { dispatch } = store;
    // Wraps the page's own dispatch and still passes each action on, so recording does not change
    // what the program does.
    store.dispatch = ((action: { type: string; payload: unknown }) => {
      if (action.type.endsWith("_FROM_DEEP_LINK")) opened.push(action.payload);
      return dispatch(action);
    }) as typeof dispatch;
  });
}

test("links are opened both by a program that they launch and by one that is already running", async (t) => {
  const program = await startProgram(t, { args: ["ssh://a%40b@[::1]:2222"] });
  const page = await program.window(3);
  await page.waitForFunction(() => Object.keys(storeForUi.store.getState().terminals.all).length === 1);
  const host = await page.evaluate(() => {
    const [terminal] = Object.values(storeForUi.store.getState().terminals.all);
    const { address, ssh_config: settings } = terminal!.host!;
    return [address, settings?.port, settings?.identity?.username];
  });
  assert.deepEqual(host, ["::1", 2222, "a@b"]);

  // Installed after the launch link has been handled, so `opened` holds the later links alone.
  await recordOpenedLinks(page);
  await program.startAgain(["vellmar://app/host-sharing#ip=10.0.0.1&label=100%25%20up"]);
  // Two links in one launch are ignored, and the malformed one after them is dropped. Neither may
  // add an entry.
  await program.startAgain(["ssh://one", "ssh://two"]);
  await program.startAgain(["ssh://%zz"]);
  await program.startAgain(["vellmar://live-terminals#peerId=p&connectionId=c&version=2.0.0&pwd=secret"]);
  // With `>=`, a surplus entry shows up in the comparison below instead of making this wait time
  // out.
  await page.waitForFunction(() => opened.length >= 2);

  assert.deepEqual(await page.evaluate(() => opened), [
    { windowId: 3, address: "10.0.0.1", port: 22, label: "100% up", username: null, os: null, id: null },
    {
      windowId: 3,
      connectionOrigin: "Live Terminal Link",
      peerId: "p",
      terminalTitle: "",
      connectionId: "c",
      version: "2.0.0",
      password: "secret",
    },
  ]);
  // Covers the address, the password and the user name, the last both encoded and decoded.
  assert.doesNotMatch(program.output(), /10\.0\.0\.1|secret|a%40b|a@b/);
});
