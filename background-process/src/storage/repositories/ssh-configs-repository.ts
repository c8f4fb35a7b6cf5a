import { stringifyEnvVariables } from "#shared/records/env-variables.ts";
import type { SshConfigFields } from "#shared/records/ssh-config.ts";
import type { Fields } from "../collections/sync-model.ts";
import { EntityRepository } from "./entity-repository.ts";

/** The SSH settings of hosts and groups. Their identities are stored as separate link records. */
export class SshConfigsRepository extends EntityRepository<SshConfigFields> {
  protected override mapEntityToModel(config: SshConfigFields): Fields {
    return super.mapEntityToModel({
      ...config,
      // A missing list is inherited from the parent groups; an empty list is not.
      env_variables: config.env_variables && stringifyEnvVariables(config.env_variables),
      proxycommand: config.proxy,
    } as object as SshConfigFields);
  }
}
