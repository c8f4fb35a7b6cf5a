import assert from "node:assert/strict";
import { test } from "node:test";
import { AwsConfig } from "#shared/records/cloud-config.ts";
import { Group } from "#shared/records/group.ts";
import { HardwareKey, SECURE_ENCLAVE_STORAGE_NAME } from "#shared/records/hardware-key.ts";
import { HistoryCommand } from "#shared/records/history-command.ts";
import type { HostFields } from "#shared/records/host.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { syncHistory } from "#shared/state/history.ts";
import { WorkspaceTemplate } from "#shared/workspaces/workspace-template.ts";
import { backgroundPid } from "#testing/forms.ts";
import { keepPicture } from "#testing/keychain.ts";
import { entryOf, switchAutocomplete, untilPrompt } from "#testing/session-logs.ts";
import { openSettings } from "#testing/settings.ts";
import { button, shows } from "#testing/sign-in.ts";
import { startTcpRelay } from "#testing/tcp-relay.ts";
import { Teammate } from "#testing/team.ts";
import { settled, startDevice } from "../../../../background-process/src/account/test-program.ts";
import { startTestCloud } from "../../../../background-process/src/api/test-cloud.ts";
import { makeHost } from "../../../../background-process/src/storage/test-actions.ts";

test("a log-out erases nothing before the account has it, and names what the account never gets", async (t) => {
  const service = await startTestCloud(t);
  const other = await Teammate.signUp(t, service, "ada");
  const line = await startTcpRelay(t, Number(new URL(service.address).port));
  const device = await startDevice(t, { address: `http://127.0.0.1:${line.port}` });
  const { page } = device;
  await settled(device);
  await device.ask("LOGIN", other.login);
  await device.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
  await device.ask("TOGGLE_SYNC_KEYS_AND_IDENTITIES", false);
  await device.ask("SET_SSHKEY", { entity: new SshKey({ label: "own key", private_key: "a key" }) });
  const host = await device.ask<HostFields>("SAVE_HOST", { host: { label: "web", address: "192.0.2.1" } });
  const workspaceTerminals = [{ label: "web", host, protocol: "ssh" as const }];
  const workspaceTemplate = new WorkspaceTemplate({ label: "both", workspaceTerminals });
  await device.ask("SAVE_WORKSPACE_TEMPLATE", { workspaceTemplate });
  await device.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
  await switchAutocomplete(page, "DISABLED");
  await page.keyboard.press("Control+L");
  await untilPrompt(page);
  await page.keyboard.type("echo recorded\n");

  const settings = await openSettings(device.program);
  await button(settings, "Log out").click();
  await shows(settings, /1 key, 1 saved workspace and 1 command of the shell history/);
  await shows(settings, /turn on “Sync keys and identities” first/);
  await shows(settings, /All open terminals will be closed/);
  await keepPicture(settings, "log-out");

  line.refuse();
  await device.ask("SAVE_HOST", { host: { label: "offline", address: "192.0.2.1" } });
  await button(settings, "Log out").last().click();
  await shows(settings, "1 host and 1 session recording would be lost.");
  await keepPicture(settings, "log-out-unsent");
  await device.showsHosts("offline", "web");

  line.release();
  await button(settings, "Try again").click();
  await settings.getByRole("dialog").waitFor({ state: "detached" });
  await device.showsHosts();
  await other.sync();
  await other.ask(syncHistory, undefined);
  assert.deepEqual(
    other.store
      .getHosts()
      .map(({ label }) => label)
      .sort(),
    ["offline", "web"],
  );
  assert.equal(other.state.entities.logSet.length, 1);
  assert.equal(entryOf(other, "Local Terminal")?.log_status, "LOG_SYNCHRONIZED");

  await device.ask("LOGIN", other.login);
  await device.showsHosts("offline", "web");
  await device.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
  // A service that is silent keeps nobody from staying.
  service.answerNext("sync", ...Array<"silence">(20).fill("silence"));
  await device.ask("SAVE_HOST", { host: { label: "kept", address: "192.0.2.1" } });
  await button(settings, "Log out").click();
  await shows(settings, "Confirm logout");
  await button(settings, "Log out").last().click();
  await shows(settings, /^Sending what is not in your account yet/);
  await button(settings, "Cancel").click();
  await settings.getByRole("dialog").waitFor({ state: "detached" });
  service.answerNext("sync");
  line.cut();
  await device.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
  await device.showsHosts("kept", "offline", "web");

  line.refuse();
  await device.ask("SAVE_HOST", { host: { label: "given up", address: "192.0.2.1" } });
  assert.match((await device.failure("LOGOUT")).message, /Not everything/);
  await device.showsHosts("given up", "kept", "offline", "web");
  await device.ask("LOGOUT", { discardsUnsent: true });
  await device.showsHosts();
});

test("a log-out in place of the sign-in names what only this device has, and asks about biometric keys", async (t) => {
  const service = await startTestCloud(t);
  const former = await startDevice(t, service);
  await settled(former);
  const account = { email: "ada@example.com", password: "correct horse" };
  await former.ask("EMAIL_SIGN_UP", account);
  await former.ask("LOGIN", { ...account, username: account.email, rememberPassword: false });
  await former.ask("TOGGLE_SYNC_KEYS_AND_IDENTITIES", false);
  await former.ask("SET_SSHKEY", { entity: new SshKey({ label: "own key", private_key: "a key" }) });
  await former.ask("SET_HARDWARE_KEYS", [new HardwareKey({ storage: SECURE_ENCLAVE_STORAGE_NAME })]);
  const host = await former.ask<HostFields>("SAVE_HOST", { host: makeHost("web") });
  const workspaceTerminals = [{ label: "web", host, protocol: "ssh" as const }];
  const workspaceTemplate = new WorkspaceTemplate({ label: "both", workspaceTerminals });
  await former.ask("SAVE_WORKSPACE_TEMPLATE", { workspaceTemplate });
  // Without a secret, nobody is asked for the hosts.
  await former.ask("SAVE_GROUP", new Group({ label: "cloud", cloud_config: new AwsConfig() }));
  await former.ask("SAVE_HISTORY_COMMANDS", [new HistoryCommand({ script: "uptime" })]);
  await former.ask("SETUP_KEYLOOM", { username: "ada", wizard_id: "test" });
  await former.ask("REGENERATE_KEYLOOM_PASSKEYS", { wizard_id: "test" });
  await former.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
  await former.program.quit();

  const device = await startDevice(t, service, { userDataPath: former.program.userDataPath });
  const { page } = device;
  await settled(device);
  const background = backgroundPid(device.program);
  process.kill(background, "SIGSTOP");
  try {
    await button(page, "Log out").click();
    await shows(page, "Confirm logout");
    assert.equal(await button(page, "Log out").last().isDisabled(), true);
  } finally {
    process.kill(background, "SIGCONT");
  }
  const others = "1 saved workspace, 1 access key of a cloud integration, 1 command of the shell history";
  await shows(page, new RegExp(`1 key, 1 login of a host, ${others} and \\d Keyloom passkeys`));
  await keepPicture(page, "log-out-before-sign-in");
  await button(page, "Log out").last().click();
  await shows(page, "You have 1 key stored on your computer");
  await page.getByText("Keep biometric keys", { exact: true }).click();
  await button(page, "Log out").last().click();
  await page.getByRole("dialog").first().waitFor({ state: "detached" });
  await device.showsHosts();
  const { hardwareKeys, sshKeys } = await page.evaluate(() => storeForUi.store.getState().entities);
  assert.deepEqual([hardwareKeys.length, sshKeys.length], [1, 0]);
});
