/*
 * Finds the stored record that a form edits, by entity name and id or by a local path. A path is
 * parsed into those same two parts and takes the same lookup, which reads an index by id for each
 * kind of record. The records given back are the state's own objects, so a caller can compare
 * identities to notice a newer copy.
 */
import { createSelector } from "@reduxjs/toolkit";
import { parseLocalPath } from "#shared/records/local-path.ts";
import {
  allGroupsSelector,
  allHostsSelector,
  allSnippetsPackagesSelector,
  allSnippetsSelector,
  hardwareKeysSelector,
  identitiesSelector,
  portForwardingRulesSelector,
  sshKeysSelector,
} from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";

/** What every record that a form can edit has. */
export interface FormEntity {
  entityName: string;
  local_id: number | null;
  is_shared: boolean;
  encrypted_with?: number | null;
}

/**
 * The map is memoized on the selected list, so repeated lookups during typing or store updates
 * don't walk thousands of records again.
 */
const indexById = (selectAll: (state: RootState) => readonly FormEntity[]) =>
  createSelector(selectAll, (records) => new Map(records.map((record) => [record.local_id, record])));

/** Every vault counts: a record is not gone because its vault is not shown. */
const indexes: Record<string, ReturnType<typeof indexById>> = {
  host: indexById(allHostsSelector),
  group: indexById(allGroupsSelector),
  sshKey: indexById(sshKeysSelector),
  hardwareKey: indexById(hardwareKeysSelector),
  identity: indexById(identitiesSelector),
  snippet: indexById(allSnippetsSelector),
  snippetsPackage: indexById(allSnippetsPackagesSelector),
  portForwardingRule: indexById(portForwardingRulesSelector),
  multikey: indexById((state) => state.entities.multikeys),
};

export function getStoredEntity<Entity extends FormEntity>(
  state: RootState,
  { entityName, local_id }: Pick<Entity, "entityName" | "local_id">,
): Entity | undefined {
  // A null id belongs to a record not stored yet and must match nothing. An entity name without an
  // index gives undefined too.
  return local_id === null ? undefined : (indexes[entityName]?.(state).get(local_id) as Entity | undefined);
}

export function entityByLocalPathSelector(
  state: RootState,
  path: string | undefined,
): FormEntity | undefined {
  const { entityType, localId } = parseLocalPath(path);
  return getStoredEntity(state, { entityName: entityType ?? "", local_id: localId });
}
