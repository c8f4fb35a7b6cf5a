import { sameVault, type VaultConfig } from "#shared/records/vault.ts";
import type { RecordDatabase } from "../collections/record-database.ts";
import type { SyncModel } from "../collections/sync-model.ts";
import type { ConfigKey } from "../relations/login-links.ts";
import type { Reference } from "../relations/reference.ts";
import type { CollectionName } from "../schema/collection-definitions.ts";
import { EntityRepository } from "./entity-repository.ts";

/** The links from one kind of settings to the identity they log in with: either the user's own links or a team's. */
export class ConfigIdentitiesRepository extends EntityRepository {
  readonly configKey: ConfigKey;

  constructor(name: CollectionName, configKey: ConfigKey, records: RecordDatabase) {
    super(name, records);
    this.configKey = configKey;
  }

  /**
   * Links the settings to this identity, and removes their other links. Only `former`, the link in force, is used again,
   * since another device may have deleted the others. If there are others, it doesn't go to another vault: of two devices
   * that move the settings, each could keep a different link and delete the other's, and none would be left.
   */
  link(config: Reference, identity: Reference, vault: VaultConfig, former: SyncModel | undefined): void {
    const links = this.filterBasedOn(this.configKey, config);
    const link = links.find(
      (each) => each === former && (links.length === 1 || sameVault(each.attributes, vault)),
    );
    this.deleteAllInArray(links.filter((each) => each !== link));
    const { local_id = null } = link?.attributes ?? {};
    this.save({ local_id }, { [this.configKey]: config, identity, ...vault });
  }
}
