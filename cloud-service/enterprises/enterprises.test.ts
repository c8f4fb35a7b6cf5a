/*
 * Runs the enterprise feature from end to end: the operator's command in its own process, a test
 * service and several signed-up clients. The steps build on each other in one folder, from
 * founding the enterprise to creating a department, joining it, being rejected, being granted
 * access and logging out. Subtests cover places with maps and the accounts that must be refused.
 * Because later checks count members and departments, moving or adding a step can change the
 * expected numbers.
 */
import assert from "node:assert/strict";
import { execFile } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { promisify } from "node:util";
import { takeEvery } from "typed-redux-saga";
import { logout, updateUserFullName } from "#shared/actions/account.ts";
import { closeDialog, destroyDialog, handleShowDialog, showDialogImpl } from "#shared/actions/dialogs.ts";
import { grantAccessToVaults, rejectAccessToVaults } from "#shared/actions/team.ts";
import { unwrap } from "#shared/result.ts";
import { setAuthorized } from "#shared/state/authorized.ts";
import * as plan from "#shared/state/enterprise-plan.ts";
import {
  isAccessGrantedToUserSelector,
  isEnterprisePlanSelector,
  isTeamSelector,
} from "#shared/state/user.ts";
import { startTeam, Teammate } from "#testing/team.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { startTestCloud } from "../../background-process/src/api/test-cloud.ts";
import { makeHost } from "../../background-process/src/storage/test-actions.ts";
import { password, signUp } from "../test-client.ts";

/**
 * The command starts through the service's real entry point, so its argument handling is tested
 * too.
 */
const script = join(import.meta.dirname, "../main.ts");

/** Replaces the windows: notes the step at which the enterprise's dialog is asked for, and closes it at once. */
function watchDialog({ device }: Teammate): unknown[] {
  const steps: unknown[] = [];
  device.runner.run(function* () {
    yield* takeEvery(showDialogImpl.request, ({ payload, meta }) => {
      // A step equal to the last one noted is skipped, so the list shows changes of step and not
      // how often the dialog was requested.
      if (payload.props?.initialStep !== steps.at(-1)) steps.push(payload.props?.initialStep);
      // Answers the request under its own id, so that whoever asked for the dialog can go on.
      device.state.dispatch(showDialogImpl.success("sign-up", meta.requestId));
    });
  });
  return steps;
}

