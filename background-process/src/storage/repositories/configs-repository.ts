import { stringifyEnvVariables } from "#shared/records/env-variables.ts";
import type { SshConfigFields } from "#shared/records/ssh-config.ts";
import type { TelnetConfigFields } from "#shared/records/telnet-config.ts";
import type { VaultConfig } from "#shared/records/vault.ts";
import type { Reference } from "../reference.ts";
import type { Fields } from "../sync-model.ts";
import { EntityRepository, type Moved } from "./entity-repository.ts";

/** The settings of hosts and groups. Their identities are stored as separate link records. */
class ConfigsRepository<Kind extends object> extends EntityRepository<Kind> {
  unlinkSnippets(snippet: Reference, moved: Moved, target: VaultConfig): void {
    this.unsetAllInArray(this.findLeftBehind("startup_snippet", snippet, moved, target), "startup_snippet");
  }
}

export class TelnetConfigsRepository extends ConfigsRepository<TelnetConfigFields> {}

export class SshConfigsRepository extends ConfigsRepository<SshConfigFields> {
  protected override mapEntityToModel(config: SshConfigFields): Fields {
    return super.mapEntityToModel({
      ...config,
      // A missing list is inherited from the parent groups; an empty list is not.
      env_variables: config.env_variables && stringifyEnvVariables(config.env_variables),
      proxycommand: config.proxy,
    } as object as SshConfigFields);
  }
}
