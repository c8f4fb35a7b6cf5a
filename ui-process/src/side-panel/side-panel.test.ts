import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { Group, type GroupFields } from "#shared/records/group.ts";
import type { HostFields } from "#shared/records/host.ts";
import { setShellHistoryImportEnabled } from "#shared/state/terminal-settings.ts";
import { activateTerminal } from "#shared/state/terminals.ts";
import { openHosts, saveRecord } from "#testing/connection-flow.ts";
import { dispatchAll } from "#testing/forms.ts";
import { startProgram } from "#testing/program.ts";
import { startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { openSidePanel, pressInRow, rowOf, sidePanel, storedSnippets } from "#testing/snippets.ts";
import {
  closeTabByButton,
  openShells,
  paneOf,
  runOnce,
  splitWith,
  tabOf,
  untilEqual,
  untilFocused,
} from "#testing/tab-bar.ts";
import { untilConnected, untilTerminalSays } from "#testing/terminal-tabs.ts";

const formOf = (page: Page) => page.locator("[data-right-slider] > [data-holds-keyboard]");

/** As the popup does at a password prompt of the first terminal. */
const requestIdentity = (page: Page) =>
  page.evaluate(() => {
    const { store } = storeForUi;
    const [terminalId] = Object.keys(store.getState().terminals.all);
    const type = "OPEN_TERMINAL_NEW_IDENTITY_FORM";
    store.dispatch({ type, payload: { terminalId }, meta: { scope: "local" } } as never);
  });

const savedLogins = (page: Page) =>
  page.evaluate(() =>
    storeForUi.store
      .getState()
      .entities.identities.filter(({ is_visible }) => is_visible)
      .map(({ username }) => username),
  );

test("the side panel", async (t) => {
  const page = await (await startProgram(t)).window(3);
  const panel = sidePanel(page);
  const form = formOf(page);
  const state = () => page.evaluate(() => storeForUi.store.getState());
  const { sshd, saveHost } = await startServerWithKey(t, page);
  await trustServer(page, sshd);
  await openShells(page, "local");
  await untilFocused(page, "local");

  await t.test("opens for the search, and the terminal refits to it", async () => {
    const columns = async () => Number(await runOnce(page, "tput cols"));
    const wide = await columns();
    await page.keyboard.press("Control+Shift+F");
    await panel.getByRole("textbox", { name: "Search terminal" }).and(page.locator(":focus")).waitFor();
    assert.equal((await panel.boundingBox())!.width, 300);
    await page.keyboard.type("run");
    await page.waitForFunction(
      () => [...singletonsForUi.mediatorPool.values()][0]!.terminalApi.terminal.getSelection() === "run",
    );

    // The user has been in a terminal of another window, and comes back to the search.
    await dispatchAll(page, [activateTerminal("of another window")]);
    await page.evaluate(() => dispatchEvent(new Event("focus")));
    await untilEqual(async () => Object.values((await state()).terminals.all)[0]!.isActive, true);
    await page.keyboard.type("1");
    await page.waitForFunction(
      () => [...singletonsForUi.mediatorPool.values()][0]!.terminalApi.terminal.getSelection() === "run1",
    );
    await page.keyboard.press("Escape");
    await untilFocused(page, "local");
    await untilEqual(async () => (await columns()) < wide - 20, true);
  });

  await t.test("lists what is run here, also without the shell's own history", async () => {
    await openSidePanel(page, "History");
    await page.locator(".xterm").filter({ visible: true }).click();
    await page.keyboard.type("echo listed\n");
    await panel.getByRole("listitem").filter({ hasText: "echo listed" }).waitFor();
    await openSidePanel(page, "Productivity");
  });

  await t.test("switches autocomplete off for a whole day, and on again", async () => {
    const settings = page.getByRole("dialog", { name: "Autocomplete settings" });
    const hoursOff = async () =>
      Math.round(
        ((await state()).globalTerminalSettings.autocompleteDisabledUntilTimestamp - Date.now()) / 3_600_000,
      );
    await panel.getByRole("button", { name: "Enabled" }).click();
    await settings.getByRole("button", { name: "Disable for a day" }).click();
    await untilEqual(hoursOff, 24);
    await panel.getByRole("button", { name: "Disabled" }).click();
    await settings.getByRole("button", { name: "Enable", exact: true }).click();
    await panel.getByRole("button", { name: "Enabled" }).waitFor();
    await untilFocused(page, "local");
  });

  await t.test(
    "its form asks before it drops a snippet without a script, and saves a whole one on closing",
    async () => {
      await openSidePanel(page, "Snippets");
      await panel.getByRole("button", { name: "New Snippet" }).click();
      await form.getByLabel("Action description").fill("Answer");
      const question = page.getByRole("dialog").filter({ hasText: "Do you want to discard changes?" });
      // The question opens before the mouse button is up, and its harmless answer has the focus afterwards.
      await page.mouse.click(300, 400, { delay: 100 });
      await question.getByRole("button", { name: "Keep editing" }).and(page.locator(":focus")).waitFor();
      await page.keyboard.press("Escape");
      await question.waitFor({ state: "detached" });
      await form.getByRole("combobox", { name: "Package" }).fill("Sums");
      await page.keyboard.press("Enter");
      await form.getByRole("textbox", { name: /^Script/ }).fill("echo $((6 * 7))!");
      await page.keyboard.press("Escape");
      await untilEqual(() => storedSnippets(page), ["Sums/Answer: echo $((6 * 7))!"]);
      await form.waitFor({ state: "detached" });
      await untilFocused(page, "local");
    },
  );

  await t.test("a search opens the packages, and Paste does not run", async () => {
    await panel.getByRole("searchbox").fill("answ");
    await pressInRow(rowOf(panel, "Answer"), "Paste");
    await untilFocused(page, "local");
    await page.keyboard.type(" more\n");
    await untilTerminalSays(page, "42! more");
  });

  await t.test("a row's menu copies its script, and removes the snippet after asking", async () => {
    const choose = async (name: string) => {
      await rowOf(panel, "Answer").click({ button: "right", position: { x: 60, y: 20 } });
      await page.getByRole("menuitem", { name, exact: true }).click();
      await page.getByRole("menu").waitFor({ state: "detached" });
    };
    await choose("Copy");
    await untilEqual(() => page.evaluate(() => navigator.clipboard.readText()), "echo $((6 * 7))!");
    await choose("Remove");
    const question = page.getByRole("dialog").filter({ hasText: "remove 1 snippet?" });
    await question.getByRole("button", { name: "Remove" }).click();
    await untilEqual(() => storedSnippets(page), []);
    await question.waitFor({ state: "detached" });
  });

  await t.test("a new identity is added at the request of the tab's own terminal", async () => {
    await requestIdentity(page);
    await form.getByRole("textbox", { name: /Username/ }).fill("admin");
    // Going back to the terminal saves it.
    await page.mouse.click(200, 400);
    await untilEqual(() => savedLogins(page), ["admin"]);
    await form.waitFor({ state: "detached" });
  });

  await t.test("a theme is stored on the group that sets it, also when the tab is left at once", async () => {
    const group = await saveRecord<GroupFields>(
      page,
      "SAVE_GROUP",
      new Group({ label: "fleet", ssh_config: { color_scheme: "ocean" } }),
    );
    const host = await saveRecord<HostFields>(page, "SAVE_HOST", {
      host: { ...(await saveHost("remote")), group },
    });
    await openHosts(page, host);
    await untilFocused(page, "remote");
    await untilConnected(page);
    await page.waitForFunction(() => storeForUi.store.getState().entities.hosts[0]?.os_name);
    await openSidePanel(page, "Themes");
    await panel.getByRole("option", { name: /^Ocean/, selected: true }).waitFor();
    const others = async () => {
      const { entities, globalTerminalSettings } = await state();
      const { ssh_config, local_updated_at } = entities.hosts[0]!;
      return [ssh_config, local_updated_at, entities.identities, entities.sshKeys, globalTerminalSettings];
    };
    const before = await others();

    // In one go, so that the tab is left before the choice is stored however slow the machine is.
    await panel.getByRole("option", { name: /^Grass/ }).evaluate(
      (theme: HTMLElement, tab) => {
        theme.click();
        (tab as HTMLElement).click();
      },
      await tabOf(page, "local").getByText("local").elementHandle(),
    );
    await untilFocused(page, "local");
    await untilEqual(async () => (await state()).entities.groups[0]?.ssh_config?.color_scheme, "grass");
    assert.deepEqual(await others(), before);
  });

  await t.test("the arrow keys choose the theme of all terminals where no record sets one", async () => {
    const names = await panel.getByRole("option").locator("[class*=Typography]").allTextContents();
    await panel.getByRole("option").first().click();
    await panel.getByRole("option").first().and(page.locator("[aria-selected=true]")).waitFor();
    await page.keyboard.press("ArrowUp");
    await untilEqual(
      async () => (await state()).globalTerminalSettings.colorScheme,
      names.at(-1)!.toLowerCase(),
    );
  });

  await t.test(
    "a host that has come to set its own theme gets the choice, and its group does not",
    async () => {
      const schemes = async () => {
        const { hosts, groups } = (await state()).entities;
        return [hosts[0]!, groups[0]!].map(({ ssh_config }) => ssh_config?.color_scheme);
      };
      const host = (await state()).entities.hosts[0]!;
      await saveRecord(page, "SAVE_HOST", {
        host: { ...host, ssh_config: { ...host.ssh_config, color_scheme: "grass" } },
      });
      await untilEqual(schemes, ["grass", "grass"]);
      await tabOf(page, "remote").click();
      await untilFocused(page, "remote");
      await panel.getByRole("option", { name: /^Ocean/ }).click();
      await untilEqual(schemes, ["ocean", "grass"]);
      await tabOf(page, "local").click();
      await untilFocused(page, "local");
    },
  );

  await t.test("a remote shell's history is read over its connection, and pasted from", async () => {
    await tabOf(page, "remote").click();
    await untilFocused(page, "remote");
    await runOnce(page, "echo 'echo remote-$[6 * 7]' > ~/.bash_history");
    await dispatchAll(page, [setShellHistoryImportEnabled(true)]);
    await openSidePanel(page, "History");
    await pressInRow(rowOf(panel, /^echo remote-/), "Paste");
    await untilFocused(page, "remote");
    await page.keyboard.type("-typed\n");
    await untilTerminalSays(page, "remote-42-typed");
    await rowOf(panel, "-typed").waitFor();
  });
});

test("what is typed beside a focus view outlives the terminal, and is saved when the view goes", async (t) => {
  const page = await (await startProgram(t)).window(3);
  const form = formOf(page).filter({ visible: true });
  const description = form.getByLabel("Action description");
  const username = form.getByRole("textbox", { name: /Username/ });
  await openShells(page, "a", "other", "b");
  await splitWith(page, "a", "left");
  await paneOf(page, "b").hover();
  await paneOf(page, "b").getByRole("button", { name: "Focus mode" }).click();
  await openSidePanel(page, "Snippets");
  await sidePanel(page).getByRole("button", { name: "New Snippet" }).click();
  await description.fill("Load");

  await page.getByRole("list", { name: "Terminals" }).getByRole("listitem", { name: "a" }).click();
  await tabOf(page, "other").click();
  await description.waitFor({ state: "detached" });
  await tabOf(page, "Workspace").click();
  assert.equal(await description.inputValue(), "Load");
  await requestIdentity(page);
  await username.fill("first");
  await username.press("Escape");
  await untilEqual(() => savedLogins(page), ["first"]);
  assert.equal(await description.inputValue(), "Load");

  await form.getByRole("textbox", { name: /^Script/ }).fill("uptime");
  await page.getByRole("button", { name: "Split view" }).click();
  await untilEqual(() => storedSnippets(page), ["Load: uptime"]);
  await requestIdentity(page);
  await username.fill("second");
  await closeTabByButton(tabOf(page, "Workspace"));
  await untilEqual(() => savedLogins(page), ["first", "second"]);

  // What was discarded does not hold up the window's closing.
  await openSidePanel(page, "Snippets");
  await sidePanel(page).getByRole("button", { name: "New Snippet" }).click();
  await description.fill("Dropped");
  await description.press("Escape");
  await page.getByRole("button", { name: "Discard changes" }).click();
  await description.waitFor({ state: "detached" });
  const isHeldUp = await page.evaluate(() => !dispatchEvent(new Event("beforeunload", { cancelable: true })));
  assert.equal(isHeldUp, false);
});
