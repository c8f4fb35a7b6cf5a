import { BaseEntity, type BaseFields, isField } from "./base-entity.ts";
import type { Identity } from "./identity.ts";
import type { Snippet } from "./snippet.ts";

/**
 * What the SSH and the Telnet settings of a host or group have in common. A setting that is null is inherited
 * from the groups above.
 */
export abstract class ConnectionConfig<Fields extends BaseFields> extends BaseEntity<Fields> {
  abstract identity: Identity | null;
  abstract port: number | null;
  abstract startup_snippet: Snippet | null;

  /** A keychain identity stays shared; an identity that belongs to these settings is duplicated with them. */
  prepareForDuplicate(): void {
    this.local_id = null;
    this.id = null;
    if (!this.identity?.is_visible) this.identity?.prepareForDuplicate();
  }

  isEmpty(): boolean {
    return Object.entries(this).every(([name, value]) => value === null || !isSetting(name));
  }

  stripEmptyIdentity(): void {
    if (this.identity?.isEmpty()) this.identity = null;
  }
}

/** Whether a field holds a setting, as opposed to an id or the like. */
export function isSetting(name: string): boolean {
  return !isField(name) && name !== "changedFields" && name !== "entityName";
}
