import assert from "node:assert/strict";
import { test } from "node:test";
import { logout, setUserProfile } from "#shared/actions/account.ts";
import * as requests from "#shared/actions/team.ts";
import { RequestError } from "#shared/failure.ts";
import { unwrap } from "#shared/result.ts";
import { getAuthorizedKeys } from "#shared/state/multi-key.ts";
import {
  selectIsTransitioningToTeam,
  selectPromotionBannerType,
  setUserClosedTeamOnboarding,
  teamUserHasInvited,
  teamUserHasShared,
} from "#shared/state/onboardings.ts";
import { initPresenceEffect } from "#shared/state/presence.ts";
import { deviceIdSelector, teamInfoSelector, teamMembersListSelector } from "#shared/state/user.ts";
import { allVaultsSelector, selectedVaultsSelector } from "#shared/state/vaults.ts";
import { startTeam, Teammate } from "#testing/team.ts";
import { userProfileFromSettings } from "../account/user-profile.ts";
import { startTestCloud } from "../api/test-cloud.ts";
import { makeHost } from "../storage/test-actions.ts";

const hostsOf = ({ store }: Teammate) =>
  store
    .getHosts()
    .map(({ label }) => label)
    .sort();
const vaultsOf = ({ state }: Teammate) =>
  allVaultsSelector(state).map(({ name, role }) => `${name}: ${role}`);
const selectionOf = ({ state }: Teammate) => selectedVaultsSelector(state).map(({ name }) => name);
const peopleOf = ({ state }: Teammate) =>
  teamMembersListSelector(state).map(({ email }) => email.split("@")[0]);

async function share(teammate: Teammate, label: string, vaultName: string): Promise<void> {
  await teammate.store.setHost(makeHost(label).clone(teammate.inVault(vaultName)));
  await teammate.sync();
}

test("a member waits, is granted access and leaves", async (t) => {
  const service = await startTestCloud(t);
  const team = await startTeam(t, service);
  const { owner } = team;
  assert.equal(selectPromotionBannerType(owner.state), "teamSetup");
  assert.deepEqual([teamUserHasShared(owner.state), teamUserHasInvited(owner.state)], [false, false]);
  await share(owner, "for all", "Team");
  await team.add("early");

  const bob = await team.addWaiting("bob");
  await bob.store.setHost(makeHost("personal"));
  await bob.sync();
  assert.deepEqual([hostsOf(bob), peopleOf(bob), selectionOf(bob)], [["personal"], ["owner"], []]);
  assert.deepEqual([bob.vault("Team").pendingAccess, bob.vault("Team").encryptionKeyId], [true, null]);
  assert.ok(selectIsTransitioningToTeam(bob.state));

  await team.grant(bob, "Member", { newVaults: [{ name: "Ops", role: "Editor" }, { name: "Closed" }] });
  await bob.until((state) => selectPromotionBannerType(state) === "teamMemberExperience");
  assert.deepEqual(vaultsOf(bob), ["Personal: Editor", "Team: Member", "Ops: Editor"]);
  assert.deepEqual(vaultsOf(owner), ["Personal: Editor", "Team: Owner", "Ops: Editor", "Closed: Editor"]);
  assert.deepEqual(
    [hostsOf(bob), peopleOf(bob)],
    [
      ["for all", "personal"],
      ["owner", "early"],
    ],
  );
  assert.deepEqual(selectionOf(bob), ["Personal", "Team", "Ops"]);
  assert.deepEqual([teamUserHasShared(owner.state), teamUserHasInvited(owner.state)], [true, true]);
  owner.device.state.dispatch(setUserClosedTeamOnboarding(true));
  assert.equal(selectPromotionBannerType(owner.state), undefined);

  await t.test("a start without the service keeps what is known of the team", async () => {
    const before = teamInfoSelector(bob.state);
    bob.device.state.dispatch(setUserProfile(userProfileFromSettings(bob.facade.settings).payload));
    assert.deepEqual(teamInfoSelector(bob.state), { ...before, team_permissions: [] });
    const { members } = await bob.ask(initPresenceEffect, undefined);
    assert.deepEqual(
      members.map(({ email }) => email),
      ["owner@example.com", "early@example.com"],
    );
  });

  await t.test("pictures and device keys come when the service has some", async () => {
    service.setAvatar(owner.email, Buffer.from("picture"));
    await bob.catchUp();
    await bob.until(({ avatars }) => avatars.length > 0);
    assert.deepEqual(bob.state.avatars, [{ id: owner.userId, base64: btoa("picture") }]);
    service.setAvatar(owner.email, null);
    await bob.catchUp();
    await bob.until(({ avatars }) => avatars.length === 0);

    service.setDeviceKey(deviceIdSelector(bob.state)!, "ssh-ed25519 AAAA");
    const users = await owner.ask(getAuthorizedKeys, undefined);
    const keys = users.map(({ devices }) => devices.map(({ public_key }) => public_key?.public_key));
    assert.deepEqual(keys, [[undefined], [undefined], ["ssh-ed25519 AAAA"]]);

    service.setAccount(bob.email, { schema: "v3" });
    const { objects } = await owner.ask(requests.getTeamMemberStaleEncryptionList, undefined);
    assert.deepEqual(
      objects.map(({ email }) => email),
      [bob.email],
    );
    service.setAccount(bob.email, { schema: "v5" });
  });

  const message = "The owner cannot leave while others are in the team.";
  await assert.rejects(owner.ask(requests.leaveTeam, undefined), { status: 400, message });
  await bob.ask(requests.leaveTeam, undefined);
  assert.deepEqual(
    [vaultsOf(bob), peopleOf(bob), teamInfoSelector(bob.state)],
    [["Personal: Editor"], [], null],
  );
  await bob.sync();
  assert.deepEqual([hostsOf(bob), selectPromotionBannerType(bob.state)], [["personal"], undefined]);
});

