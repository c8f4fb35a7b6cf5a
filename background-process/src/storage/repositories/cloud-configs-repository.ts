import {
  type AnyCloudConfig,
  type CloudConfigFields,
  createCloudConfig,
} from "#shared/records/cloud-config.ts";
import type { RecordDatabase } from "../collections/record-database.ts";
import type { Database } from "../database/database.ts";
import type { Reference } from "../relations/reference.ts";
import { EntityRepository } from "./entity-repository.ts";

type CloudType = CloudConfigFields["cloudType"];

/** The cloud accounts from which groups import their hosts, with one collection per provider. */
export class CloudConfigsRepository {
  readonly #repositories: Readonly<Record<CloudType, EntityRepository<CloudConfigFields>>>;
  readonly #database: Database;

  constructor(records: RecordDatabase) {
    this.#database = records.database;
    this.#repositories = {
      aws: new EntityRepository("aws_configs", records),
      DigitalOcean: new EntityRepository("digitalocean_configs", records),
      azure: new EntityRepository("azure_configs", records),
    };
  }

  get length(): number {
    return Object.values(this.#repositories).reduce((sum, { length }) => sum + length, 0);
  }

  findByGroup(group: Reference): AnyCloudConfig | null {
    for (const [cloudType, repository] of Object.entries(this.#repositories)) {
      const [config] = repository.filterBasedOn("group", group);
      if (config)
        return createCloudConfig({ ...repository.modelToJson(config), cloudType: cloudType as CloudType });
    }
    return null;
  }

  saveForGroup(config: CloudConfigFields, group: Reference): void {
    this.#repositories[config.cloudType].save(config, { group });
  }

  cleanAllForGroup(group: Reference): void {
    this.#database.transaction(() => {
      for (const repository of Object.values(this.#repositories)) repository.deleteAllBasedOn("group", group);
    });
  }

  /** A group has at most one account, so the old one is deleted when it is replaced or cleared. */
  removeIfReplaced(old: CloudConfigFields | null, next: CloudConfigFields | null): void {
    if (old && (old.cloudType !== next?.cloudType || old.local_id !== next.local_id))
      this.deleteCloudConfig(old);
  }

  deleteCloudConfig(config: CloudConfigFields): void {
    this.#repositories[config.cloudType].delete(config);
  }
}
