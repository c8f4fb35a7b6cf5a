/*
 * Drives the running program through its pages and checks what reaches the store, the screen and
 * the remote shell. The tests cover typed lines, the first host, selections and shared links. Each
 * top-level test starts its own program, while the subtests share one and depend on the terminals,
 * records and tabs that earlier ones left behind, so their order matters.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { Group, type GroupFields } from "#shared/records/group.ts";
import { Host, type HostFields } from "#shared/records/host.ts";
import { updateEntities } from "#shared/state/entities.ts";
import { openPage } from "#testing/browser-page.ts";
import { answer, saveRecord } from "#testing/connection-flow.ts";
import { dispatchAll, field, panel, storedHosts, untilSaved } from "#testing/forms.ts";
import { editRecord } from "#testing/host-forms.ts";
import { cardMenuEntries, chooseInCardMenu, hostSearch, showHosts } from "#testing/hosts-screen.ts";
import { card } from "#testing/lists.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { startProgram } from "#testing/program.ts";
import { startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { makeTestUser, startSshd } from "#testing/sshd.ts";
import { panesOf, tabsOf, untilEqual } from "#testing/tab-bar.ts";
import { runInTerminal, untilConnected } from "#testing/terminal-tabs.ts";
import { startTestCloud } from "../../../../background-process/src/api/test-cloud.ts";

/**
 * The callback runs inside the page and cannot see variables of the test, so the window id is
 * passed as an argument. The store lists terminals of other windows too, hence the filter.
 */
const terminalsOf = (page: Page, windowId = 3) =>
  page.evaluate(
    (id) => Object.values(storeForUi.store.getState().terminals.all).filter((each) => each.windowId === id),
    windowId,
  );
/**
 * An omitted windowId arrives as undefined, for which terminalsOf takes its default of 3.
 */
const untilOpenHostsAre = (page: Page, labels: string[], windowId?: number) =>
  untilEqual(async () => (await terminalsOf(page, windowId)).map(({ host }) => host.label), labels);

test("a quick-connect line reaches the shell and stores no host", needsRoot("to make a user"), async (t) => {
  const user = makeTestUser(t);
  const sshd = await startSshd(t, ["PasswordAuthentication yes", "PrintMotd no"]);
  const page = await (await startProgram(t)).window(3);
  await page.getByPlaceholder("Type IP or Hostname").waitFor();
  await trustServer(page, sshd);

  await page.keyboard.press("Control+Shift+F");
  // "ssh" alone names no address, so Enter must leave the line in place and open nothing.
  await page.keyboard.type("ssh\n");
  assert.equal(await hostSearch(page).inputValue(), "ssh");
  assert.ok(await page.getByRole("button", { name: "Connect", exact: true }).isDisabled());
  // Begins with a space because it continues the "ssh" that is still in the field.
  await page.keyboard.type(` ${user.name}@127.0.0.1 -p ${sshd.port}\n`);
  await answer(page, "Password:", user.password);
  await untilConnected(page);
  assert.equal(await runInTerminal(page, "whoami"), user.name);
  assert.equal(await tabsOf(page).count(), 1);
  // The connection works from a record that exists only for its terminal.
  assert.deepEqual(await storedHosts(page), []);
  await page.keyboard.press("Control+1");
  assert.equal(await hostSearch(page).inputValue(), "", "the line does not hide the hosts as a search");
});

