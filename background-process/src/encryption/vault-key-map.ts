import { DEFAULT_TEAM_VAULT_KEY } from "#shared/records/vault.ts";

/** A map by vault key id. The value for the team's default vault is also stored under a reserved key. */
export class VaultKeyMap<Value> extends Map<number, Value> {
  #defaultKeyId: number | undefined;

  isDefault(keyId: number): boolean {
    return keyId === DEFAULT_TEAM_VAULT_KEY || keyId === this.#defaultKeyId;
  }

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
    if (!this.has(keyId)) return this;
    this.#defaultKeyId = keyId;
    return this.setDefault(this.get(keyId)!);
  }

  /** Calls `map` once per value, although the default vault's value is stored twice. */
  mapValues<Mapped>(map: (value: Value) => Mapped): VaultKeyMap<Mapped> {
    const mapped = new Map(Array.from(new Set(this.values()), (value) => [value, map(value)]));
    const copy = new VaultKeyMap(Array.from(this, ([keyId, value]) => [keyId, mapped.get(value)!]));
    copy.#defaultKeyId = this.#defaultKeyId;
    return copy;
  }
}
