import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import type { CredentialsMode } from "#shared/records/credentials-mode.ts";
import type { GroupFields } from "#shared/records/group.ts";
import { Host, type HostFields } from "#shared/records/host.ts";
import { Identity, type IdentityFields } from "#shared/records/identity.ts";
import { SshKey, type SshKeyFields } from "#shared/records/ssh-key.ts";
import { placedIn, teamActions } from "#shared/vaults/test-team.ts";
import { answer, connectionFlow, openHosts, saveRecord, storedRecord } from "#testing/connection-flow.ts";
import { dropFile } from "#testing/drop-file.ts";
import { dispatchAll } from "#testing/forms.ts";
import { keepPicture } from "#testing/keychain.ts";
import { startLinkedSession } from "#testing/linked-session.ts";
import { needsRoot } from "#testing/needs-root.ts";
import { startProgram } from "#testing/program.ts";
import { trustServer } from "#testing/saved-host.ts";
import { ownUserName } from "#testing/ssh-connection.ts";
import { makeSshKey, makeTestUser, startSshd, type TestUser } from "#testing/sshd.ts";
import { chooseInTabMenu, tabsOf } from "#testing/tab-bar.ts";
import { pauseTyping, runInTerminal, untilConnected } from "#testing/terminal-tabs.ts";

function authorize({ name }: TestUser, ...publicKeys: string[]): void {
  const folder = join("/home", name, ".ssh");
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "authorized_keys"), publicKeys.join("\n"));
}

const hostAt = (port: number, username: string, fields: Partial<HostFields> = {}) =>
  new Host({
    label: `Server ${port}`,
    address: "127.0.0.1",
    ssh_config: { port, identity: { username, is_visible: false } },
    ...fields,
  } as never);

test(
  "keys are imported and picked on the way, and each keeps its own passphrase",
  needsRoot("to make a user"),
  async (t) => {
    const user = makeTestUser(t);
    const sshd = await startSshd(t, ["PasswordAuthentication no", "KbdInteractiveAuthentication no"]);
    const own = makeSshKey(t, "ed25519", "-N", "own secret");
    const other = makeSshKey(t, "ed25519", "-N", "other secret");
    const picked = makeSshKey(t, "ed25519", "-N", "picked secret");
    authorize(user, other.publicKey, picked.publicKey);
    const program = await startProgram(t, { args: [`ssh://${user.name}@127.0.0.1:${sshd.port}`] });
    const page = await program.window(3);
    await answer(page, /can not be established/);

    const dropArea = page.getByRole("button", { name: "Drag and drop a private key file to import" });
    await dropFile(dropArea, other.file);
    await answer(page, "Please enter passphrase for key", "wrong");
    await answer(page, "The passphrase hasn't opened the key.", "other secret");
    await untilConnected(page);
    await page.keyboard.type("exit\n");
    await pauseTyping(page);

    const key = await saveRecord<SshKeyFields>(page, "SET_SSHKEY", {
      entity: new SshKey({ label: "own key", private_key: own.privateKey, passphrase: "own secret" }),
    });
    await saveRecord(page, "SET_SSHKEY", {
      entity: new SshKey({ label: "picked key", private_key: picked.privateKey }),
    });
    const identity = new Identity({ username: user.name, is_visible: false, ssh_key: key as SshKey });
    const host = await saveRecord<HostFields>(page, "SAVE_HOST", {
      host: hostAt(sshd.port, user.name, { ssh_config: { port: sshd.port, identity } as never }),
    });
    await openHosts(page, host);
    const row = connectionFlow(page).getByRole("option", { name: "picked key" });
    while ((await row.getAttribute("aria-selected")) !== "true") await page.keyboard.press("ArrowDown");
    await page.keyboard.press("Enter");
    await answer(page, "Please enter passphrase for key", "picked secret");
    await untilConnected(page);
    assert.equal((await storedRecord(page, "sshKeys", key)).passphrase, "own secret");
  },
);

