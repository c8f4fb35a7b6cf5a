import { logger } from "#shared/logger/logger.ts";
import type { CredentialsMode } from "#shared/records/credentials-mode.ts";
import type { Group } from "#shared/records/group.ts";
import type { Host } from "#shared/records/host.ts";
import type { HostLatestActivity } from "#shared/records/host-latest-activity.ts";
import { Identity } from "#shared/records/identity.ts";
import { Proxy } from "#shared/records/proxy.ts";
import { SshConfig } from "#shared/records/ssh-config.ts";
import type { SshKey } from "#shared/records/ssh-key.ts";
import { TelnetConfig } from "#shared/records/telnet-config.ts";
import {
  applyVaultConfig,
  PERSONAL_VAULT_TARGET_STATE,
  sameVault,
  type VaultConfig,
  vaultKeyOf,
} from "#shared/records/vault.ts";
import type { Collections } from "./collections/sync-collection.ts";
import type { SyncModel } from "./collections/sync-model.ts";
import { noteOriginal } from "./merging/pending-edit.ts";
import type { RecordReader } from "./record-reader.ts";
import { type ConfigKey, findLoginLink, findOwner, findPlacedLink } from "./relations/login-links.ts";
import type { Reference } from "./relations/reference.ts";
import { findTarget, findUsers } from "./relations/relations-in-force.ts";
import { findStatements } from "./relations/statements.ts";
import type { ConfigIdentitiesRepository } from "./repositories/config-identities-repository.ts";
import type { Repositories } from "./repositories/repositories.ts";
import { type CollectionName, relationsInto } from "./schema/collection-definitions.ts";

type Mode = CredentialsMode | null;

const linkCollections = {
  ssh_config: ["ssh_config_identities", "ssh_config_identities_shared"],
  telnet_config: ["telnet_config_identities", "telnet_config_identities_shared"],
} as const;
const configCollections = { ssh_config: "ssh_configs", telnet_config: "telnet_configs" } as const;

/**
 * Saves and deletes records together with what they own: the settings of hosts and groups, and the links, hidden
 * identities, proxies and chains of those settings. The caller must have a transaction open.
 */
export class RecordWriter {
  #collections: Collections;
  #repositories: Repositories;

  constructor(repositories: Repositories) {
    this.#collections = repositories.collections;
    this.#repositories = repositories;
  }

  setGroup(group: Group): void {
    const { groupsRepository: groups, cloudConfigRepository: cloudConfigs } = this.#repositories;
    const former = this.#configsOf(groups.getModel(group));
    this.#saveConfigs(group, groups.getModel(group));
    groups.save(group);
    this.#deleteReplacedConfigs(former, group);
    cloudConfigs.removeIfReplaced(cloudConfigs.findByGroup(group), group.cloud_config);
    if (group.cloud_config) cloudConfigs.saveForGroup(group.cloud_config, group);
  }

  setHost(host: Host): void {
    const { hostsRepository: hosts, tagHostsRepository: tagHosts } = this.#repositories;
    const former = this.#configsOf(hosts.getModel(host));
    this.#saveConfigs(host, hosts.getModel(host));
    hosts.save(host);
    this.#deleteReplacedConfigs(former, host);
    tagHosts.saveForHost(host);
  }

  setSshConfig(config: SshConfig, mode: Mode): void {
    const { sshConfigsRepository: sshConfigs, hostChainsRepository: hostChains } = this.#repositories;
    const formerProxy = this.#targetOf(sshConfigs.getModel(config), "proxycommand");
    // Looked up before the settings go to another vault, into which their chain is to follow.
    const formerChain = hostChains.getBySshConfig(config);
    if (config.proxy) {
      Object.assign(config.proxy, applyVaultConfig(config));
      this.setProxy(config.proxy, mode);
    }
    this.#saveConfig("ssh_config", config, mode);
    if (formerProxy && formerProxy.attributes.local_id !== config.proxy?.local_id)
      this.deleteProxy(formerProxy.attributes);

    if (config.host_chain && !hostChains.hasLostAllHosts(config.host_chain)) {
      const local_id = (formerChain?.local_id as number) ?? null;
      Object.assign(config.host_chain, applyVaultConfig(config), { local_id });
      hostChains.save(config.host_chain, { ssh_config: config });
    } else if (formerChain && !hostChains.awaitsHosts(config.host_chain)) {
      hostChains.deleteAllBasedOn("ssh_config", config);
    }
  }

  setTelnetConfig(config: TelnetConfig, mode: Mode): void {
    this.#saveConfig("telnet_config", config, mode);
  }

