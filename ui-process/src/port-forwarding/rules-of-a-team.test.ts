/*
 * Checks port forwarding for a signed-in member of a team, against a test cloud and real SSH
 * tunnels. Ada owns the team and shares the view-only rule "audit"; Bob's program is the one being
 * clicked, and the stores of both show what has been synced. The sub-tests share one window and
 * build on each other: "socks" serves as the proxy of "proxied", the sort order stays set, and a
 * wizard left open by one is used by the next two.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Host } from "#shared/records/host.ts";
import { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { answer, connectionFlow, saveRecord } from "#testing/connection-flow.ts";
import { panel } from "#testing/forms.ts";
import { freePort, isPortOpen } from "#testing/free-port.ts";
import { cardMenuEntries, chooseInCardMenu, showHosts } from "#testing/hosts-screen.ts";
import { card, chooseInHeader, drawnLabels } from "#testing/lists.ts";
import {
  openForwardingScreen,
  runningMark,
  saveRule,
  startDownloadServer,
  startRule,
  storedRules,
} from "#testing/port-forwarding.ts";
import { startServerWithKey } from "#testing/saved-host.ts";
import { untilEqual } from "#testing/tab-bar.ts";
import { startTeam } from "#testing/team.ts";
import { startProgramOf } from "#testing/team-program.ts";
import { startTestCloud } from "../../../background-process/src/api/test-cloud.ts";

test("the rules of a signed-in member of a team", { timeout: 600_000 }, async (t) => {
  const service = await startTestCloud(t);
  const { owner, add } = await startTeam(t, service, "ada");
  const bob = await add("bob");
  // Bob is just a Member here, which makes what lies in this vault view-only for him.
  await owner.createVault("Audit", [owner, "Editor"], [bob, "Member"]);
  const audited = new Host({ label: "audited", address: "127.0.0.1", ...owner.inVault("Audit") });
  await owner.store.setHost(audited);
  // Rule and host are given the same vault, so that Bob receives the host along with the rule that
  // needs it.
  const proxyRule = { label: "audit", pf_type: "Dynamic Rule", local_port: 1080, host: audited } as const;
  await owner.store.setPortForwardingRule(
    new PortForwardingRule({ ...proxyRule, ...owner.inVault("Audit") }),
  );
  // Has to come before Bob's program starts, as the card awaited below exists only if the rule has
  // reached the cloud.
  await owner.sync();

  const device = await startProgramOf(t, service, bob);
  const { page } = device;
  await openForwardingScreen(page);
  await card(page, "audit").waitFor();
  const web = await startDownloadServer(t, 1);
  const { sshd, saveHost } = await startServerWithKey(t, page);
  const gate = await saveHost("gate");
  const socks = await saveRule(page, "socks", gate, { pf_type: "Dynamic Rule" });
  const button = (name: string) => page.getByRole("button", { name, exact: true }).filter({ visible: true });
  const close = async () => {
    await panel(page).getByRole("button", { name: "close-form" }).click();
    await panel(page).waitFor({ state: "detached" });
  };

  await t.test("a question waits until the screen is shown again", async () => {
    // The server is held, so that the question comes only after the user has left.
    process.kill(sshd.pid, "SIGSTOP");
    // The `finally` lets the server go on even if a click fails, or it would stay frozen for
    // whatever follows.
    try {
      await card(page, "socks").dblclick();
      await showHosts(page);
    } finally {
      process.kill(sshd.pid, "SIGCONT");
    }
    // Awaited as attached, not as visible, because the hosts screen is the one being shown. The
    // question is in the page by then, yet no connection flow may be found until the user comes
    // back.
    await page
      .getByText(/can not be established/)
      .first()
      .waitFor({ state: "attached" });
    assert.equal(await connectionFlow(page).count(), 0);
    await openForwardingScreen(page);
    // Coming back must also give the question the focus, so that it can be answered from the
    // keyboard.
    await connectionFlow(page).and(page.locator(":focus-within")).waitFor();
    await answer(page, /can not be established/);
    await runningMark(page, "socks").waitFor();
    assert.ok(await web.throughProxy(socks.port));
  });

  await t.test("a rule connects through its host's proxy, and ends with that proxy", async () => {
    const behind = await saveHost("behind");
    // The proxy is the tunnel of the running "socks" rule, so the new rule's connection depends on
    // another rule of the same program.
    const proxy = { type: "socks", hostname: "127.0.0.1", port: socks.port };
    await saveRecord(page, "SAVE_HOST", { host: { ...behind, ssh_config: { ...behind.ssh_config, proxy } } });
    const { port } = await saveRule(page, "proxied", behind, { remote_port: web.port });
    await startRule(page, "proxied");
    assert.ok(await web.throughPort(port));
    // A double click on a running rule stops it. The proxy goes with it, so "proxied" has to end
    // as well, say so in an alert and give its port back.
    await card(page, "socks").dblclick();
    await page.getByRole("alert").getByText("Forwarding stopped: proxied").waitFor();
    assert.equal(await isPortOpen(port), false);
  });

  await t.test("rules are sorted, and reach another device", async () => {
    // This order stays on for the rest of the test, and the double click further down counts on
    // it.
    await chooseInHeader(page, "Sort options", "Z to A");
    await untilEqual(() => drawnLabels(page), ["socks", "proxied", "audit"]);
    // The program sends its changes first, and then Bob's separate store fetches them, as another
    // device would. The result is sorted because the order in that store does not matter here.
    await device.ask("SYNC_ON_PUSH_NOTIFICATION");
    await bob.catchUp();
    const arrived = bob.store.getPortForwardingRules().map(({ label, host }) => `${label} ${host.label}`);
    assert.deepEqual(arrived.sort(), ["audit audited", "proxied behind", "socks gate"]);
  });

  await t.test("a view-only rule is not removed by the Delete key", async () => {
    assert.deepEqual(await cardMenuEntries(page, "audit"), ["Connect", "View"]);
    await card(page, "audit").click();
    await page.keyboard.press("Delete");
    // Opening the form afterwards is the proof that the keys were handled: once the panel is
    // there, a question caused by Delete would be there too.
    await page.keyboard.press("e");
    await panel(page).waitFor();
    assert.equal(await page.getByText("Remove a rule").count(), 0);
    await close();
  });

  await t.test("the wizard's picture plays unless the system asks for less movement", async () => {
    await button("New forwarding").click();
    // The setting is changed while the picture is on screen, so the media query has to stop the
    // film and start it again without a new render. The wizard stays open for the next sub-test.
    await page.emulateMedia({ reducedMotion: "reduce" });
    const picture = panel(page).getByRole("img", { name: /^This device/ });
    const countAnimations = () => picture.evaluate((svg) => svg.getAnimations({ subtree: true }).length);
    await untilEqual(countAnimations, 0);
    await page.emulateMedia({ reducedMotion: "no-preference" });
    // It is enough that something moves; the exact number would tie the test to the details of the
    // film.
    await untilEqual(async () => (await countAnimations()) > 0, true);
  });

  await t.test("a wizard whose save fails stays on its last step and says so", async () => {
    const doomed = await saveHost("doomed");
    // Goes on in the wizard that the sub-test before has opened.
    await page.getByRole("radio", { name: "Dynamic" }).click();
    await button("Continue").click();
    await panel(page)
      .getByRole("textbox", { name: "Local port number" })
      .fill(String(await freePort()));
    await button("Continue").click();
    await button("Select a host").click();
    await page.getByRole("group", { name: "Select Host" }).getByTitle("doomed", { exact: true }).click();
    await button("Done").waitFor();
    // The host is deleted after the wizard has taken it, so "Done" tries to save a rule whose host
    // is gone.
    await saveRecord(page, "DELETE_HOSTS_AND_GROUPS", { hosts: [doomed], groups: [] });
    await button("Done").click();
    await page.getByText("Changes could not be saved").waitFor();
    await button("Done").waitFor();
    // Still just "audit", "socks" and "proxied".
    assert.equal((await storedRules(page)).length, 3);
  });

  await t.test(
    "a double click starts no rule that has moved under the pointer after its first click",
    async () => {
      // The wizard is still open, with its preview at the top of the list. The first click closes
      // it, the cards move up, and "proxied" comes to lie under the resting pointer. The double
      // click is made from single mouse events so that the test can wait for this move in between.
      await card(page, "socks").hover();
      await page.mouse.down();
      await page.mouse.up();
      await untilEqual(() => drawnLabels(page), ["socks", "proxied", "audit"]);
      // A click count of 2 makes the browser report the second half of a double click, now on
      // another card.
      await page.mouse.down({ clickCount: 2 });
      await page.mouse.up({ clickCount: 2 });
      await untilEqual(() => panel(page).getByRole("textbox", { name: "Label" }).inputValue(), "proxied");
      await close();
      // An empty list means that no rule has even begun to start, neither the one first clicked
      // nor the one now under the pointer.
      assert.deepEqual(await page.evaluate(() => storeForUi.store.getState().portForwardings), []);
    },
  );

  await t.test("a running rule goes to the team from its form, with a copy of its host", async () => {
    // The rule must be running before it moves, as the last check of this sub-test is that its
    // tunnel survives the move.
    await startRule(page, "socks");
    await chooseInCardMenu(page, "socks", "Edit");
    await panel(page).getByRole("textbox", { name: "Label" }).fill("shared");
    await panel(page)
      .getByRole("button", { name: /^Vault/ })
      .click();
    await page.getByRole("menuitem", { name: /Team/ }).click();
    // Two questions follow one another: what to do about the credentials, and then whether the
    // host is to be copied, since the team cannot use a rule without it.
    await button("Move without credentials").click();
    await button("1 host gate").waitFor();
    await button("Copy").click();
    await panel(page)
      .getByRole("button", { name: /^Vault/ })
      .getByText("Team")
      .waitFor();
    await close();
    // Bob's program has to send first, or the owner's sync would find nothing new. The owner then
    // sees "shared" with its host, but not "proxied", which is still Bob's own.
    await device.ask("SYNC_ON_PUSH_NOTIFICATION");
    await owner.sync();
    const shared = owner.store.getPortForwardingRules().map(({ label, host }) => `${label} ${host.label}`);
    assert.deepEqual(shared.sort(), ["audit audited", "shared gate"]);
    assert.ok(await web.throughProxy(socks.port));
  });

  await t.test("a rule is copied to the team from its menu, with its host", async () => {
    await chooseInCardMenu(page, "proxied", "Copy to", "Team");
    await button("Copy without credentials").click();
    // Each entry tells whether the rule and its host are shared. A copy has to leave the original
    // pair unshared and add a shared pair, so a rule in the team that still points to Bob's own
    // host would show up as "true false".
    const places = async () =>
      (await storedRules(page))
        .filter(({ label }) => label.startsWith("proxied"))
        .map((rule) => `${rule.label} ${rule.is_shared} ${rule.host.is_shared}`)
        .sort();
    await untilEqual(places, ["proxied false false", "proxied true true"]);
  });

  await t.test("logging out frees the port", async () => {
    // Checked before logging out, as a port that was closed already would prove nothing
    // afterwards. The rule is called "shared" by now but still listens on the same port.
    assert.ok(await isPortOpen(socks.port));
    await device.ask("LOGOUT");
    await untilEqual(() => isPortOpen(socks.port), false);
  });
});