test(
  "what a hop is told is saved to the hop, and the next connection asks nothing",
  needsRoot("to make a user"),
  async (t) => {
    const [gateway, target] = [makeTestUser(t), makeTestUser(t)];
    const gatewaySshd = await startSshd(t);
    const targetSshd = await startSshd(t);
    const program = await startProgram(t);
    const page = await program.window(3);
    await page.waitForFunction(() => storeForUi.store.getState().authorized);
    const hop = await saveRecord<HostFields>(page, "SAVE_HOST", {
      host: hostAt(gatewaySshd.port, gateway.name),
    });
    const { ssh_config } = hostAt(targetSshd.port, target.name);
    const host = await saveRecord<HostFields>(page, "SAVE_HOST", {
      host: hostAt(targetSshd.port, target.name, {
        ssh_config: { ...ssh_config, host_chain: { hosts_chain: [hop] } } as never,
      }),
    });

    await openHosts(page, host);
    await answer(page, /can not be established/);
    await answer(page, "Password", gateway.password);
    await connectionFlow(page)
      .getByText(new RegExp(`:${targetSshd.port} can not`))
      .waitFor();
    await page.keyboard.press("Escape");
    await page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 0);
    while (spawnSync("pgrep", ["-P", `${gatewaySshd.pid},${targetSshd.pid}`]).status === 0) {
      await page.waitForTimeout(50);
    }

    await openHosts(page, host);
    await answer(page, new RegExp(`:${targetSshd.port} can not be established`));
    await answer(page, "Password", target.password);
    await untilConnected(page);
    assert.equal(await runInTerminal(page, "whoami"), target.name);
    for (const [record, { password }] of [
      [hop, gateway],
      [host, target],
    ] as const) {
      assert.equal((await storedRecord(page, "hosts", record)).ssh_config?.identity?.password, password);
    }
    await openHosts(page, host);
    await page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 2);
    await untilConnected(page);
  },
);

test(
  "a password that is saved to a host leaves it the user name of its group",
  needsRoot("to make a user"),
  async (t) => {
    const user = makeTestUser(t);
    const sshd = await startSshd(t);
    const program = await startProgram(t);
    const page = await program.window(3);
    await page.waitForFunction(() => storeForUi.store.getState().authorized);
    const identity = await saveRecord<IdentityFields>(page, "SET_IDENTITY", {
      ...new Identity({ label: "Everyone", username: user.name, is_visible: true }),
    });
    const group = await saveRecord<GroupFields>(page, "SAVE_GROUP", {
      entityName: "group",
      label: "Servers",
      ssh_config: { port: sshd.port, identity },
    });
    const host = await saveRecord<HostFields>(page, "SAVE_HOST", {
      host: new Host({ label: "Grouped", address: "127.0.0.1", group } as never),
    });
    await openHosts(page, host);
    await answer(page, /can not be established/);
    await answer(page, "Password", user.password);
    await untilConnected(page);
    const saved = new Host(await storedRecord(page, "hosts", host)).getMergedSshConfig().identity;
    assert.deepEqual([saved.username, saved.password], [user.name, user.password]);
  },
);

test(
  "a password that is typed for an unsaved host stays in its window, where a duplicate needs no other",
  needsRoot("to make a user"),
  async (t) => {
    const { user, program, page } = await startLinkedSession(t);

    await chooseInTabMenu(tabsOf(page).first(), "Duplicate");
    await page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 2);
    await untilConnected(page);
    const state = await page.evaluate(() => JSON.stringify(storeForUi.store.getState().terminals));
    assert.ok(!state.includes(user.password));

    await chooseInTabMenu(tabsOf(page).first(), "Duplicate in a new window");
    const other = await program.window(4);
    await answer(other, "Password", user.password);
    await untilConnected(other);
    assert.equal(await runInTerminal(other, "whoami"), user.name);
  },
);

test(
  "a password is saved only once the server has let the user in with it",
  needsRoot("to make a user"),
  async (t) => {
    const user = makeTestUser(t);
    const sshd = await startSshd(t, ["KbdInteractiveAuthentication no"]);
    const program = await startProgram(t);
    const page = await program.window(3);
    await page.waitForFunction(() => storeForUi.store.getState().authorized);
    const shared = await saveRecord<IdentityFields>(page, "SET_IDENTITY", {
      ...new Identity({
        label: "Everywhere",
        username: user.name,
        password: "good elsewhere",
        is_visible: true,
      }),
    });
    const host = await saveRecord<HostFields>(page, "SAVE_HOST", {
      host: hostAt(sshd.port, "", { ssh_config: { port: sshd.port, identity: shared } as never }),
    });
    const savedPassword = async () => (await storedRecord(page, "identities", shared)).password;

    await openHosts(page, host);
    await answer(page, /can not be established/);
    const refusal = `The server hasn't accepted the password of “${user.name}”.`;
    await answer(page, refusal, "a typo");
    await connectionFlow(page).getByText(refusal).waitFor({ state: "detached" });
    await connectionFlow(page).getByText(refusal).waitFor();
    assert.equal(await savedPassword(), "good elsewhere");
    await answer(page, refusal, user.password);
    await untilConnected(page);
    while ((await savedPassword()) !== user.password) await page.waitForTimeout(50);
  },
);

