import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { userInfo } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import type { HostFields } from "#shared/records/host.ts";
import { openPage } from "#testing/browser-page.ts";
import { connectionFlow, openHosts } from "#testing/connection-flow.ts";
import { makeSshKey, startSshd } from "#testing/sshd.ts";
import { latestLinkTo } from "#testing/team.ts";
import { readAllFiles, temporaryFolder } from "#testing/temporary-folder.ts";
import { runInTerminal, untilConnected } from "#testing/terminal-tabs.ts";
import { recordTraffic, settled, startDevice } from "../account/test-program.ts";
import { startTestCloud } from "../api/test-cloud.ts";

const password = "planted password";

test("a member accepts, waits, is granted a vault, and logs in with its host's key", async (t) => {
  const cloudFolder = temporaryFolder(t);
  const service = await startTestCloud(t, cloudFolder);
  const wire = await recordTraffic(t, service);
  const { privateKey, publicKey } = makeSshKey(t, "ed25519");
  const authorizedKeys = join(temporaryFolder(t), "authorized_keys");
  writeFileSync(authorizedKeys, publicKey);
  const sshd = await startSshd(t, [`AuthorizedKeysFile ${authorizedKeys}`]);
  const signUp = async (email: string) => {
    const device = await startDevice(t, wire);
    await settled(device);
    await device.ask("SEND_EMAIL_VERIFICATION_CODE", { email });
    const [emailVerificationCode] = /\d{8}/.exec(service.readMails()[0]!.text)!;
    await device.ask("EMAIL_SIGN_UP", { email, password, emailVerificationCode });
    return device;
  };
  const ada = await signUp("ada@example.com");
  const bob = await signUp("bob@example.com");
  const invites = [{ email: "bob@example.com", role: "Editor" }];
  await ada.ask("CREATE_TEAM_WITH_INVITES", { createTeam: true, teamName: "Crew", force2fa: false, invites });

  const browser = await openPage(t);
  await browser.goto(latestLinkTo(service, "bob@example.com"));
  await browser.getByRole("button", { name: "Join the team" }).click();
  // From here on nobody asks for a profile, a list or a sync.
  await bob.page.waitForFunction(() => {
    const { onboardings, vault } = storeForUi.store.getState();
    return (
      onboardings.teamMemberOnboarding.transitionToTeamStatus === "pending_access" &&
      vault.selectedIds.length === 0
    );
  });
  const waiting = await ada.page.waitForFunction(
    () => storeForUi.store.getState().user.team_members[0]?.user_id,
  );
  const grant = {
    memberId: await waiting.jsonValue(),
    vaults: [],
    newVaults: [{ name: "Servers", role: "Member" }],
  };
  assert.equal((await ada.ask<{ ok: boolean }>("GRANT_ACCESS_TO_VAULTS", grant)).ok, true);

  const encrypted_with = await ada.page.evaluate(
    () => storeForUi.store.getState().vault.items[1]!.encryptionKeyId,
  );
  const shared = { is_shared: true, encrypted_with };
  const ssh_key = await ada.ask("SET_SSHKEY", {
    entity: { ...shared, label: "planted key", private_key: privateKey },
  });
  const identity = {
    ...shared,
    is_visible: false,
    username: userInfo().username,
    password: "planted login",
    ssh_key,
  };
  const host = {
    ...shared,
    label: "planted host",
    address: "127.0.0.1",
    credentials_mode: "credentials_sharing",
  };
  await ada.ask("SAVE_HOST", { host: { ...host, ssh_config: { port: sshd.port, identity } } });

  await bob.showsHosts("planted host");
  await bob.page.waitForFunction(() => {
    const { presence, onboardings } = storeForUi.store.getState();
    return (
      presence.filter(({ isActive }) => isActive).length === 2 && onboardings.teamMemberBanner.shouldShow
    );
  });
  await openHosts(
    bob.page,
    (await bob.page.evaluate(() => storeForUi.store.getState().entities.hosts[0])) as HostFields,
  );
  await connectionFlow(bob.page)
    .getByRole("button", { name: /^Add and continue/i })
    .click();
  await untilConnected(bob.page);
  assert.equal(await runInTerminal(bob.page, "echo $((6 * 7))"), "42");

  const kept = readAllFiles(cloudFolder) + wire.read();
  assert.ok(kept.includes("Servers"));
  for (const secret of ["planted", privateKey.split("\n")[2]!]) assert.ok(!kept.includes(secret), secret);
  for (const device of [ada, bob]) {
    await device.ask("LOGOUT");
    // The background's output has arrived once the program has ended.
    await device.program.quit();
  }
  for (const { program } of [ada, bob])
    assert.doesNotMatch(program.output(), /Unhandled workflow|Sync failed|could not be set up/);
});
