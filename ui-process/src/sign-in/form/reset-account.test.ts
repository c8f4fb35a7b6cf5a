/*
 * Runs whole devices against a test cloud to show what becomes of an account and its hosts when
 * the password is reset, and what a start without the service address tells the user. In the first
 * test two devices share one account and the order matters: both must hold the hosts before the
 * reset, and one must sign up again before the other can log in with the new password. The second
 * test restarts one device on the same user data.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { keepPicture } from "#testing/keychain.ts";
import { button, enter, field, STRONG_PASSWORD, shows } from "#testing/sign-in.ts";
import { followLatestLink } from "#testing/team.ts";
import { settled, startDevice } from "../../../../background-process/src/account/test-program.ts";
import { startTestCloud } from "../../../../background-process/src/api/test-cloud.ts";

const email = "ada@example.com";

test("a reset asks the devices to log in, and what they hold goes to the new account of the address", async (t) => {
  const service = await startTestCloud(t);
  const [here, there] = await Promise.all([startDevice(t, service), startDevice(t, service)]);
  await Promise.all([settled(here), settled(there)]);
  await here.ask("EMAIL_SIGN_UP", { email, password: "the forgotten one" });
  const jump = await here.ask("SAVE_HOST", { host: { label: "jump", address: "192.0.2.1" } });
  // The chain makes inner refer to jump, so jump has to be saved first and its answer put in here.
  // This reference and the port are what the last assertion looks for after the move to the new
  // account.
  const ssh_config = { port: 2200, host_chain: { hosts_chain: [jump] } };
  await here.ask("SAVE_HOST", { host: { label: "inner", address: "192.0.2.2", ssh_config } });
  await here.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
  await there.ask("LOGIN", { username: email, password: "the forgotten one", rememberPassword: true });
  await there.showsHosts("inner", "jump");
  await here.ask("RESET_PASSWORD", email);
  await followLatestLink(service, email);
  for (const { page } of [here, there]) await shows(page, /Your session has expired/);

  const { page } = here;
  await enter(page, /^Password/, STRONG_PASSWORD);
  await button(page, "Sign up again").waitFor();
  await keepPicture(page, "log-in-after-reset");
  await button(page, "Sign up again").click();
  assert.equal(await field(page, "Email").inputValue(), email);
  await keepPicture(page, "sign-up-again");
  await enter(page, /^Encryption password/, STRONG_PASSWORD);
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await here.showsHosts("inner", "jump");
  await here.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");

  await button(there.page, "Log out").click();
  await shows(there.page, "Confirm logout");
  // With the confirmation open, more than one button can bear this name, and a click on an
  // ambiguous locator throws; last() takes the latest in document order.
  await button(there.page, "Log out").last().click();
  await shows(there.page, "2 hosts would be lost.");
  await keepPicture(there.page, "log-out-after-reset");
  await button(there.page, "Cancel").click();
  await enter(there.page, /^Password/, STRONG_PASSWORD);
  await there.page.getByRole("dialog").waitFor({ state: "detached" });
  for (const device of [there, here]) {
    await device.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
    await device.showsHosts("inner", "jump");
    const inner = await device.page.evaluate(
      () => storeForUi.store.getState().entities.hosts.find(({ label }) => label === "inner")!.ssh_config,
    );
    // Labels are compared, not identifiers. A lost chain gives undefined, which fails the
    // comparison with 2200 and "jump" instead of throwing here.
    const chain = inner?.host_chain?.hosts_chain.map(({ label }) => label);
    assert.deepEqual([inner?.port, chain], [2200, ["jump"]]);
  }
});

test("a start without the address of the service where the account is says so", async (t) => {
  const service = await startTestCloud(t);
  const device = await startDevice(t, service);
  await settled(device);
  await device.ask("EMAIL_SIGN_UP", { email, password: STRONG_PASSWORD });
  await device.ask("SYNC_SEQUENTIALLY", "does-not-block-ui");
  // Read before the program quits and given to the second start, so that this one finds the
  // account of the first.
  const { userDataPath } = device.program;
  await device.program.quit();
  const { page } = await startDevice(t, undefined, { userDataPath });
  await shows(page, `start it with BACKEND_URL=${service.address}`);
  await keepPicture(page, "another-service");
});