  /** The vault of a hidden identity depends on the settings that own it. */
  setProxy(proxy: Proxy, mode: Mode = null): void {
    const { proxiesRepository: proxies } = this.#repositories;
    const former = this.#targetOf(proxies.getModel(proxy), "identity");
    this.#saveOwnIdentity(proxy.identity, proxy, mode);
    proxies.save(proxy);
    if (former) this.#deleteUnusedIdentities([former]);
  }

  setSshKey(key: SshKey): void {
    const { sshKeysRepository: sshKeys, sshCertificatesRepository: sshCertificates } = this.#repositories;
    const former = findStatements(this.#collections, "ssh_certificates", key);
    sshKeys.save(key);
    for (const certificate of key.certificates) {
      Object.assign(certificate, { ssh_key_id: key.local_id, ...applyVaultConfig(key) });
      sshCertificates.save(certificate, { ssh_key: key });
    }
    const kept = new Set(key.certificates.map(({ local_id }) => local_id));
    sshCertificates.deleteAllInArray(former.filter(({ attributes }) => !kept.has(attributes.local_id)));
  }

  /** A host has at most one latest activity. None is saved if the host was deleted during the connection. */
  setHostLatestActivity(activity: HostLatestActivity): void {
    const { hostsRepository: hosts, hostLatestActivitiesRepository: hostLatestActivities } =
      this.#repositories;
    const host = hosts.getModel(activity.host);
    if (!host) return;
    const [stored] = hostLatestActivities.filterBasedOn("host", host.attributes);
    activity.local_id = stored?.attributes.local_id ?? activity.local_id;
    hostLatestActivities.save(activity);
  }

  deleteHosts(hosts: readonly Reference[]): void {
    const models = this.#find("hosts", hosts);
    const localIds = models.map(({ attributes }) => attributes.local_id);
    this.#repositories.workspaceTemplatesRepository.deleteHostsFromWorkspaceTemplates(localIds);
    this.#deleteWithConfigs("hosts", models);
  }

  /** `subtree` holds a group and all groups below it. */
  deleteGroups(subtree: readonly SyncModel[]): void {
    const groups = subtree.map(({ attributes }) => attributes);
    const hosts = findUsers(this.#collections, "hosts", "group", ...groups);
    this.deleteHosts(hosts.map(({ attributes }) => attributes));
    this.#deleteWithConfigs("groups", subtree);
  }

  deleteProxy(...proxies: readonly Reference[]): void {
    const models = this.#find("proxies", proxies);
    const identities = this.#targetsOf(models, "identity");
    this.#delete("proxies", models);
    this.#deleteUnusedIdentities(identities);
  }

  /** Clears what these records say of the targets, and deletes those that are nothing without them. */
  clear(
    name: CollectionName,
    relation: string,
    referrers: readonly SyncModel[],
    targets: readonly Reference[],
  ): void {
    const collection = this.#collections[name];
    if (relation === "hosts_chain")
      this.#repositories.hostChainsRepository.removeFromChains(referrers, targets);
    else if (collection.definition.neededRelations?.includes(relation)) this.#delete(name, referrers);
    else for (const referrer of referrers) collection.save(referrer, { [relation]: null });
  }

  /** Deletes records that own nothing else, and clears the references to them. */
  delete(name: CollectionName, references: readonly Reference[]): void {
    this.#delete(name, this.#find(name, references));
  }

  recreateIdentity(identity: Identity, reader: RecordReader): Identity | null {
    const stored = this.#repositories.identitiesRepository.getModel(identity);
    if (!stored) return null;
    const configs = (["ssh_config", "telnet_config"] as const).flatMap((key) =>
      this.#linksOf(key)
        .flatMap((links) => links.filterBasedOn("identity", identity))
        .map(({ attributes }) => ({ key, reference: attributes[key] as Reference })),
    );
    const proxies = this.#repositories.proxiesRepository
      .filterBasedOn("identity", identity)
      .map(({ attributes }) => new Proxy(reader.proxy(attributes)!));
    // Read before the identity is deleted, since the links go with it.
    const settings = configs.flatMap(({ key, reference }) => {
      const owner = findOwner(this.#collections, key, reference);
      if (!owner) return [];
      const mode = (owner.attributes.credentials_mode as Mode | undefined) ?? null;
      return key === "ssh_config"
        ? { key, config: new SshConfig(reader.sshConfig(reference, owner)!), mode }
        : { key, config: new TelnetConfig(reader.telnetConfig(reference, owner)!), mode };
    });
    const copy = identity.clone().prepareForDuplicate();
    this.#repositories.identitiesRepository.save(copy);
    noteOriginal(this.#collections.identities.findById(copy)!, stored.attributes);
    this.#delete("identities", [stored]);
    for (const { key, config, mode } of settings) {
      config.identity = copy;
      if (key === "ssh_config") this.setSshConfig(config as SshConfig, mode);
      else this.setTelnetConfig(config as TelnetConfig, mode);
    }
    for (const proxy of proxies) {
      proxy.identity = copy;
      this.setProxy(proxy);
    }
    return copy;
  }

  recreateSshKey(key: SshKey, reader: RecordReader): SshKey | null {
    const { identitiesRepository, sshKeysRepository } = this.#repositories;
    const stored = sshKeysRepository.getModel(key);
    if (!stored) return null;
    const identities = identitiesRepository
      .filterBasedOn("ssh_key", key)
      .map(({ attributes }) => new Identity(reader.identity(attributes)!));
    const copy = key.clone();
    copy.prepareForDuplicate();
    this.setSshKey(copy);
    noteOriginal(this.#collections.ssh_keys.findById(copy)!, stored.attributes);
    this.#delete("ssh_keys", [stored]);
    for (const identity of identities) {
      identity.ssh_key = copy;
      identitiesRepository.save(identity);
    }
    return copy;
  }

  /** `former` is the link that was in force before. */
  #linkIdentity(
    key: ConfigKey,
    config: SshConfig | TelnetConfig,
    mode: Mode,
    former: SyncModel | undefined,
  ): void {
    const [personalLinks, sharedLinks] = this.#linksOf(key);
    const isForTeam = vaultKeyOf(config) !== null && mode === "credentials_sharing";
    const links = isForTeam ? sharedLinks : personalLinks;
    // The identity can have been deleted since the settings were read.
    const isLinked = config.identity && this.#repositories.identitiesRepository.getModel(config.identity);
    if (isLinked) {
      if (isForTeam && config.encrypted_with === null) {
        logger.exception(
          `Shared Identity Config Invariant Detected: ${key}`,
          new Error("encrypted_with is null"),
        );
      }
      const vault = isForTeam ? applyVaultConfig(config) : PERSONAL_VAULT_TARGET_STATE;
      links.link(config, config.identity!, vault, former);
    }
    // Any other link may belong to a move that another device has not finished sending.
    if (former && !(isLinked && former.collection === links.collection))
      this.#delete(former.collection.name, [former]);
  }

  #linksOf(
    key: ConfigKey,
  ): readonly [personal: ConfigIdentitiesRepository, shared: ConfigIdentitiesRepository] {
    const repositories = this.#repositories;
    return key === "ssh_config"
      ? [repositories.sshConfigIdentitiesRepository, repositories.sharedSshConfigIdentitiesRepository]
      : [repositories.telnetConfigIdentitiesRepository, repositories.sharedTelnetConfigIdentitiesRepository];
  }

  /** Settings are stored in the vault of their host or group. */
  #saveConfigs(owner: Host | Group, stored: SyncModel | undefined): void {
    const { ssh_config, telnet_config, credentials_mode } = owner;
    if (ssh_config) this.setSshConfig(this.#place(ssh_config, "ssh_config", owner, stored), credentials_mode);
    if (telnet_config)
      this.setTelnetConfig(this.#place(telnet_config, "telnet_config", owner, stored), credentials_mode);
  }

  /**
   * The settings of a personal host may lie in a team's vault already, while another device is still sending their move
   * there. Only a move takes them back: they would stay behind when the host follows.
   */
  #place<Config extends SshConfig | TelnetConfig>(
    config: Config,
    key: ConfigKey,
    owner: Host | Group,
    stored: SyncModel | undefined,
  ): Config {
    const vault = applyVaultConfig(owner);
    const former = this.#targetOf(stored, key)?.attributes;
    const stays =
      vaultKeyOf(vault) === null &&
      former?.local_id === config.local_id &&
      sameVault(stored!.attributes, vault);
    // What is typed for a personal host is for the user alone.
    if (stays && config.identity && !config.identity.is_visible) Object.assign(config.identity, vault);
    return Object.assign(config, stays ? applyVaultConfig(former) : vault);
  }

  #saveConfig(key: ConfigKey, config: SshConfig | TelnetConfig, mode: Mode): void {
    const stored = this.#collections[configCollections[key]].findById(config);
    const isMoving = stored !== undefined && !sameVault(stored.attributes, config);
    const formerLink = (isMoving ? findPlacedLink : findLoginLink)(this.#collections, key, config);
    this.#saveOwnIdentity(config.identity, config, mode);
    if (key === "ssh_config") this.#repositories.sshConfigsRepository.save(config as SshConfig);
    else this.#repositories.telnetConfigsRepository.save(config as TelnetConfig);
    const former = formerLink && this.#targetOf(formerLink, "identity");
    this.#linkIdentity(key, config, mode, formerLink);
    if (former) this.#deleteUnusedIdentities([former]);
  }

  /** A hidden identity is saved with its owner, and goes into a team vault only if the team is to use it. */
  #saveOwnIdentity(identity: Identity | null, owner: VaultConfig, mode: Mode): void {
    if (!identity) return;
    const { identitiesRepository: identities } = this.#repositories;
    if (identity.is_visible) {
      // An identity that was deleted meanwhile must not be revived by settings that still refer to it.
      if (identity.local_id === null) identities.save(identity);
      return;
    }
    const isForTeam = mode ? mode === "credentials_sharing" : identity.is_shared;
    Object.assign(identity, isForTeam ? applyVaultConfig(owner) : PERSONAL_VAULT_TARGET_STATE);
    identities.save(identity);
  }

  #configsOf(owner: SyncModel | undefined) {
    return {
      ssh_config: this.#targetOf(owner, "ssh_config"),
      telnet_config: this.#targetOf(owner, "telnet_config"),
    };
  }

  #deleteReplacedConfigs(former: Record<ConfigKey, SyncModel | undefined>, next: Host | Group): void {
    for (const key of ["ssh_config", "telnet_config"] as const) {
      const config = former[key];
      if (config && config.attributes.local_id !== next[key]?.local_id) this.#deleteConfigs(key, [config]);
    }
  }