test("a line in the search leads to the host that it names, and asks where there are several", async (t) => {
  const page = await (await startProgram(t)).window(3);
  // The entries overlap: "two" is also a part of "web two", and the address of "next" begins with
  // that of "web one".
  for (const [label, address] of [
    ["Blog", "192.0.2.1"],
    ["web one", "192.0.2.2"],
    ["web two", "192.0.2.3"],
    ["two", "192.0.2.4"],
    ["next", "192.0.2.20"],
  ])
    await saveRecord(page, "SAVE_HOST", { host: new Host({ label, address }) });
  await card(page, "Blog").waitFor();
  let count = 0;
  // Types a line, waits for exactly one more terminal, and tells whether its host is a stored one
  // and which address it has. The count runs on across calls, so a line that opened nothing, or
  // two terminals, fails here.
  const openedBy = async (line: string, { field = "Control+Shift+F", keys = ["Enter"] } = {}) => {
    await page.keyboard.press(field);
    await page.keyboard.type(line);
    for (const key of keys) await page.keyboard.press(key);
    count++;
    await untilEqual(async () => (await terminalsOf(page)).length, count);
    // Read only after the count has risen, or this would still be the terminal of the call before.
    const { host } = (await terminalsOf(page)).at(-1)!;
    await showHosts(page);
    return [host.local_id !== null, host.address];
  };
  assert.deepEqual(await openedBy("blo"), [true, "192.0.2.1"]);
  assert.deepEqual(await openedBy("192.0.2.3"), [true, "192.0.2.3"]);
  // The leading "ssh " makes the line an address, so it is not matched as a search for "Blog". No
  // saved host fits the whole line, and a new one is made for "blog".
  assert.deepEqual(await openedBy("ssh blog"), [false, "blog"]);
  assert.deepEqual(await openedBy("unknown"), [false, "unknown"]);
  // Two hosts match and neither is named exactly "web". The first Enter therefore only moves into
  // the list, and the second opens the entry it lands on.
  assert.deepEqual(await openedBy("web", { keys: ["Enter", "Enter"] }), [true, "192.0.2.2"]);
  // Other hosts have it in their names, too.
  assert.deepEqual(await openedBy("Two"), [true, "192.0.2.4"]);
  // The field behind the other shortcut must settle on the same host as the search does.
  assert.deepEqual(await openedBy("Two", { field: "Control+K" }), [true, "192.0.2.4"]);
  assert.deepEqual(await openedBy("192.0.2.2", { field: "Control+K" }), [true, "192.0.2.2"]);
});

test("the first host is made and reached by keyboard alone", needsRoot("to make a user"), async (t) => {
  const user = makeTestUser(t);
  const sshd = await startSshd(t, ["PasswordAuthentication yes", "PrintMotd no"]);
  const program = await startProgram(t);
  const page = await program.window(3);
  const { keyboard } = page;
  // Nothing is clicked in this test, so the form must have taken the focus by itself.
  await page.locator("[name=hostAddress]:focus").waitFor();
  await trustServer(page, sshd);

  // A line that names no address opens the panel, and stores nothing.
  await keyboard.type("ssh\n");
  await field(page, "IP or Hostname").and(page.locator(":focus")).waitFor();
  await keyboard.press("Escape");
  // Keys go to whatever has the focus, so the next line may be typed only once the form has it
  // back.
  await page.locator("[name=hostAddress]:focus").waitFor();
  assert.deepEqual(await storedHosts(page), []);

  await keyboard.type(`${user.name}@127.0.0.1 -p ${sshd.port}\n`);
  const password = field(page, "Password");
  await password.waitFor();
  // The number of Tab stops before the field is not fixed here. The limit makes an unreachable
  // field fail instead of looping for ever.
  for (let stops = 0; (await password.and(page.locator(":focus")).count()) === 0; stops++) {
    assert.ok(stops < 50, "Tab never reaches the password");
    await keyboard.press("Tab");
  }
  await keyboard.type(user.password);
  // No save button is pressed: typing alone must bring the value into the store.
  await untilEqual(async () => (await storedHosts(page))[0]?.ssh_config?.identity?.password, user.password);
  await untilSaved(page);
  await keyboard.press("Escape");
  await panel(page).waitFor({ state: "detached" });

  const group = await saveRecord<GroupFields>(page, "SAVE_GROUP", new Group({ label: "lab" }));
  // Spreading the stored record keeps its identity, so this moves the host into the group instead
  // of adding a second one. The group has to be saved first to be referred to.
  await saveRecord(page, "SAVE_HOST", { host: { ...(await storedHosts(page))[0], group } });
  await card(page, "lab").getByText("1 Host").waitFor();
  // The first round finds the group and opens it. The second finds the host inside it and
  // connects.
  for (const search of ["lab", "127"]) {
    await keyboard.press("Control+Shift+F");
    await keyboard.type(search);
    await keyboard.press("ArrowDown");
    await keyboard.press("Enter");
  }
  await untilConnected(page);
  assert.equal(await runInTerminal(page, "whoami"), user.name);

  await showHosts(page);
  // Unlike a quick-connect line, a search that was used to reach the list is still there on
  // return.
  assert.equal(await hostSearch(page).inputValue(), "127");
  await page.getByRole("navigation", { name: "Path" }).getByText("lab").waitFor();

  // The first program must have ended before another opens the same user data. What the second one
  // shows was read back from there.
  await program.quit();
  const again = await (await startProgram(t, { userDataPath: program.userDataPath })).window(3);
  await card(again, "127.0.0.1").waitFor();
  const [host, ...others] = await storedHosts(again);
  // Neither the rejected "ssh" line nor the move into the group may have left another host.
  assert.deepEqual(others, []);
  assert.partialDeepStrictEqual(host, {
    ssh_config: { port: sshd.port, identity: { username: user.name, password: user.password } },
  });
});

