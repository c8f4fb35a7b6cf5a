import assert from "node:assert/strict";
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { Database, type SchemaVersion } from "./database.ts";
import { DatabaseError } from "./database-error.ts";

const versions: SchemaVersion[] = [
  { version: 1, tables: { notes: "++id, &name", dropped: "key" } },
  { version: 2, tables: { notes: "++id, &name, date", dropped: null, outside: ", size" } },
  {
    version: 3,
    upgrade({ notes }) {
      notes!.putAll(notes!.getAll().map((row) => ({ ...row, upgraded: true })));
    },
  },
];

function makeDatabase(t: TestContext) {
  const path = join(temporaryFolder(t), "folder", "notes.sqlite");
  const database = new Database(path);
  t.after(() => database.close());
  return { path, database, open: (upTo?: number) => database.openTables("notes", versions, upTo) };
}

test("rows survive the upgrade from every version and get the newest indexes", (t) => {
  const { database, open } = makeDatabase(t);
  const [late, early] = [new Date(2000), new Date(1000)];
  open(1).notes!.putAll([{ name: "late", date: late }, { name: "early", date: early }, { name: "never" }]);
  database.close();
  const { notes, outside, dropped } = open();
  assert.equal(dropped, undefined);
  assert.deepEqual(notes!.sortedBy("date"), [
    { id: 2, name: "early", date: early, upgraded: true },
    { id: 1, name: "late", date: late, upgraded: true },
  ]);
  outside!.put({ size: 3 }, "data");
  assert.deepEqual([outside!.get("data"), outside!.where("size", [3, 4]).length], [{ size: 3 }, 1]);
  // A start that cannot upgrade the tables may follow one that already has.
  assert.equal(open(1).notes!.count(), 3);
  assert.throws(() => database.openTables("notes", versions.slice(0, 1)), /newer version/);
});

test("a key is never reused, and a unique index never holds a value twice", (t) => {
  const { database, open } = makeDatabase(t);
  const notes = open().notes!;
  assert.deepEqual(notes.put({ name: "one" }), { id: 1, name: "one" });
  notes.put({ id: 1, name: "one, changed" });
  assert.throws(() => notes.put({ name: "one, changed" }), /UNIQUE/);
  notes.clear();
  database.close();
  assert.ok((open().notes!.put({ name: "two" }).id as number) > 1);
});

test("a transaction is applied completely or not at all", (t) => {
  const { database, open } = makeDatabase(t);
  const notes = open().notes!;
  const undone: string[] = [];
  const change = (name: string) => {
    notes.put({ name });
    database.onRollback(() => undone.push(name));
  };
  const fail = () => {
    throw new Error("inner");
  };
  assert.throws(
    () =>
      database.transaction(() => {
        change("first");
        // Catching the failure of a nested transaction must not commit the outer one.
        try {
          database.transaction(() => {
            change("second");
            fail();
          });
        } catch {}
      }),
    /inner/,
  );
  assert.throws(() => database.transaction(async () => change("third")), /cannot wait/);
  assert.deepEqual([notes.count(), undone], [0, ["second", "first", "third"]]);
  database.transaction(() => change("fourth"));
  assert.deepEqual([notes.count(), undone.length], [1, 3]);
});

test("a damaged file is reported and left as it is", (t) => {
  const { path, database, open } = makeDatabase(t);
  open().notes!.putAll(
    Array.from({ length: 500 }, (_, number) => ({ name: `${number}`, text: "x".repeat(100) })),
  );
  database.close();
  const sound = readFileSync(path);
  const damages = {
    "no database at all": Buffer.from("not a database".repeat(1000)),
    "one lost page": Buffer.from(sound).fill(0, 5 * 4096, 6 * 4096),
    "cut off": sound.subarray(0, sound.length / 2),
  };
  for (const [damage, content] of Object.entries(damages)) {
    writeFileSync(path, content);
    assert.throws(open, (error) => error instanceof DatabaseError && error.message.includes(path), damage);
    assert.ok(readFileSync(path).equals(content), damage);
  }
  writeFileSync(path, sound);
  assert.equal(open().notes!.count(), 500);
});
