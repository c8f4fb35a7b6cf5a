import assert from "node:assert/strict";
import { test } from "node:test";
import { knownIdsOf, learnIds } from "./known-ids.ts";

test("only the user's own devices tell under which id another account has a record", () => {
  const own = { 1: { id: 10, until: 5, vault: null } };
  const record = { id: 7, edit_mark: "last", content: { edit: { mark: "last", known: { 1: 11, 2: 20 } } } };
  const learned = { ...own, 2: { id: 20, until: 0, vault: null } };
  assert.deepEqual(learnIds(own, record), learned);
  for (const other of [
    { ...record, is_shared: true, encrypted_with: 3 },
    // An older version of the program has sent back what it does not know, perhaps from when the record was shared.
    { ...record, edit_mark: "later" },
    { ...record, content: { edit: { mark: "last", known: { 2: "20" } } } },
  ])
    assert.equal(learnIds(own, other), own);

  const row = { local_id: 1, status: "SYNCHRONIZED", known: learned } as const;
  assert.deepEqual(knownIdsOf(row), { 1: 10, 2: 20 });
  assert.equal(knownIdsOf({ ...row, is_shared: true }), undefined);
});
