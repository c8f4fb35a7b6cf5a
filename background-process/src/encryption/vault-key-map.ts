import { DEFAULT_TEAM_VAULT_KEY } from "#shared/records/vault.ts";

/** Something for each vault key id. What belongs to the team's default vault stands under a reserved key too. */
export class VaultKeyMap<Value> extends Map<number, Value> {
  hasDefault(): boolean {
    return this.has(DEFAULT_TEAM_VAULT_KEY);
  }

  getDefault(): Value | undefined {
    return this.get(DEFAULT_TEAM_VAULT_KEY);
  }

  setDefault(value: Value): this {
    return this.set(DEFAULT_TEAM_VAULT_KEY, value);
  }

  markAsDefault(keyId: number): this {
    return this.has(keyId) ? this.setDefault(this.get(keyId)!) : this;
  }

  /** Asks once for each value: that of the default vault stands here twice. */
  mapValues<Mapped>(map: (value: Value) => Mapped): VaultKeyMap<Mapped> {
    const mapped = new Map(Array.from(new Set(this.values()), (value) => [value, map(value)]));
    return new VaultKeyMap(Array.from(this, ([keyId, value]) => [keyId, mapped.get(value)!]));
  }
}
