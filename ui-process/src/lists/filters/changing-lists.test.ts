/*
 * Checks that `filterEntities` keeps its order as a list changes, and counts how often it reads a
 * record's texts. Each round has its own text function and so starts without a kept order.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { filterEntities } from "./filter-entities.ts";

const named = (local_id: number, label: string) => ({ local_id, label });
type Named = ReturnType<typeof named>;

test("a list that changes stays in order, and only its changed records are read again", () => {
  for (const reverse of [false, true]) {
    let reads = 0;
    const textsOf = ({ label }: Named) => [label, reads++ && null];
    const labelsOf = (records: Named[], search = "") =>
      filterEntities(records, { search, sort: { type: "name", reverse } }, textsOf).map(({ label }) => label);
    const inOrder = (...labels: string[]) => (reverse ? labels.reverse() : labels);

    const [b, d, f] = [named(1, "b"), named(2, "d"), named(3, "f")] as const;
    assert.deepEqual(labelsOf([f, b, d]), inOrder("b", "d", "f"));
    const changed = [f, named(1, "e"), d, named(4, "a"), named(5, "z")];
    assert.deepEqual(labelsOf(changed), inOrder("a", "d", "e", "f", "z"));
    // Three reads for the first list and three for the new `e`, `a` and `z`; `d` and `f` are the
    // same objects and keep their places.
    assert.equal(reads, 6);
    for (const label of ["d", "e"]) assert.deepEqual(labelsOf(changed, label), [label]);
    assert.equal(reads, 11, "a search reads each record once");
    // More than 100 new records take the path that sorts everything instead of inserting one by
    // one.
    const many = Array.from({ length: 150 }, (_, number) => named(10 + number, `e${number}`));
    assert.deepEqual(labelsOf([f, ...many, d]), inOrder("d", ...many.map(({ label }) => label), "f"));
  }
});
