/*
 * Runs the whole program and works its tag menu and the host form's tag field as a user would. The
 * first test changes tags in one window and mostly reads the outcome in a second one, so it also
 * covers how changes travel between windows. The second is about which typed texts become tags
 * when the field is left. Both compare the tags of all hosts in the window's store, not just what
 * is drawn.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import type { Page } from "playwright-core";
import { Host } from "#shared/records/host.ts";
import { placedIn, teamActions } from "#shared/vaults/test-team.ts";
import { connectionFlow, saveRecord } from "#testing/connection-flow.ts";
import { panel } from "#testing/forms.ts";
import { editRecord } from "#testing/host-forms.ts";
import { card, drawnLabels } from "#testing/lists.ts";
import { startProgram } from "#testing/program.ts";
import { requestInPage } from "#testing/request-in-page.ts";

/**
 * Without exact, Playwright would also accept names that merely contain the text.
 */
const tagRow = (page: Page, name: string) => page.getByRole("menuitemcheckbox", { name, exact: true });
const openTags = (page: Page) => page.getByRole("button", { name: "Filter by tags" }).click();

/** Waits until the window's hosts carry these tags. */
const untilTagged = (page: Page, expected: Record<string, string>) =>
  page.waitForFunction((expected) => {
    // This callback runs inside the page, so the expected tags are handed over as an argument
    // instead of being captured.
    const { hosts } = storeForUi.store.getState().entities;
    // Tags are compared sorted and joined by spaces, so their stored order does not matter and a
    // host without tags gives "". The length check is needed because every() is true for an empty
    // list.
    return (
      hosts.length > 0 && hosts.every(({ label, tags }) => tags.toSorted().join(" ") === expected[label])
    );
  }, expected);

test("tags filter hosts, and are renamed and removed wherever the user may change them", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  await program.startAgain(["--new-window"]);
  const second = await program.window(4);
  // Rights differ between these hosts: the rename and the removal below change the first three and
  // must leave "viewed" alone.
  for (const host of [
    { label: "both", tags: ["old", "web"] },
    { label: "one", tags: ["old"] },
    { label: "edited", tags: ["old"], ...placedIn(1) },
    { label: "viewed", tags: ["old", "web", "locked"], ...placedIn(2) },
  ]) {
    await saveRecord(page, "SAVE_HOST", { host: new Host(host) });
  }
  // Rights that come after the hosts must reach the menu, too.
  await page.evaluate(
    (actions) => actions.forEach((action) => void storeForUi.store.dispatch(action)),
    teamActions({ Team: "Editor", Audit: "Member" }),
  );
  await card(page, "viewed").waitFor();

  await openTags(page);
  await tagRow(page, "web").click();
  assert.deepEqual(await drawnLabels(page), ["both", "viewed"]);
  // "locked" is only on the host that the user may not change, and "web" is ticked at the moment,
  // so neither offers buttons. "old" has both, for editing and for removing.
  const buttons = await Promise.all(
    ["locked", "old", "web"].map((name) => tagRow(page, name).locator("button").count()),
  );
  assert.deepEqual(buttons, [0, 2, 0]);
  // The search heeds case, so "Web" does not find "web".
  await page.getByPlaceholder("Search tags").pressSequentially("Web");
  await page.getByText("No tags found. You can add tags when editing a host.").waitFor();
  await page.getByPlaceholder("Search tags").fill("");
  await page.getByRole("menuitem", { name: "Clear" }).click();

  await tagRow(page, "old").getByRole("button", { name: "Edit tag" }).click();
  // Requiring the focus here proves that the dialog puts the cursor into the field by itself.
  const field = page.getByRole("textbox", { name: "Tag" }).and(page.locator(":focus"));
  // What is typed replaces the name.
  await field.pressSequentially("  ");
  // Had the old name not been selected, the text would now be "old" with two spaces, and Save
  // would be enabled.
  assert.ok(await page.getByRole("button", { name: "Save" }).isDisabled());
  await field.fill("web");
  await page.keyboard.press("Enter");
  // "both" carried "old" as well as "web" and must end up with a single "web", not with two.
  await untilTagged(second, { both: "web", one: "web", edited: "web", viewed: "locked old web" });
  // A blank name is refused by the request as well, not only by the dialog's disabled button.
  assert.ok("failure" in (await requestInPage(page, "SAVE_TAG", { previousValue: "web", newValue: " " })));

  await openTags(page);
  await tagRow(page, "web").getByRole("button", { name: "Remove tag" }).click();
  await page.getByRole("button", { name: "Remove", exact: true }).click();
  await untilTagged(second, { both: "", one: "", edited: "", viewed: "locked old web" });

  // A filter by a tag that another window removes would hide every host.
  await saveRecord(page, "SAVE_HOST", { host: new Host({ label: "last", tags: ["brief"] }) });
  await openTags(second);
  await tagRow(second, "brief").click();
  assert.deepEqual(await drawnLabels(second), ["last"]);
  // The second window still filters by "brief" when the tag goes, so "one" shows up there only if
  // that filter is dropped.
  await requestInPage(page, "DELETE_TAG", "brief");
  await card(second, "one").waitFor();
});

test("a typed tag is kept when its field is left, unless it may be the beginning of another", async (t) => {
  const page = await (await startProgram(t)).window(3);
  await page.waitForFunction(() => storeForUi.store.getState().authorized);
  await saveRecord(page, "SAVE_HOST", {
    host: new Host({ label: "tagged", tags: ["Zurich", "preprod", "prod"] }),
  });
  await saveRecord(page, "SAVE_HOST", { host: new Host({ label: "new", address: "192.0.2.1" }) });
  await editRecord(page, "new");
  // "lab" begins no other tag and is kept on Tab, while "pro" could become "prod" and is not.
  // Escape discards "typo", "PROD" ends up as the existing "prod", and "Zürich" is a tag different
  // from "Zurich".
  for (const [text, key] of [
    ["lab", "Tab"],
    ["pro", "Tab"],
    ["typo", "Escape"],
    ["PROD", "Enter"],
    ["Zürich", "Enter"],
  ] as const) {
    await panel(page).getByLabel("Tags").fill(text);
    await page.keyboard.press(key);
  }
  await untilTagged(page, { tagged: "Zurich preprod prod", new: "Zürich lab prod" });

  // The click that ends the typing does its own work, too.
  const connect = panel(page).getByRole("button", { name: "Connect", exact: true });
  await connect.and(page.locator(":enabled")).waitFor();
  const field = panel(page).getByLabel("Tags");
  await field.fill("la");
  // The whole window loses the focus, and its user comes back to go on.
  await field.dispatchEvent("focusout");
  // If losing the focus had stored or dropped "la", these two letters could not complete it to
  // "late".
  await field.press("t");
  await field.press("e");
  // One click has to do two things: keep "late" as a tag and start the connection.
  await connect.click();
  await connectionFlow(page).waitFor();
  await untilTagged(page, { tagged: "Zurich preprod prod", new: "Zürich lab late prod" });
});
