/*
 * Drives the running program's port forwarding screen through its wizard, form, card menu and
 * keyboard, and checks the results in storage and by sending real requests through the tunnels.
 * The sub-tests run in order and lean on what earlier ones left behind: the host "gate" is saved
 * in the first and picked in the next two, while the "remote" rule made by the second is edited,
 * duplicated and looked for after a restart. Moving or skipping one therefore breaks others. The
 * helpers at the top read the shared `page` variable when called, so they follow the new window
 * after the restart.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Host } from "#shared/records/host.ts";
import { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { updateEntities } from "#shared/state/entities.ts";
import { placedIn, teamActions } from "#shared/vaults/test-team.ts";
import { saveRecord } from "#testing/connection-flow.ts";
import { dispatchAll, panel, storedHosts } from "#testing/forms.ts";
import { freePort } from "#testing/free-port.ts";
import { card, drawnLabels, grid } from "#testing/lists.ts";
import {
  runningMark,
  saveRule,
  startDownloadServer,
  startOnForwardingScreen,
  startRule,
  storedRules,
} from "#testing/port-forwarding.ts";
import { startServerWithKey, trustServer } from "#testing/saved-host.ts";
import { untilEqual } from "#testing/tab-bar.ts";

test("making and editing rules", async (t) => {
  // These two are reassigned by the restart sub-test, hence `let`.
  let { program, page } = await startOnForwardingScreen(t);
  const web = await startDownloadServer(t, 30);
  const { sshd, saveHost } = await startServerWithKey(t, page);
  await trustServer(page, sshd);
  // Each rule type listens on a port of its own, so tunnels started by earlier sub-tests can go on
  // running beside later ones.
  const [local, remote, dynamic] = [await freePort(), await freePort(), await freePort()];
  const button = (name: string) => page.getByRole("button", { name, exact: true }).filter({ visible: true });
  const field = (label: string) => panel(page).getByRole("textbox", { name: label });
  // Keys typed through `page.keyboard` go to whatever has the focus, so the wizard steps wait for
  // this before typing. It matches a field that is also the focused element.
  const untilFocused = (label: string) => field(label).and(page.locator(":focus")).waitFor();
  const stored = async (label: string) => (await storedRules(page)).find((rule) => rule.label === label);
  // "Remove Host" appears once a host has been taken, so waiting for it keeps the next step from
  // running ahead of the choice.
  const pickHost = async (label: string) => {
    await button("Hosts").last().click();
    await page.getByRole("group", { name: "Select Host" }).getByTitle(label, { exact: true }).click();
    await button("Remove Host").waitFor();
  };
  // Waiting until the panel is detached keeps a following step from finding fields of the form
  // that is going away.
  const close = async () => {
    await panel(page).getByRole("button", { name: "close-form" }).click();
    await panel(page).waitFor({ state: "detached" });
  };
  const chooseInMenu = async (label: string, name: string) => {
    await card(page, label).click({ button: "right" });
    await page.getByRole("menuitem", { name }).click();
  };

  await t.test("the wizard makes a Local rule once, and its host on the way", async () => {
    await page.getByText("Set up port forwarding").waitFor();
    await button("New forwarding").click();
    await button("Continue").click();
    await untilFocused("Local port number");
    // An empty port must not let the wizard go on.
    assert.ok(await button("Continue").isDisabled());
    // The newline is typed as Enter, which takes the wizard to its next step without a click on
    // "Continue".
    await page.keyboard.type(`${local}\n`);
    await button("Select a host").click();
    await page.getByPlaceholder("IP or Hostname", { exact: true }).fill("127.0.0.1");
    await button("Save").click();
    await untilFocused("Destination address");
    await page.keyboard.type("127.0.0.1");
    await page.keyboard.press("Tab");
    await page.keyboard.type(String(web.port));
    await page.keyboard.press("Enter");
    await untilFocused("Label");
    await page.keyboard.type("Local Rule");
    // Nothing may be stored before "Done", although every field has been filled in by now.
    assert.deepEqual(await storedRules(page), []);
    // The double click would show a wizard that saves twice: the list below must hold "Local Rule"
    // once.
    await button("Done").dblclick();
    await page.getByText("Edit Port Forwarding").waitFor();
    assert.deepEqual(await drawnLabels(page), ["Local Rule"]);
    await close();

    // The rule must connect to its host as that is stored now.
    const [created] = await storedHosts(page);
    // Read the wizard's host before this line, since `storedHosts` is destructured by position and
    // "gate" would add a second entry.
    const gate = await saveHost("gate");
    const { username, ssh_key } = gate.ssh_config!.identity!;
    // The wizard gave the host just an address. Here it gets the server's port, an identity and
    // "gate" as a host to go through, so the start below works only with the host's present
    // settings, not those from when the rule was made.
    const ssh_config = {
      port: sshd.port,
      identity: { username, ssh_key },
      host_chain: { hosts_chain: [gate] },
    };
    await saveRecord(page, "SAVE_HOST", { host: { ...created, label: "behind", ssh_config } });
    await startRule(page, "Local Rule");
    assert.ok(await web.throughPort(local));
  });

  await t.test("the form makes a Remote rule, which is saved by starting it", async () => {
    await button("More").click();
    await page.getByRole("menuitem", { name: "Remote Forwarding" }).click();
    await untilFocused("Label");
    // The form's own menu stays disabled while the new rule is still without its fields.
    assert.ok(await page.getByTestId("port-forwarding-form-more-button").isDisabled());
    await page.keyboard.type("remote");
    await pickHost("gate");
    await field("Remote port number").fill(String(remote));
    await field("Destination address").fill("127.0.0.1");
    await field("Destination port number").fill(String(web.port));
    // The form is still open and nothing has been pressed to save it, so the start itself has to
    // store the rule first.
    await startRule(page, "remote");
    assert.ok(await web.throughPort(remote));
    await close();
  });

  await t.test("a skipped wizard hands its Dynamic rule to the form, which opens from then on", async () => {
    await button("New forwarding").click();
    await page.getByRole("radio", { name: "Dynamic" }).click();
    await button("Skip wizard").click();
    await pickHost("gate");
    await field("Local port number").fill(String(dynamic));
    // A Dynamic rule has no fixed destination, so the form must leave that field out.
    assert.equal(await field("Destination address").count(), 0);
    await close();
    // The label was not typed anywhere: the rule got "Dynamic Rule" by itself.
    await startRule(page, "Dynamic Rule");
    assert.ok(await web.throughProxy(dynamic));

    // The same button now leads straight to the form, with no choice of type in between. The port
    // typed there has to survive the change to the wizard, whose first "Continue" passes the type
    // step. Closing it leaves no rule, as the list after the restart confirms.
    await button("New forwarding").click();
    await field("Local port number").fill("4321");
    await button("Open Port Forwarding Wizard").click();
    await button("Continue").click();
    assert.equal(await field("Local port number").inputValue(), "4321");
    await close();
  });

  await t.test(
    "fields take only what a rule can hold, and an invalid rule is not left silently",
    async () => {
      await card(page, "remote").click();
      // The click selects the card and the key opens its form.
      await page.keyboard.press("e");
      await field("Remote port number").fill("");
      // Keys are pressed one by one, as the field filters them while typing. The "x" is dropped,
      // and the last zero too, because 70000 is above the highest port 65535, which leaves 7000.
      await field("Remote port number").pressSequentially("7x0000");
      await field("Bind address").fill("");
      await field("Bind address").pressSequentially("localhost");
      // The field named "Remote port number" is kept in `local_port`, the port that the rule
      // listens on, whichever side that is.
      const saved = async () => {
        const rule = await stored("remote");
        return `${rule?.bound_address}:${rule?.local_port}`;
      };
      // The form saves by itself while one types, so storage is polled until it has caught up.
      await untilEqual(saved, "localhost:7000");
      await field("Bind address").fill("");
      await untilEqual(saved, "127.0.0.1:7000");
      assert.equal(await field("Bind address").inputValue(), "");
      assert.ok(await web.throughPort(remote), "A running tunnel stays as it was started");

      // Without a port the rule is invalid, so Escape asks first. Discarding goes back to the last
      // valid state that was saved, port 7000.
      await field("Remote port number").fill("");
      await page.keyboard.press("Escape");
      await button("Discard changes").click();
      await panel(page).waitFor({ state: "detached" });
      assert.equal(await saved(), "127.0.0.1:7000");
    },
  );

  await t.test("copies get labels of their own and do not run", async () => {
    // Both copies are made from the original, so the second has to see that "(1)" is taken and
    // count on to "(2)".
    for (const copy of ["remote (1)", "remote (2)"]) {
      await chooseInMenu("remote", "Duplicate");
      await card(page, copy).waitFor();
      // The card is awaited first, since a count of 0 would also hold while the copy is not drawn
      // yet.
      assert.equal(await runningMark(page, copy).count(), 0);
    }
    await runningMark(page, "remote").waitFor();
  });

  await t.test("the rules outlast a restart, stopped, and are found by their text", async () => {
    await program.quit();
    // The same user data folder is passed on, so the rules must come from disk. The parentheses
    // are needed because a statement that starts with a brace would be read as a block.
    ({ program, page } = await startOnForwardingScreen(t, program.userDataPath));
    const labels = ["Dynamic Rule", "Local Rule", "remote", "remote (1)", "remote (2)"];
    await untilEqual(async () => String(await drawnLabels(page)), String(labels));
    assert.equal(await grid(page).getByRole("img", { name: "Connected" }).count(), 0);
    await button("Open search").last().click();
    // No label contains "socks", so the match has to come from the other text that the search
    // looks at, the rule's own.
    await page.keyboard.type("socks");
    await untilEqual(async () => String(await drawnLabels(page)), "Dynamic Rule");
    // Clears the search through its focused field, or the cards of the next sub-tests would stay
    // hidden.
    await page.locator(":focus").fill("");
  });

  await t.test("starting a rule with a port of 0 opens its form at that field", async () => {
    // `remote_port` is what the form shows as "Destination port number", so that is the field to
    // be focused.
    await saveRule(page, "nowhere", (await storedHosts(page))[0]!, { remote_port: 0 });
    await card(page, "nowhere").dblclick();
    await untilFocused("Destination port number");
    await close();
  });

  await t.test(
    "a view-only rule can be started but not changed, and another vault takes a new rule's host",
    async () => {
      const own = await storedHosts(page);
      // `placedIn(2)` comes after the spread so that it overrides the place of the user's own
      // "gate". The copy also needs a `local_id` of its own to stand beside it.
      const gate = new Host({ ...own.find(({ label }) => label === "gate"), ...placedIn(2), local_id: 900 });
      const fields = {
        ...(await stored("Dynamic Rule")),
        ...placedIn(2),
        local_id: 901,
        label: "audit",
        host: gate,
      };
      await dispatchAll(page, [
        updateEntities({ hosts: [...own, gate], portForwardingRules: [new PortForwardingRule(fields)] }),
        ...teamActions({ Team: "Editor", Audit: "Member" }),
      ]);
      await card(page, "audit").click({ button: "right" });
      await page.getByRole("menuitem", { name: "Connect" }).waitFor();
      // Counted after "Connect" is visible, as a menu that has not opened would have none of these
      // entries either.
      assert.equal(await page.getByRole("menuitem", { name: /Duplicate|Remove|Move to/ }).count(), 0);
      await page.getByRole("menuitem", { name: "Connect" }).click();
      await runningMark(page, "audit").waitFor();
      await chooseInMenu("audit", "View");
      assert.ok(await field("Local port number").isDisabled());
      await close();

      await button("More").click();
      await page.getByRole("menuitem", { name: "Local Forwarding" }).click();
      await pickHost("gate");
      await panel(page)
        .getByRole("button", { name: /^Vault/ })
        .click();
      await page.getByRole("menuitem", { name: /Team/ }).click();
      // The picked host lies in another vault than the one just chosen, so it is taken off the
      // rule.
      await button("Remove Host").waitFor({ state: "detached" });
    },
  );
});
