import type { LegacyHostChainFields } from "#shared/records/legacy-host-chain.ts";
import type { SshConfigHostChainFields } from "#shared/records/ssh-config-host-chain.ts";
import { applyVaultConfig, type VaultConfig } from "#shared/records/vault.ts";
import { newest } from "../newest.ts";
import { type Reference, referencesIn, type StoredReference } from "../reference.ts";
import { findStatements } from "../statements.ts";
import type { Fields, SyncModel } from "../sync-model.ts";
import { EntityRepository, type Moved } from "./entity-repository.ts";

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

  deleteHostFromChains(...hosts: readonly Reference[]): void {
    const empty = this.collection.models.filter(
      ({ attributes }) => !referencesIn(attributes.hosts_chain).length,
    );
    this.#removeHosts([...this.filterBasedOn("hosts_chain", ...hosts), ...empty], hosts);
  }

  unlinkHosts(host: Reference, movedConfigs: Moved, target: VaultConfig): void {
    this.#removeHosts(this.#findChainsLeftBehind(host, movedConfigs, target), [host]);
  }

  #findChainsLeftBehind(host: Reference, movedConfigs: Moved, target: VaultConfig): SyncModel[] {
    const configOf = ({ ssh_config }: Fields) => (ssh_config as StoredReference | null)?.local_id ?? null;
    return this.findLeftBehind("hosts_chain", host, movedConfigs, target, configOf);
  }

  /** A chain that is left without hosts is deleted. */
  #removeHosts(chains: readonly SyncModel[], hosts: readonly Reference[]): void {
    const removed = new Set(hosts.flatMap((host) => this.collections.hosts.findById(host) ?? []));
    this.database.transaction(() => {
      for (const chain of chains) {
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