test("the people of an enterprise found and join its departments", async (t) => {
  const folder = temporaryFolder(t);
  const service = await startTestCloud(t, folder);
  // Works on the folder of the running service, so two processes have the same database open.
  const command = (...args: string[]) =>
    promisify(execFile)(process.execPath, [script, "enterprise", "--data", join(folder, "cloud"), ...args]);
  const [logo, largeLogo] = [join(folder, "logo.png"), join(folder, "large.png")];
  writeFileSync(logo, "picture");
  // 201 KB is just above the limit of 200 KB.
  writeFileSync(largeLogo, Buffer.alloc(201 * 1024));
  // The capital letter checks that the domain is lowercased before it is stored.
  const acme = ["--name", "Acme", "--domain", "Example.com"];
  // All three fail before the command opens the database, so they can run side by side and leave
  // no enterprise behind.
  await Promise.all([
    assert.rejects(command("--name", "Acme"), /Usage/),
    assert.rejects(command(...acme, "--place", "Nowhere at all"), /No town is called/),
    assert.rejects(command(...acme, "--logo", largeLogo), /200 KB/),
  ]);
  // This owner has a team before the enterprise exists. That team belongs to no enterprise, which
  // is why the owner is refused later despite a matching address.
  const { owner: outside } = await startTeam(t, service, "outside");
  await command(...acme, "--logo", logo, "--place", "Berlin");
  await command("--name", "Rival", "--domain", "rival.example");

  const ada = await Teammate.signUp(t, service, "ada");
  const { id, user_location: location, ...info } = await ada.ask(plan.getEnterpriseInfo, "");
  const icon_url = `data:image/png;base64,${btoa("picture")}`;
  // The count of 2 is Ada and the outside owner: having a team elsewhere shuts somebody out but
  // does not take them out of the count.
  assert.deepEqual(info, { name: "Acme", icon_url, user_count_with_matched_domains: 2, departments: [] });
  assert.deepEqual(location, {
    city: "Berlin",
    region: "Berlin",
    country_code: "DE",
    text: "Berlin, Germany",
  });

  await t.test("places and maps", async () => {
    await ada.ask(plan.getPlaceSuggestions, "sao pa");
    const [first] = plan.enterprisePlaceSuggestionsSelector(ada.state);
    assert.equal(first?.country_code, "BR");
    const map = await ada.ask(plan.getMap, first.text);
    // Asks for at least 1,000 characters of path, so a map without land would fail.
    assert.match(atob(map.replace("data:image/svg+xml;base64,", "")), /<path d="M.{1000}/);
    await assert.rejects(ada.ask(plan.getMap, "Nowhere at all"), { status: 404 });
  });

  // The service does the work but its answer never arrives, which the client reports as status 0.
  service.answerNext("createEnterpriseDepartment", "lost");
  await assert.rejects(ada.ask(plan.createDepartment, { name: "Ops", location }), { status: 0 });
  // The repeat under another name must return the first department, so the list below still holds
  // one entry, called "Ops".
  const department = await ada.ask(plan.createDepartment, { name: "Ops again", location });
  assert.deepEqual((await ada.ask(plan.getEnterpriseInfo, "DE")).departments, [
    { ...department, name: "Ops" },
  ]);
  // Bob has to see this host once he is let in, which shows that he can decrypt the department's
  // vault.
  await ada.store.setHost(makeHost("of the department").clone(ada.inVault("Team")));
  await ada.sync();

  await t.test("nobody else gets in", async () => {
    const [unconfirmed, rival] = [
      await signUp(service),
      await Teammate.signUp(t, service, "eve@rival.example"),
    ];
    // One account lacks a confirmed address, the other has a team outside; both must be refused by
    // every operation tried here.
    for (const { api } of [unconfirmed, outside.facade]) {
      assert.equal((await api.bulkAccount()).enterprise, null);
      for (const attempt of [
        () => api.getEnterprise(),
        () => api.joinEnterpriseDepartment(department.id),
        () =>
          api.createEnterpriseDepartment({
            create_departments: [{ name: "Own", location, encrypted_key: "AAAA" }],
          }),
        () => api.getEnterpriseUsageStatistics(),
        () => api.sendEnterpriseUsageReport(),
        () => api.getEnterpriseMap(location.text),
      ]) {
        await assert.rejects(attempt, { status: 403 });
      }
    }
    // A department of another enterprise and a team that is no department look the same as one
    // that doesn't exist.
    await assert.rejects(rival.ask(plan.joinDepartment, { department: department.id }), { status: 404 });
    await assert.rejects(ada.ask(plan.joinDepartment, { department: outside.state.user.team!.id! }), {
      status: 404,
    });

    const { api } = rival.facade;
    const { token } = await rival.facade.getSecurityToken(password);
    await api.changeEmail({ email: "eve@example.com", security_token: token });
    assert.equal((await api.bulkAccount()).enterprise?.name, "Rival", "the new address is not confirmed");
  });

  const bob = await Teammate.signUp(t, service, "bob");
  const { dispatch } = bob.device.state;
  const steps = watchDialog(bob);
  const requestMeta = { requestId: "sign-in" };
  dispatch(handleShowDialog({ dialogData: { dialog: "SignInScreen", target: "all-windows" }, requestMeta }));
  dispatch(setAuthorized(true));
  await bob.catchUp();
  // While the sign-in dialog is still open, the enterprise dialog must not be requested.
  assert.deepEqual(steps, []);
  dispatch(closeDialog("sign-in"));
  dispatch(destroyDialog("sign-in"));
  await bob.ask(updateUserFullName, { firstName: "Bob", lastName: "Brown" });
  const joinOps = () => bob.ask(plan.joinDepartment, { department: department.id });
  await joinOps();
  // Joining the same department twice must succeed without a further step or an error.
  await joinOps();
  assert.deepEqual(steps, ["enterpriseIntro", "confirmLocation", "pendingAccess"]);

  unwrap(await ada.ask(rejectAccessToVaults, { user_id: bob.userId }));
  await bob.catchUp();
  const standing = () =>
    [
      isEnterprisePlanSelector,
      isTeamSelector,
      plan.isEnterpriseAccessPendingSelector,
      isAccessGrantedToUserSelector,
    ].map((selector) => selector(bob.state));
  // In the order of the selectors above: still of the enterprise, not yet in a team, access
  // pending, not granted.
  assert.deepEqual(standing(), [true, false, true, false]);
  await joinOps();
  // Bob has asked to join but waits, so Ada is the one member counted.
  assert.deepEqual(await ada.ask(plan.getEnterpriseUsageStatistics, undefined), {
    departments_count: 1,
    members_count: 1,
  });
  // No extra vaults are named, yet the department's host arrives, since the default vault comes
  // with membership.
  unwrap(await ada.ask(grantAccessToVaults, { memberId: bob.userId, vaults: [] }));
  await bob.catchUp();
  assert.deepEqual(standing(), [true, true, false, true]);
  assert.deepEqual(
    bob.store.getHosts().map(({ label }) => label),
    ["of the department"],
  );

  await bob.ask(plan.sendEnterpriseUsageReport, undefined);
  const { to, text } = service.readMails()[0]!;
  // Bob now fills a slot, so the members have gone from 1 to 2.
  assert.deepEqual([to, text], [bob.email, "Acme in Vellmar. Departments: 1. Members: 2."]);
  assert.equal(plan.enterpriseNameSelector(bob.state), "Acme");
  await bob.ask(logout, undefined);
  assert.equal(plan.enterpriseNameSelector(bob.state), "");
});
