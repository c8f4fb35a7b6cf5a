/*
 * Follows one selection through marks and toggles of two nested groups, with a picked host outside
 * both that must survive each step.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Host } from "#shared/records/host.ts";
import {
  markOfGroup,
  selectionOf,
  type TargetSelection,
  toggleGroup,
  toggleHost,
} from "./target-selection.ts";

test("groups are marked by the hosts below them, and a click picks or clears all of those", () => {
  const [a, b, c, outside] = [1, 2, 3, 4].map((local_id) => new Host({ local_id })) as [
    Host,
    Host,
    Host,
    Host,
  ];
  const inner = { children_hosts: [a, b] };
  const outer = { children_hosts: [a, b, c] };
  const marks = (selection: TargetSelection) =>
    [inner, outer, { children_hosts: [] }].map((group) => markOfGroup(selection, group));

  // Now 4 and 2 are picked: one of two hosts in the inner group, one of three in the outer. The
  // empty group has no mark rather than a full one.
  const one = toggleHost(selectionOf([outside]), b);
  assert.deepEqual(marks(one), ["partial", "partial", undefined]);
  assert.deepEqual(marks(toggleHost(one, a)), ["full", "partial", undefined]);
  const cleared = toggleGroup(one, outer);
  assert.deepEqual([...cleared], [4]);
  // The order counts here: 4 was picked first, and the group adds its hosts after it.
  const all = toggleGroup(cleared, outer);
  assert.deepEqual(
    [[...all], marks(all)],
    [
      [4, 1, 2, 3],
      ["full", "full", undefined],
    ],
  );
});
