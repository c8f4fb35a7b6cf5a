/*
 * Runs the program with Playwright against real SSH servers, and checks both the stored records
 * and the server that a shell ends up on. The tests put their records in place through the store,
 * edit them in the panel as a user would, and wait for the save before they read the store or
 * press Connect. Where no such wait stands before a connection, the handling of fresh input is
 * itself under test. Ports tell the servers apart, since they all listen on the same address.
 */
import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { connect } from "node:net";
import { type TestContext, test } from "node:test";
import type { Page } from "playwright-core";
import { Group, type GroupFields } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { Identity, type IdentityFields } from "#shared/records/identity.ts";
import { placedIn, teamActions } from "#shared/vaults/test-team.ts";
import { connectionFlow, openHosts, saveRecord } from "#testing/connection-flow.ts";
import { dispatchAll, field, panel, storedHosts, untilSaved } from "#testing/forms.ts";
import { freePort } from "#testing/free-port.ts";
import { editRecord, saveSlidForm, slidForm, sshSection } from "#testing/host-forms.ts";
import { keepPicture } from "#testing/keychain.ts";
import { walkTo } from "#testing/lists.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { startProgram } from "#testing/program.ts";
import { saveHostAt, startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { ownUserName } from "#testing/ssh-connection.ts";
import { makeTestUser, startSshd } from "#testing/sshd.ts";
import { closeTabByButton, tabOf, untilEqual } from "#testing/tab-bar.ts";
import { runInTerminal, untilConnected, untilTerminalSays } from "#testing/terminal-tabs.ts";

/**
 * Hands out the page only when its store says authorized, so no test dispatches anything before
 * that.
 */
async function start(t: TestContext): Promise<Page> {
  const page = await (await startProgram(t)).window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  return page;
}

/**
 * The extra lines go into the server's configuration. Each call starts a server of its own, with
 * its own key and its own saveHost.
 */
async function trustedServer(t: TestContext, page: Page, config?: string[]) {
  const server = await startServerWithKey(t, page, config);
  await trustServer(page, server.sshd);
  return server;
}

/**
 * Labels must be unique within a test, as the first match wins. A missing label gives undefined
 * despite the assertion, and the caller fails on it.
 */
const storedHost = async (page: Page, label: string) =>
  (await storedHosts(page)).find((host) => host.label === label)!;
const portBox = (page: Page) => panel(page).getByLabel("SSH port");
/**
 * Without exact, the name would also match as a part of longer button names.
 */
const button = (page: Page, name: string) => panel(page).getByRole("button", { name, exact: true });

async function serverPortOfShell(page: Page): Promise<number> {
  await untilConnected(page);
  return Number((await runInTerminal(page, "echo $SSH_CONNECTION")).split(" ").at(-1));
}

async function closeTerminal(page: Page, title: string): Promise<void> {
  await closeTabByButton(tabOf(page, title));
  // The next connection may open a tab with the same title, so the old one has to be gone first.
  await tabOf(page, title).waitFor({ state: "detached" });
}

test(
  "a host typed into the panel logs in with its password on Enter",
  needsRoot("to make a user"),
  async (t) => {
    const page = await start(t);
    const user = makeTestUser(t);
    const sshd = await startSshd(t);
    await trustServer(page, sshd);
    await dispatchAll(page, [{ type: "OPEN_HOST_FORM", payload: {}, meta: { scope: "local" } }]);
    // The spaces around the address are deliberate: the stored address at the end has none.
    await field(page, "IP or Hostname").fill(" 127.0.0.1 ");
    // Right after typing, the form is not saved yet, and Connect has to wait for that.
    assert.ok(await button(page, "Connect").isDisabled());
    await panel(page).getByLabel("IP Version").click();
    await page.getByRole("menuitemradio", { name: "IPv4" }).click();
    // Typed key by key, the x must be refused while the digits stay, or the login below would go
    // to no valid port.
    await portBox(page).pressSequentially(`x${sshd.port}`);
    // Text in the field is not a tag yet. This word is given up, and the stored host ends up with
    // prod alone.
    await panel(page).getByLabel("Tags").fill("typo");
    // This closes the list, and not the form.
    await page.keyboard.press("Escape");
    await panel(page).getByLabel("Tags").fill("prod");
    await page.getByText("Create Tag prod").click();
    await field(page, "Username").fill(user.name);
    await field(page, "Password").fill(user.password);
    // Enter is ignored while the form is unsaved, so the save must come first. The focus is still
    // in the password, one of the fields in which Enter connects.
    await untilSaved(page);
    await page.keyboard.press("Enter");
    await untilConnected(page);
    assert.equal(await runInTerminal(page, "whoami"), user.name);
    const hosts = await storedHosts(page);
    assert.deepEqual(
      hosts.map(({ address, ip_version, tags }) => [address, ip_version, tags]),
      [["127.0.0.1", "IPv4", ["prod"]]],
    );
  },
);

test("a group's port and identity are placeholders two levels below, and an own port wins until it is emptied", async (t) => {
  const page = await start(t);
  const { sshd, key, saveHost } = await trustedServer(t, page);
  // This server accepts the public key of the first one's user key, so the same identity can log
  // in to both and the port alone decides where the shell opens.
  const other = await startSshd(t, [`AuthorizedKeysFile ${key.file}.pub`]);
  await trustServer(page, other);
  // The donor host serves only to obtain a stored key that the keychain identity can refer to.
  const { ssh_key } = (await saveHost("donor")).ssh_config!.identity!;
  const keychainIdentity = new Identity({ label: "ops", is_visible: true, username: ownUserName, ssh_key });
  await saveRecord<IdentityFields>(page, "SET_IDENTITY", keychainIdentity);
  const top = await saveRecord<GroupFields>(page, "SAVE_GROUP", new Group({ label: "top", ssh_config: {} }));
  // This middle group gets no SSH settings, so what the host shows must come from top, two levels
  // up.
  const group = await saveRecord<GroupFields>(
    page,
    "SAVE_GROUP",
    new Group({ label: "below", parent_group: top }),
  );
  await saveRecord(page, "SAVE_HOST", {
    host: new Host({ label: "deep", address: "127.0.0.1", group, ssh_config: {} }),
  });

  await editRecord(page, "top");
  // The letter occurs in both "top" and "below", yet neither is offered: a group cannot become the
  // child of itself or of its own subgroup.
  await field(page, "Parent Group").fill("o");
  // The list is found by the id that the field names in aria-controls. The attribute selector also
  // copes with ids whose characters would need escaping after a #.
  const parents = page.locator(`[id="${await field(page, "Parent Group").getAttribute("aria-controls")}"]`);
  await parents.getByRole("option").first().waitFor();
  assert.deepEqual(await parents.getByRole("option").allTextContents(), ["Create Group o"], "no own subtree");
  await portBox(page).fill(String(sshd.port));
  // Capitals must still find "ops", and Enter then picks the suggested identity.
  await field(page, "Username").fill("OP");
  await page.getByRole("listbox", { name: "Identities" }).getByText("ops").waitFor();
  await page.keyboard.press("Enter");
  await untilSaved(page);

  await editRecord(page, "deep");
  const identityField = panel(page).getByLabel("Identity field", { exact: true });
  for (const [input, placeholder] of [
    [portBox(page), String(sshd.port)],
    [identityField, "ops"],
  ] as const) {
    // An empty value beside a filled placeholder shows that the setting is inherited and not
    // copied into the host.
    assert.deepEqual([await input.inputValue(), await input.getAttribute("placeholder")], ["", placeholder]);
  }
  // First the host's own port leads to the other server. Then the field is emptied, and the same
  // host lands on the port of top again.
  for (const [typed, port] of [
    [String(other.port), other.port],
    ["", sshd.port],
  ] as const) {
    await portBox(page).fill(typed);
    await untilSaved(page);
    await button(page, "Connect").click();
    assert.equal(await serverPortOfShell(page), port);
    await closeTerminal(page, "deep");
  }
  const { ssh_config } = await storedHost(page, "deep");
  // Emptying the port leaves null in the record and no leftover text, and the inherited identity
  // was never written to the host.
  assert.deepEqual([ssh_config?.port, ssh_config?.identity], [null, null]);
});

/**
 * Needs the microsocks program on the machine. The log grows while the proxy runs, so it is
 * returned as a function that reads its current text.
 */
async function startSocksProxy(t: TestContext, username: string, password: string) {
  const port = await freePort();
  const proxy = spawn("microsocks", ["-i", "127.0.0.1", "-p", String(port), "-u", username, "-P", password]);
  t.after(() => proxy.kill());
  let log = "";
  proxy.stderr.on("data", (data) => (log += data));
  // A refused connection emits an error, which makes once reject and gives false. An accepted one
  // is closed at once and gives true, so this can be asked repeatedly until the proxy is up.
  const isListening = () => {
    const socket = connect(port, "127.0.0.1");
    return once(socket, "connect").then(
      () => Boolean(socket.destroy()),
      () => false,
    );
  };
  await untilEqual(isListening, true);
  return { port, log: () => log };
}

test("jump hosts, a proxy, a variable and a startup command set in the editors reach the connection", async (t) => {
  const page = await start(t);
  // At this level sshd logs where a forwarded connection leads, which the end of the test looks
  // for.
  const debug = ["LogLevel DEBUG1"];
  const [first, second] = [await trustedServer(t, page, debug), await trustedServer(t, page, debug)];
  // sshd drops variables from the client unless its configuration accepts them by name.
  const target = await trustedServer(t, page, ["AcceptEnv STAGE"]);
  await first.saveHost("first");
  await second.saveHost("second");
  await target.saveHost("target");
  const proxy = await startSocksProxy(t, "gate", "open sesame");

  await editRecord(page, "target");
  await button(page, "Show more").click();
  await sshSection(page).getByLabel("Host Chaining", { exact: true }).click();
  // The target itself is not offered, which leaves two hosts, and then one after "second" is
  // taken. "first" is added last but is the first hop, as the logs at the end confirm.
  for (const [label, offered] of [
    ["second", 2],
    ["first", 1],
  ] as const) {
    await slidForm(page, "Edit Chain").getByRole("button", { name: "Add a Host" }).click();
    const hosts = slidForm(page, "Select Host").getByRole("listbox");
    await untilEqual(() => hosts.getByRole("option").count(), offered);
    // The search field must have the focus by itself, because the typing below goes to whatever is
    // focused.
    await slidForm(page, "Select Host").getByPlaceholder("Search").and(page.locator(":focus")).waitFor();
    // One host is picked by searching and the other with the arrow keys, so both ways are covered.
    if (label === "second") await page.keyboard.type(label);
    else {
      await page.keyboard.press("ArrowDown");
      await walkTo(hosts, label);
    }
    await page.keyboard.press("Enter");
    await slidForm(page, "Select Host").waitFor({ state: "detached" });
  }
  await saveSlidForm(page, "Edit Chain");

  await sshSection(page).getByLabel("Proxy", { exact: true }).click();
  const proxyForm = slidForm(page, "New Proxy");
  await proxyForm.getByLabel("Hostname").fill("127.0.0.1");
  await proxyForm.getByRole("combobox").click();
  await page.getByRole("menuitemradio", { name: "SOCKS5" }).click();
  // Choosing SOCKS5 fills in its usual port, which is then replaced by that of the running proxy.
  assert.equal(await proxyForm.getByLabel("Port").inputValue(), "1080");
  await proxyForm.getByLabel("Port").fill(String(proxy.port));
  await proxyForm.getByPlaceholder("Username").fill("gate");
  await proxyForm.getByPlaceholder("Password").fill("open sesame");
  await saveSlidForm(page, "New Proxy");

  await sshSection(page).getByLabel("Environment Variable").click();
  const variables = slidForm(page, "Environment Variables");
  // An equals sign would end the name in an assignment, so such a name must not be saved.
  await variables.getByPlaceholder("Variable").fill("STAGE=");
  assert.ok(await variables.getByRole("button", { name: "Save" }).isDisabled());
  await variables.getByPlaceholder("Variable").fill("STAGE");
  await variables.getByPlaceholder("Value").fill("blue");
  await saveSlidForm(page, "Environment Variables");

  // The remote shell puts in the value, so the output "started-blue" proves that both the variable
  // and the command arrived.
  await field(page, "Startup snippet").fill("echo started-$STAGE");
  await page.keyboard.press("Enter");
  await untilEqual(async () => Boolean((await storedHost(page, "target")).ssh_config?.startup_snippet), true);
  await button(page, "Connect").click();
  await untilTerminalSays(page, "started-blue");

  // A host's proxy is the last step before that host, so the chain leads to the proxy.
  await first.sshd.logs((line) => line.includes(`target 127.0.0.1 port ${second.sshd.port}`));
  await second.sshd.logs((line) => line.includes(`target 127.0.0.1 port ${proxy.port}`));
  // The whole path is now shown: first leads to second, second to the proxy, and the proxy to the
  // target.
  assert.match(proxy.log(), new RegExp(`connected to 127.0.0.1:${target.sshd.port}`));
});

test("a shared port moves into the suggested group, except for the unlinked host", async (t) => {
  const page = await start(t);
  const { sshd, saveHost } = await trustedServer(t, page);
  // Each has a login of its own, or the suggestion of an identity would take the place of this one.
  const { ssh_key } = (await saveHost("one")).ssh_config!.identity!;
  for (const label of ["two", "three"]) {
    await saveHostAt(page, label, sshd.port, { username: ownUserName, password: label, ssh_key });
  }

  await editRecord(page, "one");
  await sshSection(page).getByText("3 hosts reuse this port.").waitFor();
  // The suggestion below the port must not catch the Tab, which has to lead on to the username.
  await panel(page).getByLabel("SSH port").press("Tab");
  await panel(page).locator("[name=username]:focus").waitFor();
  const groupForm = slidForm(page, "New Group");
  const cloudCard = groupForm.getByText("Cloud Sync");
  await field(page, "Parent Group").fill("other");
  await page.getByRole("option", { name: "Create Group other" }).click();
  // An ordinary new group shows this card. Seeing it here gives meaning to the later check that
  // the suggested group lacks it.
  await cloudCard.waitFor();
  await page.keyboard.press("Escape");
  await groupForm.waitFor({ state: "detached" });
  // Enter picks no other group there, since the list stays closed.
  const parentGroup = field(page, "Parent Group").and(page.locator(":focus"));
  assert.equal(await parentGroup.getAttribute("aria-expanded"), "false");

  await button(page, "Create a group").click();
  await groupForm.getByPlaceholder("Label").fill("fleet");
  // Unlinking takes "three" out of the group that is about to be made, so it should keep its own
  // port.
  await groupForm.getByRole("listitem").filter({ hasText: "three" }).getByLabel("Unlink host icon").click();
  assert.equal(await cloudCard.count(), 0, "the suggested group takes over nothing but the settings");
  await saveSlidForm(page, "New Group");
  await untilSaved(page);

  const hosts = await Promise.all(["one", "two", "three"].map((label) => storedHost(page, label)));
  // The first two hosts have given up their port to the group, while "three" has no group and
  // still holds the port itself.
  assert.deepEqual(
    hosts.map(({ group, ssh_config }) => [group?.ssh_config?.port, ssh_config?.port]),
    [
      [sshd.port, null],
      [sshd.port, null],
      [undefined, sshd.port],
    ],
  );
  // All three must still reach the same server, two through the inherited port and one through its
  // own.
  for (const host of hosts) {
    await openHosts(page, host);
    await tabOf(page, host.label).waitFor();
    assert.equal(await serverPortOfShell(page), sshd.port);
    await closeTerminal(page, host.label);
  }
});

test("Start over uses what was corrected a moment ago beside the failed connection", async (t) => {
  const page = await start(t);
  const { sshd, saveHost } = await trustedServer(t, page);
  const { ssh_key } = (await saveHost("donor")).ssh_config!.identity!;
  // Nothing listens on the free port, so this connection fails and offers its host for editing.
  await openHosts(page, await saveHostAt(page, "typo", await freePort(), { username: ownUserName, ssh_key }));
  const editHost = connectionFlow(page).getByRole("button", { name: "Edit host" });
  const form = page.getByRole("form", { name: "Host Details" });
  await editHost.click();
  await form.waitFor();
  // It closes the form, and not the connection behind it.
  await page.keyboard.press("Escape");
  // The closed form stays in the document inside an inert element, so waiting for it to be
  // detached would never end.
  await page.locator("[inert] form[aria-label='Host Details']").waitFor({ state: "attached" });
  await editHost.click();
  await form.getByPlaceholder("Label", { exact: true }).fill("corrected");
  await form.getByLabel("SSH port").fill(String(sshd.port));
  // There is deliberately no wait for the save: the new port must be used even when the click
  // follows the typing directly.
  await connectionFlow(page).getByRole("button", { name: "Start over" }).click();
  assert.equal(await serverPortOfShell(page), sshd.port);
  assert.equal((await storedHost(page, "corrected")).ssh_config?.port, sshd.port);
  await tabOf(page, "corrected").waitFor();
});

test("a host that is not stored is corrected for its connection alone", async (t) => {
  const page = await start(t);
  const { sshd, saveHost } = await trustedServer(t, page);
  const { ssh_key } = (await saveHost("donor")).ssh_config!.identity!;
  const ssh_config = { port: await freePort(), identity: { username: ownUserName, ssh_key } };
  // The host travels as plain fields inside the connection, so no record of it exists in the
  // store.
  await page.evaluate(
    (payload) => storeForUi.store.dispatch({ type: "OPEN_CONNECTIONS_IN_EXISTED_WINDOW", payload } as never),
    {
      windowId: 3,
      connections: [{ connection: { protocol: "ssh", host: { address: "127.0.0.1", ssh_config } } }],
    },
  );
  await connectionFlow(page).getByRole("button", { name: "Edit host" }).click();
  const form = page.getByRole("form", { name: "Host Details" });
  await form.getByPlaceholder("Label", { exact: true }).fill("corrected");
  await form.getByLabel("SSH port").fill(String(sshd.port));
  // Here the form has a Start over button of its own, in the place where a stored host's panel has
  // Connect.
  await form.getByRole("button", { name: "Start over" }).click();
  assert.equal(await serverPortOfShell(page), sshd.port);
  await tabOf(page, "corrected").waitFor();
  // The correction reached the tab and the connection, but it must not have created a host.
  assert.deepEqual(
    (await storedHosts(page)).map(({ label }) => label),
    ["donor"],
  );
});

test("a viewer can change nothing of a team's host but their own credentials, which stay personal until an editor is told", async (t) => {
  const page = await start(t);
  // The two team hosts differ in nothing but their label and whether their credentials are shared.
  const modes = { own: "no_credentials_sharing", shared: "credentials_sharing" } as const;
  for (const [label, credentials_mode] of Object.entries(modes)) {
    const host = new Host({ label, address: "a.example", ssh_config: {}, credentials_mode, ...placedIn(1) });
    await saveRecord(page, "SAVE_HOST", { host });
  }
  // What is typed while the right to edit goes is not dropped without a word, though a part of it can still be saved.
  await dispatchAll(page, teamActions({ Team: "Editor" }));
  await editRecord(page, "own");
  await panel(page).getByLabel("SSH port").press("Tab");
  await field(page, "Username").and(page.locator(":focus")).waitFor();
  await field(page, "Username").fill("me");
  // Two kinds of input are pending now: a username that a viewer may still save, and a label that
  // belongs to the team's record.
  await field(page, "Label").fill("renamed");
  await dispatchAll(page, teamActions({ Team: "Member" }));
  // The first attempt to close brings up the notice. Only the second leads to the question whether
  // to discard.
  await button(page, "close-form").click();
  await panel(page).getByText("You may only view this vault now.").waitFor();
  await button(page, "close-form").click();
  await page.getByRole("button", { name: "Discard changes" }).click();
  await panel(page).waitFor({ state: "detached" });

  // Lists the inputs that can still be edited by name, so that one enabled by mistake shows up in
  // the comparison.
  const enabledFields = () =>
    panel(page)
      .locator("input:enabled")
      .evaluateAll((inputs) => inputs.map((input) => input.getAttribute("name")));

  await editRecord(page, "shared");
  assert.deepEqual(await enabledFields(), []);
  await editRecord(page, "own");
  assert.deepEqual(await enabledFields(), ["username", "password"]);
  // Kept to compare its time of change after the password is saved: the viewer's own credentials
  // must not touch the host's record.
  const before = await storedHost(page, "own");
  await field(page, "Password").fill("mine");
  await untilSaved(page);
  const { ssh_config, local_updated_at } = await storedHost(page, "own");
  const { password, is_shared, encrypted_with } = ssh_config!.identity!;
  assert.deepEqual([password, is_shared, encrypted_with], ["mine", false, null]);
  assert.deepEqual(local_updated_at, before.local_updated_at, "the team's record is not written");

  await button(page, "Three dots button").click();
  // A viewer gets neither Duplicate nor Remove, nor the items for sharing and for adding a
  // protocol.
  assert.deepEqual(await page.getByRole("menuitem").allTextContents(), ["Connect"]);
  await page.keyboard.press("Escape");

  await dispatchAll(page, teamActions({ Team: "Editor" }));
  const sharing = page.getByRole("menuitem", { name: /shared credentials/ });
  const note = sharing.getByText("This shares your saved password with everybody in Team vault.");
  await button(page, "Personal").click();
  // The note warns while a password is saved that is still personal. After the switch to shared
  // credentials it has nothing left to announce and must be gone.
  await note.waitFor();
  await keepPicture(page, "credentials-from");
  await sharing.click();
  await untilSaved(page);
  assert.equal((await storedHost(page, "own")).ssh_config!.identity!.is_shared, true);
  await button(page, "Team").click();
  await sharing.waitFor();
  assert.equal(await note.count(), 0);
});

test("a group that is made for a team's host gives its credentials to whoever gets the host's", async (t) => {
  const page = await start(t);
  await dispatchAll(page, teamActions({ Team: "Editor" }));
  // Both modes are tried, because a fixed default for new groups would satisfy one of them by
  // chance.
  for (const credentials_mode of ["credentials_sharing", "no_credentials_sharing"] as const) {
    const host = new Host({
      label: credentials_mode,
      address: "a.example",
      credentials_mode,
      ...placedIn(1),
    });
    await saveRecord(page, "SAVE_HOST", { host });
    await editRecord(page, host.label);
    await field(page, "Parent Group").fill(`of ${host.label}`);
    await page.getByRole("option", { name: /^Create Group/ }).click();
    await saveSlidForm(page, "New Group");
    await untilSaved(page);
    const { group } = await storedHost(page, host.label);
    // The group takes its mode from the host around its form. Otherwise its credentials could
    // reach other people than the host's do.
    assert.equal(group?.credentials_mode, credentials_mode);
  }
});
