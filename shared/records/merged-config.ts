import type { Group } from "./group.ts";
import type { Host } from "./host.ts";
import { MergedEntity, type MergedValue, notFound } from "./merged-entity.ts";

/** What effective SSH and Telnet settings have in common: each comes whole from the nearest level that has it. */
export abstract class MergedConfig<Config> extends MergedEntity {
  /** The record's own settings. */
  get current(): Config | null {
    return this.configOf(this.levels[0]);
  }

  getMergedValue<Value>(pick: (config: Config) => Value): MergedValue<NonNullable<Value>> {
    for (const level of this.levels) {
      const config = this.configOf(level);
      const value = config && pick(config);
      if (value !== null && value !== undefined && this.isSet(value)) {
        return { value, source: level === this.levels[0] ? "me" : "parent", associatedEntity: level };
      }
    }
    return notFound;
  }

  protected abstract configOf(level: Host | Group): Config | null;

  protected abstract isSet(value: unknown): boolean;

  protected find<Name extends keyof Config>(name: Name): MergedValue<NonNullable<Config[Name]>> {
    return this.getMergedValue((config) => config[name]);
  }
}
