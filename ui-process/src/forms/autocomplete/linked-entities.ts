/*
 * Counts stored records that refer to a given group, snippet, character set or key, by filtering
 * the entities state on each call.
 */
import type { EntitiesState } from "#shared/state/entities.ts";
import type { RootState } from "#shared/state/root-reducer.ts";

type Stored = { entityName: string; local_id: number | null };

/**
 * Kind and id must both match, since ids of different kinds may coincide. A missing reference
 * never matches.
 */
const isSame = (a: Stored | null, b: Stored) => a?.entityName === b.entityName && a.local_id === b.local_id;
const allSettings = ({ sshConfigs, telnetConfigs }: EntitiesState) => [...sshConfigs, ...telnetConfigs];

// How many records use a value; for analytics only.

export const selectLinkedEntitiesByGroupSelector = ({ entities }: RootState, group: Stored) =>
  entities.hosts.filter((host) => isSame(host.group, group)).length +
  entities.groups.filter((child) => isSame(child.parent_group, group)).length;

/**
 * Counts configurations, not hosts: one SSH and one Telnet configuration with the same snippet
 * make 2.
 */
export const selectLinkedEntitiesBySnippetSelector = ({ entities }: RootState, snippet: Stored) =>
  allSettings(entities).filter(({ startup_snippet }) => isSame(startup_snippet, snippet)).length;

export const selectLinkedEntitiesByEncodingSelector = ({ entities }: RootState, encoding: string) =>
  allSettings(entities).filter(({ charset }) => charset === encoding).length;

/**
 * The hardware key is looked at only if the identity has no SSH key.
 */
export const selectLinkedEntitiesBySshKeySelector = ({ entities }: RootState, key: Stored) =>
  entities.identities.filter(({ ssh_key, hardware_key }) => isSame(ssh_key ?? hardware_key, key)).length;
