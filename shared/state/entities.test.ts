/*
 * Checks, through the root reducer and the selectors, that lists which an update does not name
 * keep their objects, and that changed history entries are matched by local id.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { Group } from "../records/group.ts";
import { History } from "../records/history.ts";
import { Host } from "../records/host.ts";
import { updateEntities, upsertHistoryEntities } from "./entities.ts";
import { allHostsSelector, groupsSelector, hostByIdSelector } from "./entity-selectors.ts";
import { rootReducer } from "./root-reducer.ts";

const initialState = rootReducer(undefined, { type: "START" });
const history = (local_id: number, label: string) => new History({ local_id, label });

test("an update replaces the lists that it names and leaves the others alone", () => {
  const top = new Group({ local_id: 1 });
  const below = new Group({ local_id: 2, parent_group: top });
  const hosts = [new Host({ local_id: 7, address: "a", group: below })];
  const before = rootReducer(initialState, updateEntities({ hosts, groups: [top, below] }));
  const after = rootReducer(before, updateEntities({ historyCommands: [] }));

  // Strict equality compares the arrays themselves: only the history commands were updated, so the
  // memoized result must survive.
  assert.equal(allHostsSelector(after), allHostsSelector(before));
  // The host was given no port, and its merged settings fall back to 22.
  assert.equal(hostByIdSelector(after, 7)?.getMergedSshConfig().port, 22);
  const group = groupsSelector(after).find(({ local_id }) => local_id === 1);
  // The groups below group 1 include group 1 itself, and a host of group 2 counts for group 1 too.
  assert.deepEqual(
    [group?.children_groups.map(({ local_id }) => local_id), group?.children_hosts.length],
    [[1, 2], 1],
  );
});

test("changed history entries replace their older versions", () => {
  const before = rootReducer(initialState, upsertHistoryEntities([history(1, "a"), history(2, "a")]));
  const { histories } = rootReducer(
    before,
    upsertHistoryEntities([history(1, "b"), history(3, "b")]),
  ).entities;
  // Entry 1 changes in its place, 2 is left alone, and 3 is added at the end.
  assert.deepEqual(
    histories.map(({ local_id, label }) => `${local_id}${label}`),
    ["1b", "2a", "3b"],
  );
});
