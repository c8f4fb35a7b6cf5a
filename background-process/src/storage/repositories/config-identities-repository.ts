import { sameVault, type VaultConfig } from "#shared/records/vault.ts";
import type { CollectionName } from "../collections.ts";
import type { ConfigKey } from "../login-links.ts";
import type { RecordDatabase } from "../record-database.ts";
import type { Reference } from "../reference.ts";
import type { SyncModel } from "../sync-model.ts";
import { EntityRepository } from "./entity-repository.ts";

/** The links from one kind of settings to the identity they log in with: either the user's own links or a team's. */
export class ConfigIdentitiesRepository extends EntityRepository {
  readonly configKey: ConfigKey;

  constructor(name: CollectionName, configKey: ConfigKey, records: RecordDatabase) {
    super(name, records);
    this.configKey = configKey;
  }

  /**
   * Links the settings to this identity and removes their other links. Only the link that was in force is used again:
   * another device may have deleted any other. It goes to another vault only if it is the one link that all devices have: of
   * several, another device may move another one along.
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
