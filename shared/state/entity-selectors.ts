/*
 * Turns the plain lists of the state into record objects and narrows them for those who ask. A
 * list is first built into records, then filtered by the selected vaults or searched by local id.
 * Groups take a longer way: their tree is built first, and the hosts are attached in a second
 * step. The whole chain relies on unchanged records keeping their objects, in the state as well as
 * here, because the memoized selectors compare by identity.
 */
import { createSelector } from "@reduxjs/toolkit";
import { attachChildrenGroups, attachChildrenHosts } from "../records/group-tree.ts";
import { GroupWithChildren } from "../records/group-with-children.ts";
import { HardwareKey } from "../records/hardware-key.ts";
import { HistoryCommand } from "../records/history-command.ts";
import type { Host } from "../records/host.ts";
import { makeHostBuilder } from "../records/hosts-from-plain.ts";
import { Identity } from "../records/identity.ts";
import { KnownHost } from "../records/known-host.ts";
import { PortForwardingRule } from "../records/port-forwarding-rule.ts";
import { Snippet } from "../records/snippet.ts";
import { SnippetsPackage } from "../records/snippets-package.ts";
import { SshKey } from "../records/ssh-key.ts";
import { insidePersonalVault, type Placed } from "../vaults/vault-record.ts";
import type { EntitiesState } from "./entities.ts";
import type { RootState } from "./root-reducer.ts";
import { isInSelectedVaultsSelector } from "./vaults.ts";

/** The records of every vault. Each is built from its plain form once, and keeps its object until it changes. */
function recordsOf<Name extends Exclude<keyof EntitiesState, "workspaceTemplates">, Kind>(
  name: Name,
  build: (plain: EntitiesState[Name][number]) => Kind,
) {
  // The key is the plain object itself, so a changed record must arrive as a new object: one
  // altered in place would keep its old build. As the keys are weak, the builds of replaced
  // records can be collected.
  const built = new WeakMap<object, Kind>();
  return createSelector(
    (state: RootState) => state.entities[name],
    (records): Kind[] =>
      records.map((plain) => built.get(plain) ?? built.set(plain, build(plain)).get(plain)!),
  );
}

export const allHostsSelector = recordsOf("hosts", makeHostBuilder());

/** The groups with the groups below them, but without their hosts, which change far more often. */
const groupTreeSelector = createSelector(
  (state: RootState) => state.entities.groups,
  (plainGroups) => {
    // These are built anew whenever the list of groups changes, not kept one by one as in
    // recordsOf, because attaching the children modifies the group objects.
    const groups = plainGroups.map((group) => new GroupWithChildren(group));
    attachChildrenGroups(groups);
    // Group 2 inside group 1 gives the entry 2 to 1, and a group at the top gives undefined.
    const parentIds = new Map(groups.map((group) => [group.local_id!, group.parent_group?.local_id]));
    // The array withHosts is the memory of allGroupsSelector and is replaced there on each run. A
    // new tree starts with a fresh one, so groups of different trees are not compared.
    return { groups, parentIds, withHosts: [...groups] };
  },
);

/** A changed host gives new objects only to the groups that hold it. */
export const allGroupsSelector = createSelector(groupTreeSelector, allHostsSelector, (tree, hosts) => {
  // The hosts are gathered in temporary objects, so that the groups handed out earlier stay as
  // they are and can be compared with the new contents.
  const contents = tree.groups.map(({ local_id }) => ({ local_id, children_hosts: [] as Host[] }));
  attachChildrenHosts(contents, hosts, tree.parentIds);
  // Both arrays have the order of tree.groups, so the same place means the same group.
  tree.withHosts = tree.withHosts.map((former, place) => {
    const { children_hosts } = contents[place]!;
    // Comparing the hosts by identity is enough, because allHostsSelector keeps the object of an
    // unchanged host. The lengths come first, as every() alone would miss a host removed from the
    // end.
    const isSame =
      children_hosts.length === former.children_hosts.length &&
      children_hosts.every((host, at) => host === former.children_hosts[at]);
    // Copying onto a new instance keeps the methods of the class, which an object spread would
    // lose, and gives those who compare by identity a sign of the change.
    return isSame ? former : Object.assign(new GroupWithChildren(), former, { children_hosts });
  });
  return tree.withHosts;
});
export const identitiesSelector = recordsOf("identities", (each) => new Identity(each));
export const visibleIdentitiesSelector = createSelector(identitiesSelector, (identities) =>
  identities.filter(({ is_visible }) => is_visible),
);
export const sshKeysSelector = recordsOf("sshKeys", (each) => new SshKey(each));
export const hardwareKeysSelector = recordsOf("hardwareKeys", (each) => new HardwareKey(each));
/** The biometric keys, which exist on this device alone. */
export const sepKeysSelector = createSelector(hardwareKeysSelector, (keys) =>
  keys.filter((key) => key.isSep()),
);
export const allSnippetsSelector = recordsOf("snippets", (each) => new Snippet(each));
export const allSnippetsPackagesSelector = recordsOf("snippetsPackages", (each) => new SnippetsPackage(each));
export const sshKnownHostsSelector = recordsOf("knownHosts", (each) => new KnownHost(each));
export const portForwardingRulesSelector = recordsOf(
  "portForwardingRules",
  (each) => new PortForwardingRule(each),
);
export const historyCommandsSelector = recordsOf("historyCommands", (each) => new HistoryCommand(each));

