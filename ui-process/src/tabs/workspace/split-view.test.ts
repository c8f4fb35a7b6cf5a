import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { Locator } from "playwright-core";
import { answer, connectionFlow, openHosts, saveRecord } from "#testing/connection-flow.ts";
import { freePort } from "#testing/free-port.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { startProgram } from "#testing/program.ts";
import { openSavedWorkspace, saveHostAt, startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { dropSessions, makeTestUser } from "#testing/sshd.ts";
import {
  activeDropArea,
  dropOn,
  layoutOf,
  moveGutter,
  nextFrames,
  openShells,
  paneOf,
  pickUp,
  pointAt,
  release,
  runInPane,
  runOnce,
  serializedTerminal,
  splitWith,
  tabOf,
  untilEqual,
  untilFocused,
  untilLayoutIs,
  untilTabsAre,
} from "#testing/tab-bar.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { terminalText, untilConnected, untilTerminalSays } from "#testing/terminal-tabs.ts";

const widthOf = async (element: Locator) => Math.round((await element.boundingBox())!.width);

/** Rows and columns that fit into the terminal's place on the page, measured apart from the emulator's own fitting. */
const fittingSize = (pane: Locator) =>
  pane.evaluate((element) => {
    const place = element.querySelector(".xterm")!.parentElement!;
    const screen = element.querySelector(".xterm-screen")!.getBoundingClientRect();
    const { cols, rows } = [...singletonsForUi.mediatorPool.values()].find(({ terminalApi }) =>
      element.contains(terminalApi.terminal.element!),
    )!.terminalApi.size;
    return `${Math.floor(place.clientHeight / (screen.height / rows))} ${Math.floor(place.clientWidth / (screen.width / cols))}`;
  });

test("tabs become panes on each side, are resized, moved and taken out again, and their shells go on", async (t) => {
  const page = await (await startProgram(t)).window(3);
  await page.setViewportSize({ width: 1400, height: 900 });
  const titles = ["a", "b", "c", "d", "e"];
  const processIds = new Map<string, string>();
  for (const title of titles) {
    await openShells(page, title);
    await untilFocused(page, title);
    await page.keyboard.type(`seq 7001 7100\n`);
    // What is typed earlier is echoed into the numbers.
    await untilTerminalSays(page, /\n7100\n/);
    processIds.set(title, await runOnce(page, "echo $$"));
  }

  // The tab on screen cannot be dropped on itself: its neighbour comes, and Escape takes that back.
  await page.keyboard.type("cat -v\n");
  await pickUp(tabOf(page, "e"));
  await pointAt(page.getByRole("main"), "left");
  await tabOf(page, "d").locator("[aria-current]").waitFor();
  await page.keyboard.press("Escape");
  await release(page);
  await untilFocused(page, "e");
  await untilTabsAre(page, titles);
  await page.keyboard.type("end\n");
  await untilTerminalSays(page, /end\nend/);
  await page.keyboard.press("Control+C");
  assert.equal(await layoutOf(page), "");

  await tabOf(page, "a").click();
  await splitWith(page, "b", "right");
  await untilFocused(page, "b");
  await splitWith(page, "c", "left", paneOf(page, "a"));
  await splitWith(page, "d", "top", paneOf(page, "b"));
  await splitWith(page, "e", "bottom", paneOf(page, "a"));
  await untilLayoutIs(page, "h(c v(a e) v(d b))");
  await untilTabsAre(page, ["Workspace"]);

  const widths = () => Promise.all(["c", "a", "b"].map((title) => widthOf(paneOf(page, title))));
  const [c, a, b] = (await widths()) as [number, number, number];
  const gutter = page.locator("[data-gutter-index]").first();
  const storedLayout = () =>
    page.evaluate(() => JSON.stringify(Object.values(storeForUi.store.getState().workspaces.all)[0]!.layout));
  const layoutBefore = await storedLayout();
  await untilFocused(page, "e");
  await page.keyboard.type("cat -v\n");
  await moveGutter(gutter, 2000);
  assert.deepEqual(await widths(), [c + a - 100, 100, b]);
  assert.equal(await storedLayout(), layoutBefore);
  await page.keyboard.press("Escape");
  await page.mouse.up();
  await untilEqual(widths, [c, a, b]);
  await pickUp(paneOf(page, "e").locator("header"));
  await pointAt(paneOf(page, "b"), "right");
  await activeDropArea(page).waitFor();
  await page.keyboard.press("Escape");
  await release(page);
  await page.keyboard.type("again\n");
  assert.doesNotMatch(
    await untilTerminalSays(page, /again\n.*again/),
    /\^\[/,
    "Escape has reached the shell",
  );
  await page.keyboard.press("Control+C");
  assert.equal(await storedLayout(), layoutBefore);

  await moveGutter(gutter, 80);
  await page.mouse.up();
  await untilEqual(async () => (await storedLayout()) !== layoutBefore, true);
  assert.deepEqual(await widths(), [c + 80, a - 80, b]);

  await pickUp(paneOf(page, "e").locator("header"));
  await dropOn(paneOf(page, "b"), "right");
  await untilLayoutIs(page, "h(c a v(d h(b e)))");
  await untilFocused(page, "e");
  await page.keyboard.press("Control+Alt+ArrowUp");
  await untilFocused(page, "d");

  const checkShell = async (title: string, place: Locator) => {
    assert.equal(await runOnce(page, "echo $$"), processIds.get(title));
    assert.match(await terminalText(page), /7001\n7002\n/);
    await untilEqual(async () => (await runOnce(page, "stty size")) === (await fittingSize(place)), true);
  };
  for (const title of titles) {
    await paneOf(page, title).click();
    await untilFocused(page, title);
    await checkShell(title, paneOf(page, title));
  }

  await pickUp(paneOf(page, "c").locator("header"));
  await pointAt(tabOf(page, "Workspace"));
  await page.locator("[data-draft]").waitFor();
  await release(page);
  await untilTabsAre(page, ["c", "Workspace"]);
  await untilLayoutIs(page, "h(a v(d h(b e)))");
  await untilFocused(page, "e");
  await tabOf(page, "c").click();
  await untilFocused(page, "c");
  await checkShell("c", page.getByRole("main").locator("> :not([hidden], [inert])"));
});

test("sixteen panes take no further tab, and closing them leads back through the focus to a plain tab", async (t) => {
  const page = await (await startProgram(t)).window(3);
  await page.setViewportSize({ width: 1400, height: 950 });
  const { sshd, saveHost } = await startServerWithKey(t, page, ["MaxStartups 100"]);
  await trustServer(page, sshd);
  const host = await saveHost("extra");
  await openHosts(page, host);
  await untilConnected(page);
  const titles = Array.from({ length: 16 }, (_, index) => `p${index}`);
  await openSavedWorkspace(page, "Many", Object.fromEntries(titles.map((title) => [title, host])));
  await untilConnected(page);

  const layout = await layoutOf(page);
  await pickUp(tabOf(page, "extra"));
  await pointAt(paneOf(page, "p5"), "left");
  await nextFrames(page);
  assert.equal(await activeDropArea(page).count(), 0);
  await release(page);
  await pickUp(paneOf(page, "p0").locator("header"));
  await dropOn(paneOf(page, "p15"), "right");
  await untilLayoutIs(page, layout.replace("h(p0 p1)", "p1").replace("p15", "p15 p0"));
  await untilTabsAre(page, ["extra", "Many"]);

  const visited = [7, 2, 11, 0, 14, 5, 9, 3, 12, 1, 15, 6, 10, 4, 13, 8].map((index) => `p${index}`);
  for (const title of visited) {
    await paneOf(page, title).click();
    await untilFocused(page, title);
  }
  await page.keyboard.press("Control+Alt+B");
  await page.getByRole("button", { name: "Broadcast", pressed: true }).first().waitFor();
  while (visited.length > 1) {
    const pane = paneOf(page, visited.pop()!);
    await pane.hover();
    await pane.getByRole("button", { name: "Close pane" }).click();
    await untilFocused(page, visited.at(-1)!);
  }
  await untilTabsAre(page, ["extra", "p7"]);
  await untilFocused(page, "p7");
  assert.equal(await runOnce(page, "echo $((6*7))"), "42");
  // A tab that is split again must not broadcast unasked.
  assert.deepEqual(
    await page.evaluate(() => storeForUi.store.getState().terminals.splitViewBroadcastTabs),
    [],
  );
});

test(
  "broadcast reaches each connected pane once, and a password reaches none",
  needsRoot("to make a user"),
  async (t) => {
    const page = await (await startProgram(t)).window(3);
    await page.setViewportSize({ width: 1400, height: 900 });
    const user = makeTestUser(t);
    const { sshd, saveHost } = await startServerWithKey(t, page, ["KbdInteractiveAuthentication no"]);
    await trustServer(page, sshd);
    await openHosts(page, await saveHost("remote"));
    await untilConnected(page);
    await openShells(page, "a", "b");
    await splitWith(page, "a", "left");
    await splitWith(page, "remote", "bottom", paneOf(page, "a"));
    await openHosts(page, await saveHostAt(page, "asking", sshd.port, { username: user.name }));
    await connectionFlow(page).getByLabel("Password:").waitFor();
    await tabOf(page, "Workspace").click();
    await splitWith(page, "asking", "bottom", paneOf(page, "b"));
    await paneOf(page, "asking").getByRole("button", { name: "Enter password" }).waitFor();

    const file = join(temporaryFolder(t), "lines");
    await paneOf(page, "a").hover();
    await paneOf(page, "a").getByText("Broadcast").click();
    const broadcasting = page.getByRole("button", { name: "Broadcast", pressed: true });
    await untilEqual(() => broadcasting.count(), 3);
    // A double click counts once.
    await paneOf(page, "a").getByRole("button", { name: "Broadcast" }).dblclick();
    await untilEqual(() => broadcasting.count(), 0);
    await paneOf(page, "a").getByRole("button", { name: "Broadcast" }).click();
    await untilEqual(() => broadcasting.count(), 3);
    await untilFocused(page, "a");
    await page.keyboard.type(`echo $$ >> ${file}; echo $((6*7))\n`);
    const shells = ["a", "b", "remote"];
    const untilAllSay = (text: string) =>
      Promise.all(
        shells.map((title) =>
          untilEqual(async () => (await serializedTerminal(page, title)).includes(text), true),
        ),
      );
    await untilAllSay("42\r\n");
    const lines = readFileSync(file, "utf8").trim().split("\n");
    assert.deepEqual([lines.length, new Set(lines).size], [3, 3]);

    await paneOf(page, "asking").getByRole("button", { name: "Enter password" }).click();
    await connectionFlow(page).getByLabel("Password:").and(page.locator(":focus")).waitFor();
    await page.keyboard.type(user.password.slice(0, 4));
    // Whatever asks for a terminal's focus meanwhile must not get it.
    await page.evaluate(() => {
      for (const { terminalApi } of singletonsForUi.mediatorPool.values()) terminalApi.focus();
    });
    await page.keyboard.type(`${user.password.slice(4)}\n`);
    await untilConnected(page);
    await untilFocused(page, "asking");
    await page.keyboard.type("echo $((6*9))\n");
    await untilAllSay("54\r\n");
    for (const title of shells)
      assert.ok(!(await serializedTerminal(page, title)).includes(user.password.slice(4)), title);
    assert.equal(
      await page.getByText("Broadcast", { exact: true }).count(),
      0,
      "the prompt is shown until the first use",
    );
  },
);

test("the panes of a saved workspace connect, ask and fail each by itself", async (t) => {
  const page = await (await startProgram(t)).window(3);
  await page.setViewportSize({ width: 1400, height: 900 });
  const known = await startServerWithKey(t, page);
  const unknown = await startServerWithKey(t, page);
  await trustServer(page, known.sshd);
  const reported = await page.evaluateHandle(() => {
    const take = { "@@redux-saga/IO": true, combinator: false, type: "TAKE", payload: { pattern: "*" } };
    const events: string[] = [];
    storeForUi.runner.run(function* () {
      while (true) {
        const { type, payload } = (yield take) as { type: string; payload?: { host?: { label: string } } };
        if (type.startsWith("@analytics/connection") && payload?.host?.label === "good") events.push(type);
      }
    });
    return events;
  });
  const good = await known.saveHost("good");
  const closed = await saveHostAt(page, "closed", await freePort(), { username: "nobody" });
  await openSavedWorkspace(page, "Mixed", { good, strange: await unknown.saveHost("strange"), closed });
  const status = (title: string, name: string) => paneOf(page, title).getByRole("button", { name });
  await status("closed", "Connection failed").waitFor();
  await status("strange", "Verify host").waitFor();
  await status("good", "Connecting").waitFor({ state: "detached" });
  assert.equal(await runInPane(page, "good", "echo $((6*7))"), "42");
  await tabOf(page, "Mixed").getByRole("button", { name: "reconnect-tab" }).waitFor();

  await status("closed", "Connection failed").click();
  await connectionFlow(page).getByText("Connection failed with connection log:").waitFor();
  await connectionFlow(page).getByRole("button", { name: "Edit host" }).click();
  const form = page.getByRole("form", { name: "Host Details" });
  await form.getByPlaceholder("Label", { exact: true }).fill("still closed");
  await form.getByRole("button", { name: "close-form" }).click();
  await connectionFlow(page).getByRole("button", { name: "Start over" }).click();
  await connectionFlow(page).getByText("Connection failed with connection log:").waitFor();
  await page.getByRole("button", { name: "Minimize" }).click();
  await status("still closed", "Connection failed").waitFor();
  await status("strange", "Verify host").click();
  await answer(page, /can not be established/);
  await connectionFlow(page).waitFor({ state: "detached" });
  await untilFocused(page, "strange");
  assert.equal(await runOnce(page, "echo $((6*8))"), "48");

  await page.evaluate(() => storeForUi.store.dispatch({ type: "DISABLE_AUTORECONNECT" }));
  await dropSessions(known.sshd);
  await status("good", "Reconnect").click();
  await status("good", "Reconnect").or(status("good", "Connecting")).waitFor({ state: "detached" });
  assert.equal(await runInPane(page, "good", "echo $((6*9))"), "54");
  const session = ["@analytics/connectionInitiated", "@analytics/connectionEstablished"];
  await untilEqual(() => reported.jsonValue(), [...session, ...session]);

  const ssh_config = { ...closed.ssh_config, host_chain: { hosts_chain: [good] } };
  await saveRecord(page, "SAVE_HOST", { host: { ...closed, ssh_config } });
  await page.waitForFunction(() =>
    storeForUi.store.getState().entities.hosts.some((host) => host.ssh_config?.host_chain),
  );
  await status("still closed", "Connection failed").click();
  await connectionFlow(page).getByRole("button", { name: "Start over" }).click();
  await connectionFlow(page).getByText("Chain 2 of 2").waitFor();
});
