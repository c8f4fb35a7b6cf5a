import type { CredentialsMode } from "./credentials-mode.ts";
import type { Group } from "./group.ts";
import type { Host } from "./host.ts";

/** Where a value was found: on the record itself, on a parent group, or nowhere, so that a default applies. */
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

/** The host or group, then the groups above it, nearest first. */
export type Levels = readonly [Host | Group, ...Group[]];

/**
 * The effective values of a host or group, including those inherited from its parent groups. It reads the records
 * on every access and caches nothing.
 */
export abstract class MergedEntity {
  protected readonly levels: Levels;

  constructor(levels: Levels) {
    this.levels = levels;
  }

  get associatedEntity(): Host | Group {
    return this.levels[0];
  }

  get credentialsMode(): CredentialsMode | null {
    return this.levels[0].credentials_mode;
  }

  protected get parentLevels(): Levels | null {
    const [, parent, ...above] = this.levels;
    return parent ? [parent, ...above] : null;
  }
}
