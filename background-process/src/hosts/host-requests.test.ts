import assert from "node:assert/strict";
import { test } from "node:test";
import {
  deleteHostsAndGroups,
  duplicateHosts,
  entitiesRemoved,
  moveHostsAndGroupsToGroup,
  saveGroup,
  saveHost,
  saveHostWithGroup,
} from "#shared/actions/entities.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { allHostsSelector } from "#shared/state/entity-selectors.ts";
import { assembleAutocompleteSuggestions } from "#shared/state/identity-suggestions.ts";
import { startRecordRequests } from "../records/test-requests.ts";
import { makeHost } from "../storage/test-actions.ts";
import { serveHostRequests } from "./host-requests.ts";

async function startWithTree(t: Parameters<typeof startRecordRequests>[0]) {
  const background = await startRecordRequests(t, serveHostRequests);
  const { ask, getState } = background;
  const top = new Group(await ask(saveGroup, new Group({ label: "top" })));
  const below = new Group(await ask(saveGroup, new Group({ label: "below", parent_group: top })));
  const inner = new Host(await ask(saveHost, { host: makeHost("inner", below) }));
  const loose = new Host(await ask(saveHost, { host: makeHost("loose") }));
  const places = () =>
    allHostsSelector(getState()).map(({ label, parentGroups }) =>
      [label, ...parentGroups.map((group) => group.label)].join(" in "),
    );
  return { ...background, top, below, inner, loose, places };
}

test("a move is whole or refused, and a group never comes to lie inside itself", async (t) => {
  const { ask, top, below, inner, loose, places } = await startWithTree(t);
  await assert.rejects(ask(moveHostsAndGroupsToGroup, { hosts: [loose], groups: [top], targetGroup: below }));
  await assert.rejects(ask(saveGroup, top.clone({ parent_group: below })));
  await assert.rejects(ask(saveHostWithGroup, { host: loose }));
  await ask(deleteHostsAndGroups, { hosts: [], groups: [] });
  assert.deepEqual(places(), ["inner in below in top", "loose"]);

  await ask(deleteHostsAndGroups, { hosts: [inner], groups: [] });
  await ask(moveHostsAndGroupsToGroup, { hosts: [inner, loose], groups: [], targetGroup: below });
  await ask(moveHostsAndGroupsToGroup, { hosts: [], groups: [below], targetGroup: null });
  await ask(saveHostWithGroup, { host: makeHost("both new", new Group({ label: "fresh" })) });
  assert.deepEqual(places(), ["loose in below", "both new in fresh"]);
});

test("a move can be undone, and keeps what is edited while it waits", async (t) => {
  const { ask, answerUndo, top, loose, places } = await startWithTree(t);
  const move = () =>
    ask(moveHostsAndGroupsToGroup, { hosts: [loose], groups: [], targetGroup: top, cancelable: true });
  const undone = move();
  assert.equal(answerUndo("canceled"), "Moving loose to top");
  await assert.rejects(undone, UserCancelDialogueError);
  assert.equal(places()[1], "loose");

  const moved = move();
  await ask(saveHost, { host: loose.clone({ label: "renamed" }) });
  answerUndo("processed");
  await moved;
  assert.equal(places()[1], "renamed in top");
});

test("duplicates are stored before the answer, with labels and credentials of their own", async (t) => {
  const { ask, getState, inner, places } = await startWithTree(t);
  const before = allHostsSelector(getState());
  await ask(duplicateHosts, [inner, inner]);
  assert.deepEqual(places().slice(2), ["inner (1) in below in top", "inner (2) in below in top"]);
  const hosts = allHostsSelector(getState());
  assert.equal(hosts[0], before[0], "a host that has not changed keeps its object");
  assert.equal(new Set(hosts.map(({ ssh_config }) => ssh_config?.identity?.local_id)).size, 4);

  const other = hosts[3]!.clone();
  other.ssh_config!.identity!.password = "another";
  await ask(saveHost, { host: other });
  const { ssh } = await ask(assembleAutocompleteSuggestions, undefined);
  assert.deepEqual(
    ssh.map(({ entities }) => entities.map(({ local_id }) => local_id)),
    [[1, 2, 3], [4]],
  );
});

test("removing a group names everything that has gone with it", async (t) => {
  const { ask, actions, getState, top, inner, places } = await startWithTree(t);
  await ask(deleteHostsAndGroups, { hosts: [inner], groups: [top] });
  assert.deepEqual([places(), getState().entities.groups], [["loose"], []]);
  assert.deepEqual(actions.find(entitiesRemoved.match)?.payload.entitiesLocalPath, [
    "group/1",
    "group/2",
    "host/1",
  ]);
});