  #deleteWithConfigs(name: "hosts" | "groups", owners: readonly SyncModel[]): void {
    const sshConfigs = this.#targetsOf(owners, "ssh_config");
    const telnetConfigs = this.#targetsOf(owners, "telnet_config");
    this.#delete(name, owners);
    this.#deleteConfigs("ssh_config", sshConfigs);
    this.#deleteConfigs("telnet_config", telnetConfigs);
  }

  #deleteConfigs(key: ConfigKey, configs: readonly SyncModel[]): void {
    const rows = configs.map(({ attributes }) => attributes);
    const links = linkCollections[key].flatMap((name) => this.#collections[name].findReferring(key, ...rows));
    const identities = this.#targetsOf(links, "identity");
    const proxies = key === "ssh_config" ? this.#targetsOf(configs, "proxycommand") : [];
    this.#delete(configCollections[key], configs);
    this.deleteProxy(...proxies.map(({ attributes }) => attributes));
    this.#deleteUnusedIdentities(identities);
  }

  /** A hidden identity is deleted with the last record that uses it; a keychain identity stays. */
  #deleteUnusedIdentities(identities: readonly SyncModel[]): void {
    const isUsed = ({ attributes }: SyncModel) =>
      relationsInto.identities.some(
        ({ name, relation }) =>
          name !== "host_latest_activities" &&
          this.#collections[name].findReferring(relation, attributes).length > 0,
      );
    this.#delete(
      "identities",
      identities.filter((identity) => identity.attributes.is_visible !== true && !isUsed(identity)),
    );
  }

  #find(name: CollectionName, references: readonly Reference[]): SyncModel[] {
    return [...new Set(references.flatMap((reference) => this.#collections[name].findById(reference) ?? []))];
  }

  #targetOf(model: SyncModel | undefined, relation: string): SyncModel | undefined {
    return model && findTarget(this.#collections, model, relation);
  }

  #targetsOf(models: readonly SyncModel[], relation: string): SyncModel[] {
    return [...new Set(models.flatMap((model) => this.#targetOf(model, relation) ?? []))];
  }

  #delete(name: CollectionName, models: readonly SyncModel[]): void {
    if (models.length === 0) return;
    this.#unlink(name, models);
    this.#collections[name].destroy(models);
  }

  /** Deletes the records that depend on these and clears all other references, so that none is left dangling. */
  #unlink(name: CollectionName, models: readonly SyncModel[]): void {
    const targets = models.map(({ attributes }) => attributes);
    for (const { name: referring, relation } of relationsInto[name]) {
      const referrers = this.#collections[referring].findReferring(relation, ...targets);
      this.clear(referring, relation, referrers, targets);
    }
  }
}
