/*
 * Runs the whole program and checks through its windows how vaults affect forms, lists, menus and
 * saving. The subtests share one page and one state and depend on their order: hosts and roles set
 * up early are used to the end, and a subtest that changes the roles puts them back. State is
 * mostly fed in by dispatching actions, while outcomes are read from the screen or from actions
 * caught on their way. The last subtest kills the background process, so nothing that needs it can
 * follow.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { windowFocused } from "#shared/actions/windows.ts";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { KnownHost } from "#shared/records/known-host.ts";
import { markLocal } from "#shared/relay/mark-local.ts";
import { updateEntities } from "#shared/state/entities.ts";
import { selectVaults } from "#shared/state/vaults.ts";
import { placedIn, teamActions } from "#shared/vaults/test-team.ts";
import { backgroundPid, dispatchAll, expectAction, field, panel } from "#testing/forms.ts";
import { cardMenuEntries, chooseInCardMenu, showHosts } from "#testing/hosts-screen.ts";
import { keepPicture } from "#testing/keychain.ts";
import { card, drawnLabels } from "#testing/lists.ts";
import { startProgram } from "#testing/program.ts";

test("vaults in the windows", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  // The store has to report an authorized user before any control is used.
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  const picker = page.getByRole("button", { name: "Select vaults" });
  // Locators are looked up anew on each use, so these can be defined before a panel exists.
  const vaultField = panel(page).getByRole("button", { name: /^Vault/ });
  const parentGroup = field(page, "Parent Group");
  // Waiting for the panel to leave the page keeps the next step from finding the old one.
  const closePanel = async () => {
    await panel(page).getByRole("button", { name: "close-form" }).click();
    await panel(page).waitFor({ state: "detached" });
  };
  // The card is clicked first so that the key acts on it. The label is the host's address here,
  // and waiting for an input with that value proves that the panel shows this host.
  const edit = async (label: string) => {
    await card(page, label).click();
    await page.keyboard.press("e");
    await panel(page).locator(`input[value="${label}"]`).waitFor();
  };

  // This must run before the team is dispatched below. As count() doesn't wait, the Label field is
  // awaited first, or zero could just mean that the form wasn't drawn yet.
  await t.test("are not mentioned without an account", async () => {
    await page.getByRole("button", { name: "New host" }).click();
    await field(page, "Label").waitFor();
    assert.deepEqual([await vaultField.count(), await picker.count()], [0, 0]);
    await closePanel();
  });

  // The index ties the lists together: "own" gets id 100 and no vault, "team" 101 in vault 1,
  // "ops" 102 in vault 2 and "audit" 103 in vault 3.
  const hosts = [{}, placedIn(1), placedIn(2), placedIn(3)].map(
    (place, index) =>
      new Host({ ...place, local_id: 100 + index, address: ["own", "team", "ops", "audit"][index] }),
  );
  // Audit is the one vault where the user is merely a Member, which makes it the read-only case
  // throughout.
  const roles = { Team: "Editor", Ops: "Editor", Audit: "Member" } as const;
  await dispatchAll(page, [updateEntities({ hosts }), ...teamActions(roles)]);

  await t.test("decide which forms can be edited", async () => {
    // Each case holds the card, the vault shown in its form, and whether the fields are disabled.
    const cases = [
      ["own", "Personal", false],
      ["team", "Team", false],
      ["audit", "Audit", true],
    ] as const;
    for (const [label, vault, isDisabled] of cases) {
      await edit(label);
      assert.equal(await vaultField.innerText(), vault);
      for (const control of [vaultField, field(page, "Label"), field(page, "Parent Group")]) {
        assert.equal(await control.isDisabled(), isDisabled, label);
      }
      await keepPicture(page, `vault-${label}`);
      await closePanel();
    }
  });

  await t.test("can be closed to a form that is open", async () => {
    await edit("team");
    // Typing gives the form an unsaved change, which is why closing it later asks about
    // discarding.
    await field(page, "Label").fill("typed");
    // The role drops while the form is open, so the form has to react to the state and not just to
    // what it was opened with.
    await dispatchAll(page, teamActions({ ...roles, Team: "Member" }));
    await panel(page).getByRole("alert").getByText("You may only view this vault now.").waitFor();
    await panel(page).getByRole("button", { name: "close-form" }).click();
    await page.getByRole("button", { name: "Discard changes" }).click();
    await panel(page).waitFor({ state: "detached" });
    // Later subtests edit and save in Team, so the Editor role has to return.
    await dispatchAll(page, teamActions(roles));
  });

  await t.test("decide which known hosts can be moved and removed", async () => {
    await page.getByRole("button", { name: "Known Hosts" }).click();
    await page.getByText("No known hosts yet").waitFor();
    await keepPicture(page, "known-hosts-empty");
    // One record lies in a vault the user may edit and one in a read-only vault. The first is used
    // again further down, to be converted into a host.
    const knownHosts = [
      new KnownHost({ ...placedIn(2), local_id: 1, hostnames: "ops.example" }),
      new KnownHost({ ...placedIn(3), local_id: 2, hostnames: "audit.example" }),
    ];
    await dispatchAll(page, [updateEntities({ knownHosts })]);
    assert.deepEqual(await cardMenuEntries(page, "ops.example"), ["Convert to Host", "Move to", "Remove"]);
    // As a Member the user loses "Move to" and "Remove", but can still convert.
    assert.deepEqual(await cardMenuEntries(page, "audit.example"), ["Convert to Host"]);
    await showHosts(page);
  });

  await t.test("are chosen by each window for itself", async () => {
    // The second start opens another window in the running program, found under the id 4.
    await program.startAgain(["--new-window"]);
    const other = await program.window(4);
    await card(other, "audit").waitFor();
    const option = (name: RegExp) => page.getByRole("menuitemcheckbox", { name });
    await picker.click();
    // All vaults are ticked at the start, so this click takes Team away and its card has to go.
    await option(/Team/).click();
    await card(page, "team").waitFor({ state: "detached" });
    await keepPicture(page, "vault-picker");
    // The "only" button drops all the others in one step, leaving the single card "ops".
    await option(/Ops/).getByRole("button", { name: "only" }).click();
    await card(page, "own").waitFor({ state: "detached" });
    assert.deepEqual(await drawnLabels(page), ["ops"]);
    await option(/All vaults/).click();
    await card(page, "team").waitFor();
    // The first click on "All vaults" ticks everything; this second one clears the selection.
    await option(/All vaults/).click();
    // The locator skips matches inside an inert element, so only text in the live part of the page
    // counts.
    await page.getByText("No vaults selected").and(page.locator(":not([inert] *)")).waitFor();
    await page.keyboard.press("Escape");

    // Whatever the first window had sent would have arrived before this.
    const marker = await expectAction(other, "MARKER");
    // The marker isn't wrapped in markLocal, so it travels to the other window behind anything
    // sent earlier. Once it is seen there, four cards prove that none of the picks above crossed
    // over.
    await dispatchAll(page, [{ type: "MARKER" }]);
    await marker.seen();
    assert.equal((await drawnLabels(other)).length, 4);
    await other.close();
  });

  await t.test("take a new record where the user may put it and still sees it", async () => {
    // Here null stands for the personal vault, which wins whenever it is selected. [3] falls back
    // to Personal because Audit is read-only, [2, 1] gives Team although Ops is listed first, and
    // [3, 2] skips Audit for Ops.
    const cases: [selection: (number | null)[], vault: string][] = [
      [[1, null], "Personal"],
      [[3], "Personal"],
      [[2, 1], "Team"],
      [[3, 2], "Ops"],
    ];
    for (const [selection, vault] of cases) {
      await dispatchAll(page, [markLocal(selectVaults(selection))]);
      await page.getByRole("button", { name: "New host" }).click();
      assert.equal(await vaultField.innerText(), vault);
      await closePanel();
    }
    // The loop has left [3, 2] selected, so Team is hidden at this point. The card "new" can
    // appear only if saving adds vault 1 to the selection.
    await page.getByRole("button", { name: "New host" }).click();
    await vaultField.click();
    await page.getByRole("menuitem", { name: /Team/ }).click();
    // The watch is set before the address is typed, because that alone sets off the save; no
    // button is pressed.
    const save = await expectAction(page, "SAVE_HOST/request");
    await field(page, "IP or Hostname").fill("new");
    assert.partialDeepStrictEqual((await save.seen()).payload, {
      host: { ...placedIn(1), credentials_mode: "no_credentials_sharing" },
    });
    await closePanel();
    await card(page, "new").waitFor();

    // The group lies in Ops, so a host begun inside it should start with that vault and that
    // parent.
    const fleet = new Group({ ...placedIn(2), local_id: 200, label: "fleet" });
    await dispatchAll(page, [updateEntities({ groups: [fleet] }), markLocal(selectVaults("all"))]);
    await card(page, "fleet").dblclick();
    await page.getByRole("button", { name: "New host" }).click();
    assert.deepEqual([await vaultField.innerText(), await parentGroup.inputValue()], ["Ops", "fleet"]);
    await vaultField.click();
    await page.getByRole("menuitem", { name: /Team/ }).click();
    const moved = await expectAction(page, "SAVE_HOST/request");
    await field(page, "IP or Hostname").fill("moved");
    // The group stays behind in Ops, so a host switched to Team has to be saved with group null.
    assert.partialDeepStrictEqual((await moved.seen()).payload, { host: { ...placedIn(1), group: null } });
    await closePanel();
    // Without a group the host lies at the top level, hence the step back to the first part of the
    // path.
    await page.getByRole("navigation", { name: "Path" }).getByRole("button").first().click();
    await card(page, "moved").waitFor();

    // With Ops alone selected, the converted host has to show up without another vault being
    // picked by hand.
    await dispatchAll(page, [markLocal(selectVaults([2]))]);
    await page.getByRole("button", { name: "Known Hosts" }).click();
    await chooseInCardMenu(page, "ops.example", "Convert to Host");
    await showHosts(page);
    await card(page, "ops.example").waitFor();
  });

  await t.test("offer only the personal one while access to the team is pending", async () => {
    // The team is now pending, so the form may list it but not let it be chosen, and adding a
    // vault isn't offered.
    await dispatchAll(page, [...teamActions({ Team: "pending" }), markLocal(selectVaults("all"))]);
    await page.getByRole("button", { name: "New host" }).click();
    await vaultField.click();
    assert.ok(await page.getByRole("menuitem", { name: /Team.*Pending access/ }).isDisabled());
    assert.equal(await page.getByRole("menuitem", { name: "Add vault" }).count(), 0);
    await keepPicture(page, "pending-form");
    await page.keyboard.press("Escape");
    await closePanel();

    await picker.click();
    // In the picker, unlike in the form, the pending vault can be clicked, and the personal card
    // then leaves the list. Ticking Personal brings it back.
    await page.getByRole("menuitemcheckbox", { name: /Team.*Pending access/ }).click();
    await card(page, "own").waitFor({ state: "detached" });
    await keepPicture(page, "pending-picker");
    await page.getByRole("menuitemcheckbox", { name: /Personal/ }).click();
    await card(page, "own").waitFor();
    await page.keyboard.press("Escape");
    await dispatchAll(page, teamActions(roles));
  });

  await t.test("are changed by a request, which needs a complete record and shows its failure", async () => {
    // Notices appear in the last focused window, and no window manager hands the focus back from the closed one.
    await dispatchAll(page, [markLocal(selectVaults("all")), windowFocused(3)]);
    await edit("own");
    const choose = async (name: RegExp) => {
      await vaultField.click();
      assert.equal(await page.getByRole("menuitem").count(), 3);
      await page.getByRole("menuitem", { name }).click();
    };
    // An empty address makes the record incomplete, so choosing Ops leads to a "Fill in" button,
    // which must put the focus in the address field. The typing that follows relies on that focus.
    await field(page, "IP or Hostname").clear();
    await choose(/Ops/);
    await page.getByRole("button", { name: "Fill in" }).click();
    await panel(page).locator("[name=address]:focus").waitFor();
    await page.keyboard.type("own");

    // The background process is held, so that the test can answer in its place.
    const request = await expectAction(page, "CHANGE_VAULT/request");
    const background = backgroundPid(program);
    process.kill(background, "SIGSTOP");
    try {
      await choose(/Ops/);
      // The meta of the request is kept and sent back with the failure, so that the made-up answer
      // belongs to this request.
      const { payload, meta } = await request.seen();
      assert.partialDeepStrictEqual(payload, {
        entities: [{ local_id: 100 }],
        targetState: placedIn(2),
        operation: "Move",
        cancelable: false,
      });
      await dispatchAll(page, [{ type: "CHANGE_VAULT/failure", payload: {}, meta }]);
      await page.getByText("Move failed").waitFor();
      await closePanel();
    } finally {
      // SIGKILL ends even a stopped process, and the finally block makes sure that a failed
      // assertion doesn't leave one frozen.
      process.kill(background, "SIGKILL");
    }
  });
});
