import type { CredentialsMode } from "./credentials-mode.ts";
import type { Group } from "./group.ts";
import type { Host } from "./host.ts";

/** Where a value was found: on the record itself, on a group above it, or nowhere, so that a default applies. */
export type SettingSource = "me" | "parent" | "global";

export interface MergedValue<Value> {
  value: Value | null;
  source: SettingSource;
  /** The host or group that gave the value. */
  associatedEntity: Host | Group | null;
}

export const notFound: MergedValue<never> = Object.freeze({
  value: null,
  source: "global",
  associatedEntity: null,
});

/**
 * What applies to a host or group once the groups above it are counted in. A view stands for one level and
 * points to the view of the level above; it reads the records anew at each access and keeps no copy.
 */
export abstract class MergedEntity<Current> {
  readonly associatedEntity: Host | Group;
  /** The level's own record. */
  readonly current: Current | null;
  readonly parent: this | null;

  constructor(entity: Host | Group, current: Current | null, parent: MergedEntity<Current> | null) {
    this.associatedEntity = entity;
    this.current = current;
    this.parent = parent as this | null;
  }

  get credentialsMode(): CredentialsMode | null {
    return this.associatedEntity.credentials_mode;
  }
}

/** The view of a record, on top of those of the groups above it. */
export function mergeOverGroups<View>(
  entity: Host | Group,
  createView: (entity: Host | Group, parent: View | null) => View,
): View {
  const above = entity.parentGroups.reduceRight<View | null>(
    (parent, group) => createView(group, parent),
    null,
  );
  return createView(entity, above);
}
