import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { untilFirstScreen } from "#testing/hosts-screen.ts";
import { startProgram } from "#testing/program.ts";
import { requestInPage } from "#testing/request-in-page.ts";
import type {} from "../dialogs/expose-dialogs.ts";

const dispatch = (page: Page, type: string, payload?: unknown, meta = {}) =>
  page.evaluate((action) => void storeForUi.store.dispatch(action), { type, payload, meta });

/** For actions that stay in the window. */
const local = { scope: "local" };
const pathOf = (page: Page) => page.evaluate(() => storeForUi.store.getState().navigation.localPath);
const waitForPath = (page: Page, path: string) =>
  page.waitForFunction((path) => storeForUi.store.getState().navigation.localPath === path, path);

async function startTwoWindows(t: Parameters<typeof startProgram>[0]) {
  const program = await startProgram(t);
  const first = await program.window(3);
  await first.waitForFunction(() => storeForUi.store.getState().authorized);
  await program.startAgain(["--new-window"]);
  return { program, first, second: await program.window(4) };
}

test("windows open and close tabs without disturbing each other, and signing out brings both to Hosts", async (t) => {
  const { first, second } = await startTwoWindows(t);
  for (const [windowId, page] of [first, second].entries()) {
    for (const name of ["a", "b", "c"]) {
      const id = `/tabs/new/${windowId + 3}${name}`;
      await dispatch(page, "ADD_NEW_TAB", { id, title: name, windowId: windowId + 3, tabType: "newTab" });
      await waitForPath(page, id);
    }
  }
  const close = async (page: Page, id: string) => {
    await dispatch(page, "CLOSE_TAB", id, local);
    await dispatch(page, "REMOVE_TAB", id);
  };
  await dispatch(first, "OPEN_TAB", "/tabs/new/3a", local);
  await first.waitForFunction(() => storeForUi.store.getState().terminals.activeTabIds[3] === "/tabs/new/3a");
  await close(first, "/tabs/new/3a");
  await waitForPath(first, "/tabs/new/3b");
  await close(first, "/tabs/new/3c");
  // A tab that is removed while it is shown.
  await dispatch(second, "REMOVE_TAB", "/tabs/new/4c");
  await waitForPath(second, "/tabs/new/4b");
  assert.equal(await pathOf(first), "/tabs/new/3b");
  // Closing two at once must not leave the window on a removed tab.
  await Promise.all([close(second, "/tabs/new/4b"), close(second, "/tabs/new/4a")]);
  await waitForPath(second, "/hosts");
  await second.getByRole("button", { name: "Snippets" }).click();

  await dispatch(first, "LOGOUT/success", undefined, { requestId: "1" });
  await Promise.all([waitForPath(first, "/hosts"), waitForPath(second, "/hosts")]);
  assert.equal(
    await second.getByRole("button", { name: "Hosts", exact: true }).getAttribute("aria-current"),
    "page",
  );
});

test("a sign-in in another window ends the welcome flow, every time", async (t) => {
  const { first, second } = await startTwoWindows(t);
  await first.evaluate(() => {
    dialogsForUi.registry.FullScreenWelcomeFlow = { load: async () => () => "Welcome to the program" };
  });
  const signIn = async () => {
    await dispatch(second, "LOGIN/request", {}, { requestId: "2" });
    await dispatch(second, "LOGIN/failure", {}, { requestId: "2" });
  };
  for (let round = 0; round < 2; round++) {
    const welcome = requestInPage(second, "SHOW_ONBOARDING_IN_WINDOW", { targetWindowId: 3, from: "Menu" });
    await first.getByText("Welcome to the program").waitFor();
    assert.equal(await second.getByText("Welcome to the program").count(), 0);
    await signIn();
    assert.deepEqual(await welcome, { error: "UserCancelDialogueError" });
    await first.getByText("Welcome to the program").waitFor({ state: "detached" });
  }
});

test("keys that come before the first screen reach nothing", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  await untilFirstScreen(page);
  const setAuthorized = async (isAuthorized: boolean) => {
    await dispatch(page, "SET_AUTHORIZED", isAuthorized);
    await page.waitForFunction(
      (expected) => storeForUi.store.getState().authorized === expected,
      isAuthorized,
    );
  };
  const countTabs = () => page.evaluate(() => storeForUi.store.getState().terminals.tabs.length);
  await setAuthorized(false);
  await page.keyboard.type("192.0.2.1\n");
  await page.keyboard.press("Control+L");
  await setAuthorized(true);
  assert.equal(await page.getByPlaceholder("Type IP or Hostname").inputValue(), "");
  assert.equal(await countTabs(), 0);
  await page.keyboard.press("Control+L");
  await page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 1);
});

test("a failure in navigation is reported once, and navigation keeps working", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  await dispatch(page, "OPEN_TAB", undefined, local);
  await page.getByRole("button", { name: "Keychain" }).click();
  await waitForPath(page, "/keychain");
  await page.getByRole("button", { name: "SFTP" }).click();
  await page.keyboard.press("Control+1");
  await waitForPath(page, "/keychain");
  await program.says(/Unhandled workflow error/);
  assert.equal(
    program.output().match(/Unhandled workflow error: .* inside of watchAppNavigation/g)?.length,
    1,
  );
});
