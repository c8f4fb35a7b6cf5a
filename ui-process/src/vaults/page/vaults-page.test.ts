/*
 * Runs the settings page in two programs against one test cloud, that of the team's owner ada and
 * that of the member bob, and checks in one window what was done in the other. Teammates such as
 * carol have no window here and change the team's data through their own store and requests. The
 * subtests share this state and must run in order: the vault created as Ops is renamed to
 * Operations, left by its owner, taken up again and finally deleted. Many steps assert by waiting,
 * so a failed expectation shows up as a timeout of the locator.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { deleteVault, leaveTeam } from "#shared/actions/team.ts";
import { setSelectIdFromOutside } from "#shared/actions/vaults.ts";
import { Host } from "#shared/records/host.ts";
import { NEW_VAULT_ID } from "#shared/records/vault.ts";
import { openSettingsWindow } from "#shared/state/navigation.ts";
import { settingsWindowId } from "#shared/window-ids.ts";
import { dispatchAll } from "#testing/forms.ts";
import { curlProfile, runKeyloom, setUpKeyloom } from "#testing/keyloom.ts";
import { card } from "#testing/lists.ts";
import { startTeam, Teammate } from "#testing/team.ts";
import { putOffGrant, startProgramOf } from "#testing/team-program.ts";
import { startTestCloud } from "../../../../background-process/src/api/test-cloud.ts";

/** The Vaults page of one settings window. */
function vaultsPage(page: Page) {
  const panel = page.getByRole("complementary");
  // The exact list name matters: a loose "Vaults" would match "Other vaults" too, and a vault that
  // moved between the lists would go unnoticed.
  const vault = (name: string, list = "Vaults") =>
    page
      .getByRole("list", { name: list, exact: true })
      .getByRole("listitem")
      .filter({ has: page.getByTitle(name, { exact: true }) });
  // The filter matches part of the text, so "bob" would also find abob. The tests look for bob
  // only while abob is not in the vault.
  const member = (name: string) =>
    panel.getByRole("list", { name: "Members" }).getByRole("listitem").filter({ hasText: name });
  // Searches the whole page and not just the panel, because the buttons of dialogs, such as
  // "Discard", are pressed with it too.
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  return {
    page,
    panel,
    vault,
    member,
    press,
    name: panel.getByPlaceholder("Vault name"),
    picker: panel.getByRole("combobox"),
    untilClosed: () => panel.waitFor({ state: "detached" }),
    // Waits until the menu is gone, or the next call could find the old menu in place of its own.
    async choose(name: string, choice: string) {
      await member(name).getByRole("button").click();
      await page.getByRole("menu").getByText(choice).click();
      await page.getByRole("menu").waitFor({ state: "detached" });
    },
    // Counts a save as finished when the button is found disabled, so callers can read the stored
    // roles right after it.
    async save() {
      await press("Save changes");
      await panel.getByRole("button", { name: "Save changes", disabled: true }).waitFor();
    },
  };
}

