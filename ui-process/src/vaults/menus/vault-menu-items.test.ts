/*
 * Opens the companion page in a browser and compares the text of the "Move to" menu with the
 * expected one for several sets of records and vaults.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { PERSONAL_VAULT } from "#shared/records/vault.ts";
import { placedIn } from "#shared/vaults/test-team.ts";
import type { Placed, VaultRecord } from "#shared/vaults/vault-record.ts";
import { openTestPage } from "#testing/browser-page.ts";

test("a menu offers each vault the records that lie outside it", async (t) => {
  const page = await openTestPage(t, new URL("vault-menu-items.page.ts", import.meta.url).pathname);
  const team = { id: 1, name: "Team", isDefault: true, encryptionKeyId: 10 };
  const pending = { ...team, encryptionKeyId: null, pendingAccess: true };
  // In the third case the two bare records count as Personal and the other two as the team's, so
  // each vault is offered two of the four. In the last one the pending team vault is disabled, and
  // "Add vault" is missing although `canAdd` is true.
  const cases: [Placed[], VaultRecord[], canAdd: boolean, menu: string][] = [
    [[{}], [PERSONAL_VAULT], true, ""],
    [[placedIn(1)], [PERSONAL_VAULT], false, "Move to Personal (1 to key null)"],
    [
      [{}, {}, placedIn(1), { is_shared: true }],
      [PERSONAL_VAULT, team],
      true,
      "Move to: Personal (2 to key null), Team (2 to key 10), Add vault (Move in Context Menu)",
    ],
    [[{}], [PERSONAL_VAULT, pending], true, "Move to: Personal (nothing), Team (disabled)"],
  ];
  // The cases are sent into the page as plain data; only the text comes back.
  for (const [entities, vaults, canAdd, menu] of cases) {
    assert.equal(await page.evaluate((given) => moveMenuOf(given), { entities, vaults, canAdd }), menu);
  }
});
