import type { Identity } from "./identity.ts";
import { MergedEntity, type MergedValue, notFound } from "./merged-entity.ts";
import { MergedIdentity } from "./merged-identity.ts";

/** What the effective SSH and Telnet settings have in common: each comes whole from the nearest level that has it. */
export abstract class MergedConfig<
  Config extends { identity: Identity | null },
> extends MergedEntity<Config> {
  protected abstract isSet(value: unknown): boolean;

  getMergedValue<Value>(pick: (config: Config) => Value): MergedValue<NonNullable<Value>> {
    for (let level: this | null = this; level; level = level.parent) {
      const value = level.current && pick(level.current);
      if (value !== null && value !== undefined && this.isSet(value)) {
        return { value, source: level === this ? "me" : "parent", associatedEntity: level.associatedEntity };
      }
    }
    return notFound;
  }

  get identity(): MergedIdentity {
    return new MergedIdentity(
      this.associatedEntity,
      this.current?.identity ?? null,
      this.parent?.identity ?? null,
    );
  }

  protected find<Name extends keyof Config>(name: Name): MergedValue<NonNullable<Config[Name]>> {
    return this.getMergedValue((config) => config[name]);
  }
}
