import type { VaultConfig } from "#shared/records/vault.ts";
import type { CollectionName } from "../collections.ts";
import { newest } from "../newest.ts";
import type { RecordDatabase } from "../record-database.ts";
import type { ConfigKey } from "../record-reader.ts";
import type { Reference, StoredReference } from "../reference.ts";
import { findStatements } from "../statements.ts";
import type { Fields, StoredRow } from "../sync-model.ts";
import { EntityRepository, type Moved } from "./entity-repository.ts";

/** The links from one kind of settings to the identity they log in with: either the user's own links or a team's. */
export class ConfigIdentitiesRepository extends EntityRepository {
  readonly configKey: ConfigKey;

  constructor(name: CollectionName, configKey: ConfigKey, records: RecordDatabase) {
    super(name, records);
    this.configKey = configKey;
  }

  findByConfig(config: Reference): StoredRow | undefined {
    return newest(findStatements(this.collections, this.collection.name, config))?.attributes;
  }

  /** Links the settings to this identity and removes their other links. */
  link(config: Reference, identity: Reference, vault: VaultConfig): void {
    const link = this.findByConfig(config);
    const others = this.filterBasedOn(this.configKey, config).filter(({ attributes }) => attributes !== link);
    this.deleteAllInArray(others);
    this.save({ local_id: link?.local_id ?? null }, { [this.configKey]: config, identity, ...vault });
  }

  deleteByConfig(...configs: readonly Reference[]): void {
    this.deleteAllBasedOn(this.configKey, ...configs);
  }

  /** Unlinks an identity that moves to another vault from the settings that stay behind. */
  unlinkIdentities(identity: Reference, movedConfigs: Moved, target: VaultConfig): void {
    const configOf = (link: Fields) => this.#configOf(link);
    this.deleteAllInArray(this.findLeftBehind("identity", identity, movedConfigs, target, configOf));
  }

  #configOf(link: Fields): number | null {
    return (link[this.configKey] as StoredReference | null)?.local_id ?? null;
  }
}
