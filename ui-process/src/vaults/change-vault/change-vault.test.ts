import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { type TestContext, test } from "node:test";
import type { Page } from "playwright-core";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { Identity } from "#shared/records/identity.ts";
import { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { SnippetsPackage } from "#shared/records/snippets-package.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { openTab } from "#shared/state/navigation.ts";
import { openHosts } from "#testing/connection-flow.ts";
import { backgroundPid, dispatchAll, expectAction, panel, storedHosts, untilSaved } from "#testing/forms.ts";
import { cardMenuEntries, chooseInCardMenu, dragCard, dropCard, showHosts } from "#testing/hosts-screen.ts";
import { keepPicture, shownField } from "#testing/keychain.ts";
import { card } from "#testing/lists.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { trustServer } from "#testing/saved-host.ts";
import { makeSshKey, makeTestUser, startSshd } from "#testing/sshd.ts";
import { startTeam, Teammate } from "#testing/team.ts";
import { startProgramOf } from "#testing/team-program.ts";
import { untilConnected, untilTerminalSays } from "#testing/terminal-tabs.ts";
import { startDevice } from "../../../../background-process/src/account/test-program.ts";
import { startTestCloud } from "../../../../background-process/src/api/test-cloud.ts";
import { dump } from "../../../../background-process/src/vaults/test-rows.ts";

const wizard = (page: Page) => page.getByRole("dialog", { name: "Change vault" });
const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).click();

const rowsOf = ({ store }: Teammate, name: string) => dump(store).filter((row) => row.name === name);

const untilInVault = (page: Page, label: string, isShared: boolean) =>
  page.waitForFunction(
    ([label, isShared]) =>
      storeForUi.store
        .getState()
        .entities.hosts.some((host) => host.label === label && host.is_shared === isShared),
    [label, isShared],
  );

/** The startup snippet's output proves the login, and that the snippet has come along. */
async function connect(page: Page, label: string): Promise<void> {
  const count = () => page.evaluate(() => Object.keys(storeForUi.store.getState().terminals.all).length);
  const before = await count();
  await openHosts(page, (await storedHosts(page)).find((host) => host.label === label)!);
  await page.waitForFunction(
    (known) => Object.keys(storeForUi.store.getState().terminals.all).length > known,
    before,
  );
  await untilConnected(page);
  await untilTerminalSays(page, "started 42");
  await showHosts(page);
}

/** A jump server that takes a password, one behind it that takes only a certificate, and records for both. */
async function prepareRecords(t: TestContext, owner: Teammate) {
  const user = makeTestUser(t);
  const [authority, key] = [makeSshKey(t, "ed25519"), makeSshKey(t, "ed25519")];
  execFileSync("ssh-keygen", ["-q", "-s", authority.file, "-I", "ada", "-n", user.name, `${key.file}.pub`]);
  const gate = await startSshd(t, ["UsePAM yes"]);
  const inner = await startSshd(t, [
    "UsePAM yes",
    "PasswordAuthentication no",
    `TrustedUserCAKeys ${authority.file}.pub`,
  ]);

  const { store } = owner;
  const certificates = [{ certificate: readFileSync(`${key.file}-cert.pub`, "utf8") }];
  const ssh_key = new SshKey({ label: "Deploy key", private_key: key.privateKey, certificates });
  const login = { username: user.name, password: user.password };
  const identity = new Identity({ label: "Gate login", is_visible: true, ...login });
  const startup_snippet = new Snippet({ label: "Greeting", script: "echo started $((6 * 7))" });
  const group = new Group({ label: "Lab" });
  await Promise.all([
    store.setSshKey(ssh_key),
    store.setIdentity(identity),
    store.setSnippet(startup_snippet),
  ]);
  await Promise.all(
    [group, new Group({ label: "Shared", ...owner.inVault("Team") })].map((each) => store.setGroup(each)),
  );
  const save = async (label: string, settings: object, fields = {}) => {
    const ssh_config = { port: gate.port, startup_snippet, ...settings };
    const host = new Host({ label, address: "127.0.0.1", ssh_config, ...fields });
    await store.setHost(host);
    return host;
  };
  const jump = await save("jump", { identity });
  await save("stays", { identity });
  const inline = { is_visible: false, username: user.name, ssh_key };
  const host = await save(
    "app",
    { port: inner.port, identity: inline, host_chain: { hosts_chain: [jump] } },
    { tags: ["blue"] },
  );
  await save("private", { identity: { is_visible: false, ...login } });
  await save("grouped", { identity: { is_visible: false, ...login } }, { group });
  const tunnel = { pf_type: "Local Rule", local_port: 5433, hostname: "db", remote_port: 5432 } as const;
  await store.setPortForwardingRule(new PortForwardingRule({ label: "Database", host, ...tunnel }));
  await store.setSshKey(new SshKey({ label: "Spare key", private_key: authority.privateKey }));
  await store.setIdentity(new Identity({ label: "Spare login", is_visible: true, username: "spare" }));
  await store.setSnippetsPackage(new SnippetsPackage({ label: "Spare package" }));
  for (const label of ["First", "Second"]) await store.setSnippet(new Snippet({ label, script: "id" }));
  await owner.sync();
  return { servers: [gate, inner], privateKey: key.privateKey.split("\n")[2]! };
}

