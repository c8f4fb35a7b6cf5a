import assert from "node:assert/strict";
import { test } from "node:test";
import { buildGrant, copyPermissions } from "./vault-choices.ts";

const vaults = [
  { id: 1, name: "Team", isDefault: true },
  { id: 2, name: "Ops", isDefault: false },
  { id: 3, name: "Audit", isDefault: false },
];

test("a grant names only vaults that still exist, and makes each new one once", () => {
  const typed = [" Lab ", "Lab", "lab", " Ops", "", "  ", "Personal"];
  const grant = buildGrant(
    {
      currentMember: { user_id: 7 },
      updateVaultRequests: [
        { id: 2, role: "Member" },
        { id: 99, role: "Editor" },
      ],
      newVaultRequests: typed.map((name, index) => ({ key: name, name, role: index ? undefined : "Editor" })),
    },
    vaults,
  );
  assert.deepEqual(grant, {
    memberId: 7,
    defaultVault: { role: "Editor" },
    vaults: [{ id: 2, role: "Member" }],
    newVaults: [{ name: "Lab", role: "Editor" }, { name: "lab" }],
  });
});

test("copied permissions never make an owner, and leave out other people and unknown vaults", () => {
  const rows = [
    { user_id: 5, vault_id: 1, role: "Owner" },
    { user_id: 5, vault_id: 2, role: "Owner" },
    { user_id: 5, vault_id: 3, role: "Editor" },
    { user_id: 5, vault_id: 99, role: "Editor" },
    { user_id: 6, vault_id: 2, role: "Editor" },
  ] as const;
  assert.deepEqual(copyPermissions(5, "Member", rows, vaults), [
    { vaultId: 1, isDefault: true, role: "Member" },
    { vaultId: 3, isDefault: false, role: "Editor" },
  ]);
});