/** For what a window shows. A check, such as that of a host key, must not depend on the selection. */
function inSelectedVaults<Kind extends Placed>(selectAll: (state: RootState) => Kind[]) {
  // The second input gives a function that tests one record, so the filter runs again only when
  // the records or that function change.
  return createSelector([selectAll, isInSelectedVaultsSelector], (records, isSelected) =>
    records.filter(isSelected),
  );
}

export const hostsSelector = inSelectedVaults(allHostsSelector);
export const groupsSelector = inSelectedVaults(allGroupsSelector);
export const snippetsSelector = inSelectedVaults(allSnippetsSelector);
export const snippetsPackagesSelector = inSelectedVaults(allSnippetsPackagesSelector);
export const selectedSshKeysSelector = inSelectedVaults(sshKeysSelector);
export const selectedHardwareKeysSelector = inSelectedVaults(hardwareKeysSelector);
/**
 * This starts from the visible identities, so a hidden one stays out whatever vaults are selected.
 */
export const selectedIdentitiesSelector = inSelectedVaults(visibleIdentitiesSelector);
export const selectedKnownHostsSelector = inSelectedVaults(sshKnownHostsSelector);
export const selectedPortForwardingRulesSelector = inSelectedVaults(portForwardingRulesSelector);

type Stored = { local_id: number | null };

/** The stored copies of the given records; one that is gone is left out. */
function storedCopiesOf<Kind extends Stored>(selectAll: (state: RootState) => Kind[]) {
  // The given array is compared by identity, so a caller that passes a new array each time also
  // gets a new result. The result has the order of the stored list, not that of the given records.
  return createSelector([selectAll, (_: RootState, given: readonly Stored[]) => given], (records, given) => {
    const ids = new Set(given.map(({ local_id }) => local_id));
    return records.filter(({ local_id }) => ids.has(local_id));
  });
}

export const hostsByHostsSelector = storedCopiesOf(allHostsSelector);
export const groupsByGroupsSelector = storedCopiesOf(allGroupsSelector);

/**
 * Kept as a selector of its own, so that the map is built once for each list of hosts and not
 * again for each set of references.
 */
const hostsByIdSelector = createSelector(
  allHostsSelector,
  (hosts) => new Map(hosts.map((host) => [host.local_id, host])),
);

/** The hosts that the references name, in their order; one that is gone is left out. */
export const hostsByHostReferencesSelector = createSelector(
  [hostsByIdSelector, (_: RootState, references: readonly Stored[] | null | undefined) => references],
  (hosts, references): Host[] => (references ?? []).flatMap(({ local_id }) => hosts.get(local_id) ?? []),
);

/**
 * The plain list is enough for a count, so no record is built for it.
 */
export const userHasSomeHostsSelector = (state: RootState) => state.entities.hosts.length > 0;
export const snippetsLengthSelector = (state: RootState) => state.entities.snippets.length;

export function entityByIdSelector<Kind extends { local_id: number | null }>(
  state: RootState,
  selectList: (state: RootState) => readonly Kind[],
  localId: number | null | undefined,
): Kind | undefined {
  // Without this check, null would match a record whose local_id is null. A test for truthiness
  // would also refuse the id 0.
  return typeof localId === "number"
    ? selectList(state).find(({ local_id }) => local_id === localId)
    : undefined;
}

export const hostByIdSelector = (state: RootState, localId: number | null | undefined): Host | undefined =>
  entityByIdSelector(state, allHostsSelector, localId);
const shareableLists = ["groups", "hosts", "snippetsPackages", "snippets"] as const;
const ownLists = [...shareableLists, "sshKeys", "identities", "portForwardingRules", "knownHosts"] as const;

/**
 * Looks at the plain records and stops at the first match, so it builds nothing.
 */
const hasRecord =
  (names: readonly (typeof ownLists)[number][], matches: (record: Placed) => boolean) =>
  (state: RootState): boolean =>
    names.some((name) => state.entities[name].some(matches));

export const userHasEntities = hasRecord(ownLists, () => true);
/**
 * One record outside the personal vault is enough, in any of the lists of ownLists.
 */
export const userHasSharedEntities = hasRecord(ownLists, (record) => !insidePersonalVault(record));
/** Personal records of the kinds that the user can move to the team in bulk. */
export const userHasSomeEntitiesToShare = hasRecord(shareableLists, insidePersonalVault);