test("a selection connects to each of its hosts once", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  const { sshd, saveHost } = await startServerWithKey(t, page);
  await trustServer(page, sshd);
  const group = await saveRecord<GroupFields>(page, "SAVE_GROUP", new Group({ label: "fleet" }));
  await saveRecord(page, "SAVE_GROUP", new Group({ label: "empty" }));
  for (const label of ["a", "b"]) {
    await saveRecord(page, "SAVE_HOST", { host: { ...(await saveHost(label)), group } });
  }
  await saveHost("c");
  // The plain click starts a new selection and the Control clicks add to it, so one call does not
  // build on the last.
  const select = async (first: string, ...others: string[]) => {
    await showHosts(page);
    await card(page, first).click();
    for (const label of others) await card(page, label).click({ modifiers: ["Control"] });
  };

  await t.test("in tabs", async () => {
    // The group holds a and b, so b is chosen twice but must open once.
    await select("fleet", "b", "c");
    await page.keyboard.press("Enter");
    await untilOpenHostsAre(page, ["a", "b", "c"]);
    await untilConnected(page);
  });

  await t.test("in a new window, while Alt is held", async () => {
    await select("fleet", "a");
    await card(page, "a").click({ button: "right" });
    await page.getByRole("menu").waitFor();
    // Pressed while the menu is already open, which has to rename its entries in place.
    await page.keyboard.down("Alt");
    await page.getByRole("menuitem", { name: "Quick Connect in a new window" }).click();
    await page.keyboard.up("Alt");
    const other = await program.window(4);
    await untilOpenHostsAre(other, ["a", "b"], 4);
    await untilConnected(other);
    await other.close();
    // Closing the window must also remove its terminals from the store, as seen from the window
    // that remains.
    await untilOpenHostsAre(page, [], 4);
  });

  await t.test("in a new workspace, and in an open one", async () => {
    await select("a", "b");
    await chooseInCardMenu(page, "a", "Add to Workspace", "New Workspace");
    await untilEqual(() => panesOf(page).count(), 2);
    await select("c");
    // "Workspace" is the entry of the tab that the step before opened. Its two panes become three.
    await chooseInCardMenu(page, "c", "Add to Workspace", "Workspace");
    await untilEqual(() => panesOf(page).count(), 3);
    await untilConnected(page);
  });

  await t.test("by a menu that offers what fits it", async () => {
    // Has no SSH settings, and its menu below lacks "Copy Link".
    const telnetOnly = new Host({ address: "switch", telnet_config: {} });
    await saveRecord(page, "SAVE_HOST", { host: telnetOnly });
    await select("c");
    const ofHosts = ["Quick Connect", "Connect", "Add to Workspace"];
    // Parentheses mark disabled entries: a group without hosts has nothing to connect to. A group
    // also lacks "Add to Workspace", which is for hosts alone.
    const cases = {
      c: [...ofHosts, "Edit Host Details", "Collaborate", "Duplicate", "Copy Link", "Remove"],
      switch: [...ofHosts, "Edit Host Details", "Collaborate", "Duplicate", "Remove"],
      empty: ["(Quick Connect)", "(Connect)", "Edit Group Details", "Collaborate", "Remove"],
    };
    for (const [label, entries] of Object.entries(cases)) {
      assert.deepEqual(await cardMenuEntries(page, label), entries);
    }
    // With c beside it, the empty group no longer disables connecting. It still hides "Add to
    // Workspace", because a group is among the chosen.
    await select("empty", "c");
    assert.deepEqual(await cardMenuEntries(page, "c"), ["Quick Connect", "Connect", "Collaborate", "Remove"]);
    await select("a", "c");
    // The menu opened on one card acts on the whole selection, so both hosts get a copy.
    await chooseInCardMenu(page, "c", "Duplicate");
    await card(page, "a (1)").waitFor();
    await card(page, "c (1)").waitFor();
  });

  await t.test("with what was typed into the panel a moment ago", async () => {
    await editRecord(page, "b");
    // The menu is used without waiting for a save, so the copy gets the label "x" only if the form
    // is saved before the records are read.
    await field(page, "Label").fill("x");
    await chooseInCardMenu(page, "x", "Duplicate");
    await card(page, "x (1)").waitFor();
    await field(page, "Label").fill("y");
    await chooseInCardMenu(page, "y", "Quick Connect");
    // The newest terminal must carry "y". A host read before the save would still be called "x".
    await untilEqual(async () => (await terminalsOf(page)).at(-1)?.host.label, "y");
  });
});

