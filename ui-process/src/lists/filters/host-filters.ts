import type { Group } from "#shared/records/group.ts";
import { getAllChildrenGroups } from "#shared/records/group-tree.ts";
import type { Host } from "#shared/records/host.ts";
import { filterEntities, type TextsOf } from "./filter-entities.ts";
import type { HostFilters } from "./filters.ts";

/** Given one by one: sorting reads only the name, and the description is put together from several records. */
export const hostTexts: TextsOf<Host> = function* (host) {
  yield host.label;
  yield host.address;
  yield host.description;
  yield host.ssh_config?.port;
  yield host.telnet_config?.port;
};

const groupTexts: TextsOf<Group> = (group) => [
  group.label,
  group.ssh_config?.port,
  group.telnet_config?.port,
];

const idsInOrBelow = (groupId: number, groups: readonly Group[]): Set<number | null | undefined> =>
  new Set(getAllChildrenGroups({ local_id: groupId }, groups).map(({ local_id }) => local_id));

/** How exactly a search names a host: 2 by its whole name, 1 by its whole address, 0 otherwise. */
export function exactnessOf(search: string, { displayLabel, address }: Host): 0 | 1 | 2 {
  const text = search.trim().toLowerCase();
  if (!text) return 0;
  if (displayLabel.toLowerCase() === text) return 2;
  return address.toLowerCase() === text ? 1 : 0;
}

/** The hosts in or below the opened group that match the search and carry every chosen tag. */
export function getFilteredHosts(
  hosts: readonly Host[],
  filters: HostFilters,
  groups: readonly Group[],
): Host[] {
  const { groupId, tags } = filters;
  const found = filterEntities(hosts, filters, hostTexts);
  if (groupId === null && tags.length === 0) return found;
  const level = groupId === null ? undefined : idsInOrBelow(groupId, groups);
  return found.filter(
    (host) => (!level || level.has(host.group?.local_id)) && tags.every((tag) => host.tags.includes(tag)),
  );
}

/** The groups right in the opened one; a search also finds those further down. */
export function getFilteredGroups<Kind extends Group>(groups: readonly Kind[], filters: HostFilters): Kind[] {
  const { groupId, search } = filters;
  const found = filterEntities<Kind>(groups, filters, groupTexts);
  if (!search.trim()) return found.filter(({ parent_group }) => (parent_group?.local_id ?? null) === groupId);
  if (groupId === null) return found;
  const level = idsInOrBelow(groupId, groups);
  return found.filter(({ local_id }) => local_id !== groupId && level.has(local_id));
}
