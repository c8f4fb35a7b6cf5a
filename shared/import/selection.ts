import type {
  RawEntities,
  RawGroup,
  RawHost,
  RawKeyFile,
  RawLevel,
  RawPortForwardingRule,
} from "./raw-entities.ts";

/** All that a tree holds at any depth, each object once. */
export interface FlatEntities {
  groups: RawGroup[];
  hosts: RawHost[];
  identityFiles: RawKeyFile[];
  pfRules: RawPortForwardingRule[];
}

/** Sets of the tree's own objects. */
export interface TreeSelection {
  selectedGroups: ReadonlySet<RawGroup>;
  selectedHosts: ReadonlySet<RawHost>;
  selectedIdentityFiles: ReadonlySet<RawKeyFile>;
  selectedPFRules: ReadonlySet<RawPortForwardingRule>;
}

export function flattenRawEntities(tree: RawLevel): FlatEntities {
  const groupsBelow = (level: RawLevel): RawGroup[] =>
    level.groups.flatMap((group) => [group, ...groupsBelow(group)]);
  const groups = groupsBelow(tree);
  const hosts = [tree, ...groups].flatMap((level) => level.hosts);
  return {
    groups,
    hosts,
    identityFiles: [...new Set(hosts.flatMap(({ identityFile }) => identityFile ?? []))],
    pfRules: hosts.flatMap(({ pfRules }) => pfRules),
  };
}

/** The tree without what is not selected. The content of a group that is left out moves up. */
export function buildSelectedEntities(rawEntities: RawEntities, selection: TreeSelection): RawEntities {
  const { selectedGroups, selectedHosts, selectedIdentityFiles, selectedPFRules } = selection;
  const reduceHost = ({ identityFile, pfRules, ...host }: RawHost): RawHost => ({
    ...host,
    pfRules: pfRules.filter((rule) => selectedPFRules.has(rule)),
    ...(identityFile && selectedIdentityFiles.has(identityFile) && { identityFile }),
  });
  const copyInto = (target: RawLevel, { hosts, groups }: RawLevel): RawLevel => {
    for (const host of hosts) if (selectedHosts.has(host)) target.hosts.push(reduceHost(host));
    for (const group of groups) {
      const copy = selectedGroups.has(group) ? { label: group.label, groups: [], hosts: [] } : undefined;
      if (copy) target.groups.push(copy);
      copyInto(copy ?? target, group);
    }
    return target;
  };
  return { ...rawEntities, ...copyInto({ groups: [], hosts: [] }, rawEntities) };
}
