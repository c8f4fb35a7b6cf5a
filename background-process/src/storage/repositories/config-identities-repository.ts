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
   * Links the settings to this identity and removes their other links. `former` is the link that was in force: it is changed,
   * but no other is, since another device may have deleted that. Where there are several links, a move to another vault
   * makes a new one. Two devices that move the settings could each keep another link and delete the rest, and none would be
   * left.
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
