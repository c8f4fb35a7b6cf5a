import assert from "node:assert/strict";
import { test } from "node:test";
import { setUserProfile } from "#shared/actions/account.ts";
import { markLocal } from "#shared/relay/mark-local.ts";
import { type PresenceEntry, updatePresenceEffect } from "#shared/state/presence.ts";
import { dispatchAll } from "#testing/forms.ts";
import { startProgram } from "#testing/program.ts";
import { untilEqual } from "#testing/tab-bar.ts";

const longAddress = `${"very.".repeat(15)}long@example.com`;
const people: PresenceEntry[] = [
  { id: 7, username: "kim@example.com", userFullName: "Kim Lee", isMember: true, isActive: true },
  { id: 8, username: "sam@example.com", userFullName: "", isMember: true, isActive: false },
  { id: 9, username: "ada@example.com", userFullName: "Ada Byron", isMember: true, isActive: true },
  { id: -1, username: longAddress, userFullName: "", isMember: false, isActive: false },
];

test("the header of the Hosts screen shows who is in the user's team", async (t) => {
  const page = await (await startProgram(t)).window(3);
  await page.getByPlaceholder("Type IP or Hostname").waitFor();
  const preview = page.getByRole("main").getByRole("button", { name: "Team", exact: true });
  const menu = page.getByRole("menu");
  assert.equal(await preview.count(), 0);

  const cases = [
    { role: undefined, size: 0, tiles: ["KL", "+"], canInvite: true, rows: ["Kim Lee"] },
    { role: "Owner", size: 2, tiles: ["KL", "s", "+"], canInvite: true },
    { role: "Member", size: 3, tiles: ["KL", "s", "AB"], canInvite: false },
    { role: "Owner", size: 4, tiles: ["KL", "s", "AB", "4"], canInvite: true },
  ];
  for (const { role, size, tiles, canInvite, rows } of cases) {
    const account = { user_id: 7, email: "kim@example.com", full_name: "Kim Lee", team: Boolean(role) };
    const team = role ? { id: 1, is_owner: role === "Owner", role } : null;
    // In this window only: the background process would replace the entries with its own.
    const actions = [setUserProfile({ account, team }), updatePresenceEffect(people.slice(0, size))];
    await dispatchAll(
      page,
      actions.map((action) => markLocal(action)),
    );
    const drawn = preview.locator("[data-person-tile]");
    await untilEqual(async () => (await drawn.allTextContents()).map((text) => text || "+"), tiles);

    await preview.click();
    await menu.waitFor();
    assert.deepEqual(
      await menu.getByRole("list", { name: "Members" }).locator("li > :last-child").allTextContents(),
      rows ?? ["Kim Lee", "sam@example.com", "Ada Byron"].slice(0, size),
    );
    assert.equal(await menu.getByText("Invite team members").isVisible(), canInvite);
    assert.equal(await menu.getByText("Pending invites:").isVisible(), size === 4);
    if (size === 4) {
      await menu.getByText(longAddress).hover();
      await page.getByRole("tooltip", { name: longAddress }).waitFor();
    }
    await page.keyboard.press("Escape");
    await menu.waitFor({ state: "detached" });
  }
});
