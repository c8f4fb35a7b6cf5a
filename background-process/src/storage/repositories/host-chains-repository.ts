import type { LegacyHostChainFields } from "#shared/records/legacy-host-chain.ts";
import type { SshConfigHostChainFields } from "#shared/records/ssh-config-host-chain.ts";
import { applyVaultConfig } from "#shared/records/vault.ts";
import type { Fields, SyncModel } from "../collections/sync-model.ts";
import { newest } from "../relations/newest.ts";
import { type Reference, referencesIn } from "../relations/reference.ts";
import { findStatements } from "../relations/statements.ts";
import { EntityRepository } from "./entity-repository.ts";

/** The jump hosts of SSH settings: one chain for each settings record that has any. */
export class HostChainsRepository extends EntityRepository<LegacyHostChainFields> {
  getBySshConfig(config: Reference): Fields | null {
    const chain = newest(findStatements(this.collections, "host_chains", config));
    return chain ? this.modelToJson(chain) : null;
  }

  saveChain(chain: SshConfigHostChainFields): void {
    if (!chain.sshConfig?.local_id) throw new Error("Cannot save without stored ssh config");
    this.save(Object.assign(chain, applyVaultConfig(chain.sshConfig)), { ssh_config: chain.sshConfig });
  }

  /** Whether every host of the chain has been deleted since it was read. */
  hasLostAllHosts({ hosts_chain: chain }: LegacyHostChainFields): boolean {
    const { hosts } = this.collections;
    return chain.length > 0 && chain.every((host) => !host.id && !hosts.findById(host));
  }

  /** Whether the chain is to be saved after its hosts, which are new. Until then the former one stays. */
  awaitsHosts(chain: LegacyHostChainFields | null): boolean {
    return chain?.hosts_chain.some(({ id, local_id }) => !id && !local_id) ?? false;
  }

  /** A chain without hosts is deleted. */
  removeFromChains(chains: readonly SyncModel[], hosts: readonly Reference[]): void {
    const empty = this.collection.models.filter(
      ({ attributes }) => !referencesIn(attributes.hosts_chain).length,
    );
    const removed = new Set(hosts.flatMap((host) => this.collections.hosts.findById(host) ?? []));
    this.database.transaction(() => {
      for (const chain of new Set([...chains, ...empty])) {
        const references = referencesIn(chain.attributes.hosts_chain);
        const rest = references.filter(
          (reference) => !removed.has(this.collections.hosts.findById(reference)!),
        );
        if (rest.length === 0) this.deleteAllInArray([chain]);
        else this.collection.save(chain, { hosts_chain: rest });
      }
    });
  }
}
