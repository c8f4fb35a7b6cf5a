import assert from "node:assert/strict";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { type TestContext, test } from "node:test";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { drawSrpSpecs } from "../accounts/accounts.ts";
import { openServiceParts } from "../service-parts.ts";

/** A folder as a service has left it that counted its accounts, and ids for each: two accounts, with one record each. */
function olderFolder(t: TestContext, ids: [number, number]) {
  const folder = temporaryFolder(t);
  const parts = openServiceParts(folder);
  for (const name of ["ada", "bob"]) parts.accounts.create(`${name}@example.com`, true, drawSrpSpecs(), "");
  parts.database.close();
  const file = new DatabaseSync(join(folder, "cloud.sqlite"));
  t.after(() => file.close());
  file.exec(`
    DROP TABLE records; DROP TABLE lost_records; DROP TABLE record_ids;
    UPDATE accounts SET id = (SELECT count(*) FROM accounts AS others WHERE others.id <= accounts.id);
    ALTER TABLE accounts ADD last_record_id INTEGER NOT NULL DEFAULT 9;
    CREATE TABLE records (account_id INTEGER NOT NULL REFERENCES accounts ON DELETE CASCADE, set_name TEXT NOT NULL,
      id INTEGER NOT NULL, changed_at INTEGER NOT NULL, body TEXT, PRIMARY KEY (account_id, set_name, id)) STRICT, WITHOUT ROWID;
    CREATE INDEX records_by_change ON records (account_id, set_name, changed_at);
    INSERT INTO records VALUES (1, 'tag_set', ${ids[0]}, 5, '{"id":${ids[0]}}'), (2, 'host_set', ${ids[1]}, 5, NULL);
  `);
  return { folder, describe: () => file.prepare("SELECT sql FROM sqlite_schema").all() };
}

test("the records of an older database are taken over, once", (t) => {
  const { folder } = olderFolder(t, [1, 2]);
  for (const _start of ["first", "second"]) {
    const { accounts, records, database } = openServiceParts(folder);
    const pull = (id: number) => ({
      ...JSON.parse(records.pull({ account: accounts.get(id), deviceId: 0 }).text),
      now: 0,
      time: 0,
    });
    assert.deepEqual(pull(1), { tag_set: [{ id: 1 }], delete_sets: {}, now: 0, time: 0 });
    assert.deepEqual(pull(2), { delete_sets: { host_set: [2] }, now: 0, time: 0 });
    database.close();
  }
});

test("an older database in which two accounts share an id is refused and left as it is", (t) => {
  const { folder, describe } = olderFolder(t, [1, 1]);
  const before = describe();
  assert.throws(() => openServiceParts(folder), /Two accounts .* the id 1\b/);
  assert.deepEqual(describe(), before);
});