/** Opens a record's panel and chooses another vault there. */
async function moveInPanel(page: Page, label: string, vault: RegExp): Promise<void> {
  await card(page, label).click();
  await page.keyboard.press("e");
  await panel(page)
    .getByRole("button", { name: /^Vault/ })
    .click();
  await page.getByRole("menuitem", { name: vault }).click();
}

test("records change their vault in the real program", {
  ...needsRoot("to make a user"),
  timeout: 600_000,
}, async (t) => {
  const service = await startTestCloud(t);
  const { owner, add } = await startTeam(t, service, "ada");
  const bob = await add("bob");
  const { servers, privateKey } = await prepareRecords(t, owner);
  const ada = await startProgramOf(t, service, owner);
  const bobs = await startProgramOf(t, service, bob);
  const { page } = ada;
  for (const server of servers)
    await Promise.all([trustServer(page, server), trustServer(bobs.page, server)]);
  const records = () =>
    page.evaluate(() =>
      JSON.stringify(
        storeForUi.store
          .getState()
          .entities.hosts.map(({ label, is_shared, ssh_config }) => [
            label,
            is_shared,
            ssh_config?.identity?.username,
          ])
          .sort(),
      ),
    );
  const notice = (text: string) => page.getByText(text).waitFor();

  await t.test("Cancel and a killed background process change nothing", async () => {
    await card(page, "app").waitFor();
    const before = await records();
    const startMove = async () => {
      const failure = await expectAction(page, "CHANGE_VAULT/failure");
      await chooseInCardMenu(page, "app", "Move to", "Team");
      await press(page, "Move without credentials");
      await wizard(page).getByText("Copy or move dependencies?").waitFor();
      return failure;
    };
    const cancelled = await startMove();
    await press(page, "Cancel");
    await cancelled.seen();

    assert.equal(await page.getByText(/^Move (failed|interrupted)/).count(), 0);

    await startMove();
    const restarted = await expectAction(page, "CHANGE_VAULT_WIZARD_REMOVED");
    process.kill(backgroundPid(ada.program), "SIGKILL");
    await notice("Move interrupted");
    await restarted.seen();
    await wizard(page).waitFor({ state: "detached" });
    assert.equal(await records(), before);
  });

  await t.test(
    "a host goes to the team with its credentials, and a teammate logs in through its jump host",
    async () => {
      await chooseInCardMenu(page, "app", "Move to", "Team");
      await wizard(page).getByRole("radio", { checked: true }).and(page.locator(":focus")).waitFor();
      assert.equal(await wizard(page).getByRole("radio").count(), 2);
      await page.keyboard.press("ArrowDown");
      await wizard(page).getByRole("button", { name: "Move with credentials" }).waitFor();
      await page.keyboard.press("Enter");
      await press(page, "1 identity Gate login");
      await wizard(page).getByText("Auth password").waitFor();
      for (const name of ["1 host jump", "1 key Deploy key", "1 snippet Greeting"])
        await wizard(page).getByRole("button", { name, exact: true, expanded: false }).waitFor();
      await press(page, "Copy");
      await wizard(page).getByText("Database").waitFor();
      await press(page, "Move");
      await wizard(page).waitFor({ state: "detached" });

      await bobs.showsHosts("app", "jump");
      await connect(bobs.page, "app");
      await bob.sync();
      assert.deepEqual(
        bob.store.getPortForwardingRules().map(({ label, host }) => [label, host.tags]),
        [["Database", ["blue"]]],
      );
      await connect(page, "stays");
    },
  );

  await t.test(
    "without credentials, alone or in a group, the teammate gets none and the mover still logs in",
    async () => {
      const loginsOfBob = () => rowsOf(bob, "identities").length;
      const before = loginsOfBob();
      const keepCredentials = async () => {
        await press(page, "Move without credentials");
        await wizard(page).getByText("Copy or move dependencies?").waitFor();
        await press(page, "Copy");
        await wizard(page).waitFor({ state: "detached" });
      };
      ada.line.refuse();
      await moveInPanel(page, "private", /Team/);
      await keepCredentials();
      await panel(page)
        .getByRole("button", { name: /^Vault/ })
        .getByText("Team")
        .waitFor();
      await panel(page).getByRole("button", { name: "close-form" }).click();
      await panel(page).waitFor({ state: "detached" });
      ada.line.release();
      await ada.ask("SYNC_ON_PUSH_NOTIFICATION");
      await bobs.showsHosts("app", "jump", "private");

      assert.ok(await dragCard(page, "Lab", "Shared"));
      await dropCard(page);
      await keepCredentials();
      await bobs.showsHosts("app", "jump", "private", "grouped");
      await bob.sync();
      assert.equal(loginsOfBob(), before);
      for (const label of ["private", "grouped"]) await connect(page, label);
    },
  );

  await t.test(
    "a move is refused with the name of a record in a vault that the user may only view",
    async () => {
      await bob.createVault("Audit", [bob, "Editor"], [owner, "Member"]);
      await bob.store.setHost(new Host({ label: "their jump", address: "a", ...bob.inVault("Audit") }));
      await bob.sync();
      await owner.catchUp();
      const hosts_chain = owner.store.getHosts().filter(({ label }) => label === "their jump");
      await owner.store.setHost(
        new Host({ label: "mine", address: "b", ssh_config: { host_chain: { hosts_chain } } }),
      );
      await owner.sync();
      await chooseInCardMenu(page, "mine", "Move to", "Team");
      await press(page, "Move without credentials");
      await notice('"their jump" lies in a vault that you may only view.');
      await wizard(page).waitFor({ state: "detached" });
      await untilInVault(page, "mine", false);
    },
  );

  await t.test("a host returns with key sync off, and the team no longer has its secrets", async () => {
    await ada.ask("TOGGLE_SYNC_KEYS_AND_IDENTITIES", false);
    await chooseInCardMenu(page, "app", "Move to", "Personal");
    await wizard(page).getByText("Copy or move dependencies?").waitFor();
    await press(page, "Move");
    await wizard(page).getByText("Database").waitFor();
    await press(page, "Remove");
    await wizard(page).waitFor({ state: "detached" });
    await connect(page, "app");

    await bobs.showsHosts("private", "grouped", "their jump");
    const newcomer = await Teammate.signIn(t, service, bob.email);
    await bob.sync();
    for (const member of [bob, newcomer]) {
      assert.deepEqual(
        ["identities", "ssh_keys", "pf_rules"].flatMap((name) => rowsOf(member, name)),
        [],
      );
      assert.ok(!JSON.stringify(dump(member.store)).includes(privateKey));
    }
  });

  await t.test("a copy that needs no question can be undone, or is made when the time is up", async () => {
    const copies = async () =>
      (await storedHosts(page)).filter(({ label }) => label.startsWith("private")).length;
    const undone = await expectAction(page, "CHANGE_VAULT/failure");
    // The page presses the button itself: on a busy machine, the test might need more than the five seconds.
    await page.evaluate(() => {
      const observer = new MutationObserver(() => {
        const undo = [...document.querySelectorAll("button")].find(
          ({ textContent }) => textContent === "Undo",
        );
        if (undo) observer.disconnect();
        undo?.click();
      });
      observer.observe(document.body, { childList: true, subtree: true });
    });
    await chooseInCardMenu(page, "private", "Copy to", "Personal");
    await undone.seen();
    assert.equal(await copies(), 1);
    await chooseInCardMenu(page, "private", "Copy to", "Personal");
    await untilInVault(page, "private", false);
    assert.equal(await copies(), 2);
  });

  await t.test("keys, identities, packages and known hosts go by the menus of their screens", async () => {
    const cases = [
      ["/keychain", "Spare key", "Move to", "sshKeys"],
      ["/keychain", "Spare login", "Copy to", "identities"],
      ["/snippets", "Spare package", "Move to", "snippetsPackages"],
      ["/knownhosts", `[127.0.0.1]:${servers[0]!.port}`, "Move to", "knownHosts"],
    ] as const;
    for (const [path, label, operation] of cases) {
      await dispatchAll(page, [openTab(path)]);
      await chooseInCardMenu(page, label, operation, "Team");
    }
    await bobs.page.waitForFunction(
      (lists) =>
        lists.every((list) => storeForUi.store.getState().entities[list].some(({ is_shared }) => is_shared)),
      cases.map(([, , , list]) => list),
    );
  });

  await t.test("the form of a key that becomes personal with key sync off stays on the key", async () => {
    await dispatchAll(page, [openTab("/keychain")]);
    await moveInPanel(page, "Spare key", /Personal/);
    await page.waitForFunction(() =>
      storeForUi.store
        .getState()
        .entities.sshKeys.some(({ label, is_shared }) => label === "Spare key" && !is_shared),
    );
    await shownField(page, "Label").fill("Own key");
    await untilSaved(page, "keychain");
    assert.deepEqual(
      (await page.evaluate(() => storeForUi.store.getState().entities.sshKeys))
        .filter(({ label }) => ["Spare key", "Own key"].includes(label))
        .map(({ label }) => label),
      ["Own key"],
    );
    await panel(page).getByRole("button", { name: "close-form" }).click();
  });

  await t.test("of a vault that the user may only view, a snippet can be copied, but not moved", async () => {
    await bob.store.setSnippet(new Snippet({ label: "Their check", script: "id", ...bob.inVault("Audit") }));
    await bob.sync();
    await dispatchAll(page, [openTab("/snippets")]);
    const entries = await cardMenuEntries(page, "Their check");
    assert.deepEqual([entries.includes("Move to"), entries.includes("Copy to")], [false, true]);
    await chooseInCardMenu(page, "Their check", "Copy to", "Team");
    await bobs.page.waitForFunction(
      () =>
        storeForUi.store.getState().entities.snippets.filter(({ label }) => label === "Their check")
          .length === 2,
    );
  });

  await t.test("a snippet leaves the team without the hosts that nobody has chosen", async () => {
    const login = { is_visible: false, username: "root", password: "team password" };
    const vault = { credentials_mode: "credentials_sharing", ...bob.inVault("Team") } as const;
    const web = new Host({ label: "web", address: "a", ssh_config: { identity: login }, ...vault });
    await bob.store.setHost(web);
    await bob.store.setSnippet(
      new Snippet({ label: "Deploy", script: "make", targetHosts: [web], ...bob.inVault("Team") }),
    );
    await bob.sync();
    await bobs.page.waitForFunction(() =>
      storeForUi.store.getState().entities.snippets.some(({ label }) => label === "Deploy"),
    );
    await chooseInCardMenu(page, "Deploy", "Move to", "Personal");
    await wizard(page).getByRole("button", { name: "1 host web", exact: true }).waitFor();
    await page.keyboard.press("Enter");
    await wizard(page).waitFor({ state: "detached" });
    await untilInVault(page, "web", false);
    await bobs.page.waitForFunction(() =>
      storeForUi.store.getState().entities.snippets.every(({ label }) => label !== "Deploy"),
    );
    const { ssh_config } = (await storedHosts(bobs.page)).find(({ label }) => label === "web")!;
    assert.equal(ssh_config?.identity?.password, "team password");
  });

  await t.test("whoever would lose a moved login is named, and keeps it by default", async () => {
    const identity = new Identity({
      ...bob.inVault("Team"),
      label: "Crew login",
      is_visible: true,
      username: "crew",
    });
    await bob.store.setIdentity(identity);
    const vault = { credentials_mode: "credentials_sharing", ...bob.inVault("Team") } as const;
    for (const label of ["db1", "db2"])
      await bob.store.setHost(new Host({ label, address: "a", ssh_config: { identity }, ...vault }));
    await bob.sync();
    await dispatchAll(page, [openTab("/keychain")]);
    await chooseInCardMenu(page, "Crew login", "Move to", "Personal");
    await wizard(page)
      .getByText(/^The items below use what you move/)
      .waitFor();
    await wizard(page).getByRole("button", { name: "2 hosts db1, db2", exact: true }).waitFor();
    await keepPicture(page, "move-used-login");
    await page.keyboard.press("Enter");
    await wizard(page).waitFor({ state: "detached" });
    const logins = (await storedHosts(page)).flatMap(({ label, ssh_config }) =>
      label.startsWith("db") ? ssh_config?.identity?.username : [],
    );
    assert.deepEqual(logins, ["crew", "crew"]);
  });

  // The last ones, because snacks show in the focused window, and the virtual screen does not give the focus back.
  await t.test("a move whose window closes at a question ends as cancelled", async () => {
    await showHosts(page);
    await ada.program.startAgain(["--new-window"]);
    const other = await ada.program.window(4);
    const failure = await expectAction(page, "CHANGE_VAULT/failure");
    await chooseInCardMenu(other, "stays", "Move to", "Team");
    await wizard(other).getByRole("radiogroup").waitFor();
    await other.close();
    await failure.seen();
    await untilInVault(page, "stays", false);
    assert.deepEqual(await page.evaluate(() => storeForUi.store.getState().changeVaultWizards), {});
  });

  await t.test(
    "a move that waits behind its Undo happens when its window closes or the program quits",
    async () => {
      const startMove = async (window: Page, label: string) => {
        await dispatchAll(window, [openTab("/snippets")]);
        const offered = await expectAction(page, "@SNACK/ADD_SNACK_NOTIFICATION");
        await chooseInCardMenu(window, label, "Move to", "Team");
        await offered.seen();
      };
      await ada.program.startAgain(["--new-window"]);
      const other = await ada.program.window(5);
      await startMove(other, "First");
      await other.close();
      await bobs.page.waitForFunction(() =>
        storeForUi.store.getState().entities.snippets.some(({ label }) => label === "First"),
      );

      await startMove(page, "Second");
      await ada.program.quit();
      const { userDataPath } = ada.program;
      const again = await startDevice(t, { address: `http://127.0.0.1:${ada.line.port}` }, { userDataPath });
      await again.page.waitForFunction(() =>
        storeForUi.store
          .getState()
          .entities.snippets.some(({ label, is_shared }) => label === "Second" && is_shared),
      );
    },
  );
});