test(
  "a viewer saves the login for a team's host for themselves, and is asked no second time",
  needsRoot("to make a user"),
  async (t) => {
    const [gateway, user] = [makeTestUser(t), makeTestUser(t)];
    const teamKey = makeSshKey(t, "ed25519", "-N", "team secret");
    const sshd = await startSshd(t);
    const page = await (await startProgram(t)).window(3);
    await page.waitForFunction(() => storeForUi.store.getState().authorized);
    await dispatchAll(page, teamActions({ Team: "Member" }));
    await trustServer(page, sshd);
    const save = (label: string, credentials_mode: CredentialsMode, settings: object) =>
      saveRecord<HostFields>(page, "SAVE_HOST", {
        host: hostAt(sshd.port, "", {
          label,
          credentials_mode,
          ssh_config: { port: sshd.port, ...settings } as never,
          ...placedIn(1),
        }),
      });
    const login = { username: gateway.name, password: gateway.password, is_visible: false };
    const hop = await save("Gate", "credentials_sharing", { identity: login });
    const host = await save("Inner", "no_credentials_sharing", { host_chain: { hosts_chain: [hop] } });
    await openHosts(page, host);
    // The user name is that of the host itself, though its jump host is dialled first.
    await connectionFlow(page).getByTitle("Inner", { exact: true }).waitFor();
    await answer(page, "Who do you want to log in as?", user.name);
    await answer(page, "Password", user.password);
    await untilConnected(page);
    await page.waitForFunction(() =>
      storeForUi.store
        .getState()
        .entities.hosts.some(({ ssh_config }) => ssh_config?.identity?.is_shared === false),
    );
    const { username, password } = (await storedRecord(page, "hosts", host)).ssh_config!.identity!;
    assert.deepEqual([username, password], [user.name, user.password]);
    await openHosts(page, host);
    await page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 2);
    await untilConnected(page);

    const place = placedIn(1);
    const entity = new SshKey({ label: "Team key", private_key: teamKey.privateKey, ...place });
    const ssh_key = await saveRecord<SshKeyFields>(page, "SET_SSHKEY", { entity });
    const crew = { label: "Crew", is_visible: true, username: user.name, ssh_key: ssh_key as SshKey };
    const identity = await saveRecord(page, "SET_IDENTITY", new Identity({ ...crew, ...place }));
    await openHosts(page, await save("Shared", "credentials_sharing", { identity }));
    await connectionFlow(page).getByText("Please enter passphrase for key").waitFor();
    await connectionFlow(page).getByRole("button", { name: "Continue", exact: true }).waitFor();
  },
);

test("before a password is saved for a whole team, the page says so", async (t) => {
  const sshd = await startSshd(t);
  const page = await (await startProgram(t)).window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  await dispatchAll(page, teamActions({ Team: "Editor" }));
  await trustServer(page, sshd);
  const note = connectionFlow(page).getByText("Saving shares the password with everybody in Team vault.");
  for (const credentials_mode of ["credentials_sharing", "no_credentials_sharing"] as const) {
    const fields = { label: credentials_mode, credentials_mode, ...placedIn(1) };
    const host = await saveRecord<HostFields>(page, "SAVE_HOST", {
      host: hostAt(sshd.port, ownUserName, fields),
    });
    await openHosts(page, host);
    await connectionFlow(page).getByLabel("Password:").waitFor();
    await keepPicture(page, credentials_mode);
    assert.equal(await note.count(), credentials_mode === "credentials_sharing" ? 1 : 0);
    await page.keyboard.press("Escape");
    await page.waitForFunction(() => storeForUi.store.getState().terminals.tabs.length === 0);
  }
});