test("the Vaults page, in the programs of an owner and a member", { timeout: 600_000 }, async (t) => {
  const service = await startTestCloud(t);
  const team = await startTeam(t, service, "ada");
  await team.add("abob");
  // The array's entries are awaited from left to right, so carol has joined before bob is added.
  // He starts without access to the data, which the first subtest needs.
  const [carol, bob] = [await team.add("carol"), await team.addWaiting("bob")];
  await team.addWaiting("dave");
  // Stored and synced before either program starts, so that bob's program has a record to receive
  // once he is granted access.
  await carol.store.setHost(new Host({ label: "team host", address: "a", ...carol.inVault("Team") }));
  await carol.sync();
  const adas = await startProgramOf(t, service, team.owner);
  const bobs = await startProgramOf(t, service, bob);
  const rolesIn = async (name: string) => {
    await team.owner.catchUp();
    return team.owner
      .vault(name)
      .members.map(({ email, role }) => `${email.split("@")[0]} ${role}`)
      .sort();
  };

  await t.test("a new member waits, and then has the team's records without a restart", async () => {
    await bobs.page.getByText("Waiting for data access").waitFor();
    await bobs.page.getByRole("main").getByText("ada@example.com").waitFor();
    await bobs.page.getByRole("button", { name: "personal vault." }).click();
    await bobs.page.getByText("Welcome to the team!").waitFor({ state: "detached" });
    await team.grant(bob, "Member");
    // The card has to appear in the window that showed the waiting notice, with no reload in
    // between.
    await card(bobs.page, "team host").waitFor();
  });

  await putOffGrant(adas.page);
  await adas.page.getByRole("button", { name: "Select vaults" }).click();
  await adas.page.getByRole("menu").getByText("Add vault").click();
  const ada = vaultsPage(await adas.program.window(settingsWindowId));
  await dispatchAll(bobs.page, [openSettingsWindow("/vaults")]);
  const his = vaultsPage(await bobs.program.window(settingsWindowId));
  const { keyboard } = ada.page;

  await t.test(
    "the owner creates a vault by keyboard, and tries again when the service was away",
    async () => {
      await ada.page.getByText("Enter vault name, e.g. Production...").waitFor();
      // The following keys go to the keyboard and not to a locator, so the field must hold the
      // focus before the first one.
      await ada.name.and(ada.page.locator(":focus")).waitFor();
      await keyboard.press("Enter");
      await ada.panel.getByText("Vault name is required").waitFor();
      // The leading space shows that names are compared without the spaces around them.
      await keyboard.type(" Team");
      await ada.panel.getByText("This name is already in use").waitFor();
      await ada.name.fill(" Ops ");
      await keyboard.press("Tab");
      // Dave still waits for access: the list names him, but the only option to choose is the
      // invitation of the typed text.
      await keyboard.type("DAV");
      await ada.page.getByRole("listbox").getByText("dave@example.com").waitFor();
      assert.deepEqual(await ada.page.getByRole("option").allTextContents(), ["InviteDAV"]);
      // This address is also the end of abob's, so both match. Enter has to take the exact one, as
      // the roles read below confirm.
      await ada.picker.fill("BOB@example.com");
      await ada.page.getByRole("option", { name: "abob" }).waitFor();
      await keyboard.press("Enter");
      await ada.choose("bob", "can view");

      // While the line refuses, both attempts must fail, and going back between them must keep the
      // name as typed, spaces included.
      adas.line.refuse();
      await ada.name.press("Enter");
      await ada.panel.getByText("Connection error").waitFor();
      await ada.press("Back");
      assert.equal(await ada.name.inputValue(), " Ops ");
      await ada.press("Create vault");
      await ada.panel.getByRole("button", { name: "Try again" }).waitFor();
      adas.line.release();
      // Pressed on the keyboard at large, so it works only if "Try again" has the focus.
      await keyboard.press("Enter");
      // A panel named "Vault details" with a picker means that the form for a new vault has given
      // way to the one for an existing vault.
      await ada.page.getByRole("complementary", { name: "Vault details" }).getByRole("combobox").waitFor();
      assert.deepEqual(await rolesIn("Ops"), ["ada Editor", "bob Member"]);
      await his.vault("Ops").click();
      await his.member("bob").getByText("can view").waitFor();
      // With "can view" bob gets no name field, and a single button is left in his panel.
      assert.deepEqual([await his.name.count(), await his.panel.getByRole("button").count()], [0, 1]);
    },
  );

  await t.test(
    "a save keeps what a teammate has changed meanwhile, and the member's open form follows",
    async () => {
      await ada.choose("bob", "can edit");
      // Changed behind the open form, which already holds ada's unsaved choice for bob. The save
      // must send her change without undoing this one.
      await team.owner.setRole("Ops", carol, "Member");
      await ada.member("carol").waitFor();
      await ada.save();
      assert.deepEqual(await rolesIn("Ops"), ["ada Editor", "bob Editor", "carol Member"]);
      // Possible only now that bob is an Editor; as a viewer he had no name field.
      await his.name.fill("Operations");
      await his.save();
      await ada.panel.locator("input[value=Operations]").waitFor();
    },
  );

  await t.test("a changed form asks before it closes, and a clean one does not", async () => {
    await ada.name.fill("Changed");
    // The card shows the name from the draft before anything is saved.
    await ada.vault("Changed").waitFor();
    const outside = () => ada.page.getByRole("heading", { name: "Vaults" }).click();
    const escapeTwice = async () => {
      await ada.name.press("Escape");
      // Sent to the keyboard and not to the field, so it reaches whatever has the focus after the
      // first Escape.
      await keyboard.press("Escape");
    };
    for (const close of [
      outside,
      escapeTwice,
      () => ada.panel.getByRole("button", { name: "Close" }).click(),
    ]) {
      await close();
      await ada.press("Keep editing");
      // The next way of closing must not meet the old dialog, so the loop waits until the store
      // lists none.
      await ada.page.waitForFunction(() => storeForUi.store.getState().dialogs.length === 0);
      assert.equal(await ada.name.inputValue(), "Changed");
    }
    await outside();
    await ada.press("Discard");
    await ada.untilClosed();
    await ada.vault("Team").click();
    await ada.panel.getByRole("list", { name: "Pending" }).getByText("dave").waitFor();
    // The menu that offers "Delete vault" elsewhere is absent for the Team vault.
    assert.equal(await ada.panel.getByRole("button", { name: "Extra actions" }).count(), 0);
    await outside();
    await ada.untilClosed();
  });

  await t.test(
    "an owner who leaves a vault still manages it, and a removed member's panel closes",
    async () => {
      await ada.vault("Operations").click();
      await ada.choose("ada", "remove access");
      await ada.choose("bob", "remove access");
      await ada.save();
      await ada.vault("Operations", "Other vaults").waitFor();
      await his.untilClosed();
      assert.equal(await his.vault("Operations").count(), 0);
      // Bob no longer sees Operations, so his form accepts the name, and the refusal comes only
      // after "Create vault". With the name cleared, the form closes without a question.
      await his.press("Add vault");
      await his.name.fill("Operations");
      await his.press("Create vault");
      await his.panel.getByText("This name is already in use").waitFor();
      await his.press("Back");
      await his.name.clear();
      await his.press("Close");
      await his.untilClosed();
      await ada.picker.click();
      await ada.page.getByRole("option", { name: "Team" }).click();
      await ada.save();
      await ada.vault("Operations").waitFor();
      // Choosing Team brings in its members with their roles there: carol, until now a Member of
      // this vault, becomes an Editor. Dave is still waiting and is left out.
      assert.deepEqual(await rolesIn("Operations"), [
        "abob Editor",
        "ada Editor",
        "bob Member",
        "carol Editor",
      ]);
    },
  );

  await t.test("a vault is deleted with its records, here or elsewhere", async () => {
    // Carol's copy must know the vault before she can put a host into it.
    await carol.catchUp();
    await carol.store.setHost(new Host({ label: "ops host", address: "a", ...carol.inVault("Operations") }));
    await carol.sync();
    await bobs.showsHosts("ops host", "team host");
    await ada.press("Extra actions");
    await ada.page.getByRole("menuitem", { name: "Delete vault" }).click();
    await ada.panel.getByText("1 host").waitFor();
    await ada.press("Delete");
    await ada.untilClosed();
    await his.vault("Operations").waitFor({ state: "detached" });
    await Promise.all([bobs.showsHosts("team host"), adas.showsHosts("team host")]);

    await carol.createVault("Brief", [carol, "Editor"]);
    await ada.vault("Brief", "Other vaults").click();
    await ada.name.fill("Too late");
    // The vault disappears under a form with unsaved changes, which must close without asking.
    await carol.ask(deleteVault, carol.vault("Brief").id!);
    await ada.untilClosed();
  });

  await t.test("trying again after a lost answer finds the vault that was created", async () => {
    await ada.press("Add vault");
    await ada.name.fill("Once");
    // The service carries out the request, but its answer does not arrive.
    service.answerNext("createVaults", "lost");
    await ada.press("Create vault");
    await ada.panel.getByText("Connection error").waitFor();
    // Two cards of that name, the draft and the vault that came by sync, prove that the first
    // request took effect. Trying again must end with one.
    await ada.vault("Once").nth(1).waitFor();
    await ada.press("Try again");
    await ada.page.getByRole("complementary", { name: "Vault details" }).getByRole("combobox").waitFor();
    assert.equal(await ada.vault("Once").count(), 1);
  });

  await t.test("a command for a new vault asks about unsaved changes, and opens nothing", async () => {
    await ada.name.fill("Changed");
    await dispatchAll(adas.page, [setSelectIdFromOutside(NEW_VAULT_ID)]);
    await ada.press("Discard");
    await ada.untilClosed();
    await ada.vault("Once").waitFor();
  });

  await t.test("the members' passkeys can be copied once their Keyloom profiles are known", async () => {
    await Promise.all([
      setUpKeyloom(runKeyloom(t, carol), "carol"),
      // Somebody outside the team.
      Teammate.signUp(t, service, "eve").then((eve) => setUpKeyloom(runKeyloom(t, eve), "eve")),
    ]);
    // The clipboard can be read only from a page that has the focus.
    await ada.page.bringToFront();
    await ada.vault("Team").getByRole("button", { name: "Keyloom" }).click();
    await ada.page.getByRole("dialog").getByText("・You・Owner").waitFor();
    await ada.page.getByRole("dialog").getByRole("button", { name: "Keyloom", exact: true }).waitFor();
    await ada.press("Copy passkeys");
    await ada.page.getByRole("dialog").waitFor({ state: "detached" });
    // Only carol's three keys are expected, joined in this order. Eve has a profile as well, but
    // she is not in the team.
    const published = await Promise.all(
      ["ECDSA", "ED25519", "RSA"].map((type) => curlProfile(service, `carol/${type}`)),
    );
    assert.equal(await ada.page.evaluate(() => navigator.clipboard.readText()), published.join("").trim());
    // The button lies on the vault's card, yet pressing it must not open the vault.
    assert.equal(await ada.panel.count(), 0);
  });

  await t.test("a member who leaves the team is taken to the Account page", async () => {
    await bob.ask(leaveTeam, undefined);
    await his.page.waitForFunction(() => storeForUi.store.getState().navigation.localPath === "/account");
  });
});