test("a member makes a vault; the owner reads it and adds a third user, who adds a fourth", async (t) => {
  const team = await startTeam(t, await startTestCloud(t));
  const { owner } = team;
  const [bob, cy, dee] = [await team.add("bob"), await team.add("cy"), await team.add("dee")];
  await bob.createVault("Lab", [bob, "Editor"]);
  await share(bob, "in the lab", "Lab");

  await owner.catchUp();
  assert.deepEqual([owner.vault("Lab").role, hostsOf(owner)], ["Owner", []]);
  await owner.setRole("Lab", owner, "Member");
  await owner.sync();
  assert.deepEqual([hostsOf(owner), selectionOf(owner)], [["in the lab"], ["Personal", "Team", "Lab"]]);

  await owner.setRole("Lab", cy, "Editor");
  await cy.catchUp();
  await cy.setRole("Lab", dee, "Member");
  await dee.catchUp();
  assert.deepEqual(hostsOf(dee), ["in the lab"]);

  await cy.setRole("Lab", owner, null);
  await owner.catchUp();
  assert.deepEqual([owner.vault("Lab").role, hostsOf(owner)], ["Owner", []]);

  const { id } = cy.vault("Lab");
  for (const _time of ["first", "again"]) unwrap(await cy.ask(requests.deleteVault, id!));
  await dee.catchUp();
  assert.deepEqual([hostsOf(dee), vaultsOf(dee)], [[], ["Personal: Editor", "Team: Editor"]]);
});

test("a retry doubles no team and no invitation, and every failure is told", async (t) => {
  const service = await startTestCloud(t);
  const ada = await Teammate.signUp(t, service, "ada");
  const invites = [" bob@example.com ", " ", "rubbish"].map((email) => ({ email, role: "Editor" as const }));
  const create = (teamName: string, some = invites) =>
    ada.ask(requests.createTeamWithInvites, { createTeam: true, teamName, force2fa: false, invites: some });
  const isAway = { status: 0, message: "Network error" };

  service.answerNext("createTeam", "lost");
  await assert.rejects(create("First"), isAway);
  service.answerNext("uploadTeamEncryptionKey", 500, 500, 500, 500);
  await assert.rejects(create("Second"), { status: 500 });
  service.answerNext("uploadTeamEncryptionKey");
  service.answerNext("inviteTeamMember", "lost");
  await assert.rejects(create("Third", invites.slice(0, 1)), isAway);
  await assert.rejects(create("Fourth", invites.slice(1)), { status: 400 });
  await create("Fifth");
  assert.equal(teamInfoSelector(ada.state)?.name, "First");
  assert.ok(ada.vault("Team").encryptionKeyId);
  const mailCount = () => service.readMails().filter(({ to }) => to === "bob@example.com").length;
  const [invite, ...others] = ada.state.user.team_invites;
  assert.deepEqual([invite?.email, others, mailCount()], ["bob@example.com", [], 1]);
  await assert.rejects(ada.ask(requests.resendTeamInvite, invite!), { status: 429 });
  t.mock.timers.enable({ apis: ["Date"], now: Date.now() + 61_000 });
  await ada.ask(requests.resendTeamInvite, invite!);
  t.mock.timers.reset();
  assert.equal(mailCount(), 2);

  await ada.ask(requests.modifyTeam, { name: "Renamed", realtime_collaboration: false });
  const { name, realtime_collaboration } = teamInfoSelector(ada.state)!;
  assert.deepEqual([name, realtime_collaboration], ["Renamed", false]);
  await assert.rejects(
    ada.createVault("Team", [ada, "Editor"]),
    (error: Error) => Object(error.cause).status === 400,
  );

  await ada.sync();
  await service.close();
  const teamOwnerId = ada.userId;
  const vault = { vaultName: "Lab", newVaultMembers: [] };
  for (const result of [
    await ada.ask(requests.createVaults, { teamOwnerId, vaults: [vault] }),
    await ada.ask(requests.deleteVault, 1),
    await ada.ask(requests.grantAccessToVaults, { memberId: 2, vaults: [] }),
    await ada.ask(requests.rejectAccessToVaults, { user_id: 2 }),
  ]) {
    assert.deepEqual(result, { ok: false, error: new RequestError({ message: "Network error" }) });
  }
  await assert.rejects(ada.ask(requests.modifyTeam, { name: "Away" }), isAway);
  await assert.rejects(ada.ask(requests.generateInvitationLink, { createTeam: false }), isAway);
  assert.equal(ada.vault("Team").name, "Team");
});

test("a team comes with a sign-up, or with its invitation link", async (t) => {
  const service = await startTestCloud(t);
  const ada = await Teammate.signUp(t, service, "ada");
  const { url } = await ada.ask(requests.generateInvitationLink, { createTeam: true, teamName: "Linked" });
  assert.match(await (await fetch(url)).text(), /Join Linked/);
  await ada.ask(logout, undefined);
  await ada.ask(requests.signUpAndCreateTeam, {
    email: "bob@example.com",
    password: "another horse",
    teamName: "New",
  });
  assert.deepEqual(
    [teamInfoSelector(ada.state)?.name, vaultsOf(ada)],
    ["New", ["Personal: Editor", "Team: Owner"]],
  );
});