test("a copied link opens the same connection in another program", async (t) => {
  const service = await startTestCloud(t);
  // The characters &, #, +, % and the space have meanings of their own in a link, so the label
  // arrives whole only if it is encoded and decoded correctly.
  const label = "a&b #1 + 100%";
  const sender = await startProgram(t, { env: { BACKEND_URL: service.address } });
  const page = await sender.window(3);
  // The account must be signed in before the link is asked for.
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  const ssh_config = { port: 1, identity: { is_visible: false, username: "kim", password: "hunter2" } };
  const host = await saveRecord<HostFields>(page, "SAVE_HOST", {
    host: new Host({ label, address: "127.0.0.1", ssh_config }),
  });

  const hint = page.getByLabel(/^Share host details/);
  await card(page, label).click({ button: "right" });
  await hint.waitFor();
  await page.getByRole("menuitem", { name: "Copy Link" }).click();
  const readClipboard = () => page.evaluate(() => navigator.clipboard.readText());
  // The clipboard is filled some time after the click, so it is read until the link is there.
  await untilEqual(async () => (await readClipboard()).includes("/host-sharing#"), true);
  const link = await readClipboard();
  // The link may carry the user name but not the password.
  assert.doesNotMatch(link, /hunter2/);
  await card(page, label).click({ button: "right" });
  // The count below does not wait. Without an open menu it would be 0 in any case and prove
  // nothing about the hint.
  await page.getByRole("menuitem", { name: "Copy Link" }).waitFor();
  assert.equal(await hint.count(), 0);
  await sender.quit();

  const site = await openPage(t);
  await site.goto(link);
  const inspector = await site.context().newCDPSession(site);
  await inspector.send("Page.enable");
  // Listening starts before the click, or the event could be missed. The request itself is caught
  // because the target is the program's own scheme, which the browser cannot show as a page.
  const opened = new Promise<string>((resolve) =>
    inspector.on("Page.frameRequestedNavigation", ({ url }) => resolve(url)),
  );
  await site.getByRole("button", { name: "Open in Vellmar" }).dispatchEvent("click");

  // The link reaches the program as a start argument, and a connection must follow without further
  // input.
  const receiver = await startProgram(t, { args: [await opened] });
  const other = await receiver.window(3);
  await untilOpenHostsAre(other, [label]);
  // A null local_id shows that the shared host was opened without being stored.
  assert.partialDeepStrictEqual((await terminalsOf(other))[0]!.host, {
    local_id: null,
    address: "127.0.0.1",
    ssh_config: { port: 1, identity: { username: "kim" } },
  });

  await t.test("and a link that names a stored host cannot change where that connects", async () => {
    // Put directly into the store under id 7, so that the first link below finds a record and the
    // second, with id 8, does not.
    await dispatchAll(other, [updateEntities({ hosts: [{ ...host, label: "stored", id: 7 }] })]);
    await receiver.startAgain(["vellmar://app/host-sharing#ip=127.0.0.2&port=2&id=7"]);
    await receiver.startAgain(["vellmar://app/host-sharing#ip=127.0.0.2&label=stranger&id=8&os=constructor"]);
    // The first link has no label of its own, so "stored" can come only from the record.
    await untilOpenHostsAre(other, [label, "stored", "stranger"]);
    const [, stored, stranger] = await terminalsOf(other);
    // The link asked for port 2 and another address, but the values of the stored record are used.
    assert.partialDeepStrictEqual(stored!.host, { address: "127.0.0.1", ssh_config: { port: 1 } });
    assert.equal(stranger!.host.ssh_config?.identity, null);
    // Every plain object inherits a property called "constructor", so a careless table lookup for
    // that os value would find something that is no entry. The connection must still be drawn.
    await other.getByRole("region", { name: "Connection" }).getByText("stranger").first().waitFor();
  });
});
