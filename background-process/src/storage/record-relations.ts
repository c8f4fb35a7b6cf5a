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
  type VaultConfig,
  vaultKeyOf,
} from "#shared/records/vault.ts";
import { type CollectionName, relationsInto } from "./collections.ts";
import type { ConfigKey, RecordReader } from "./record-reader.ts";
import type { Reference } from "./reference.ts";
import type { ConfigIdentitiesRepository } from "./repositories/config-identities-repository.ts";
import type { Repositories } from "./repositories.ts";
import { findStatements } from "./statements.ts";
import type { Collections } from "./sync-collection.ts";
import type { StoredRow, SyncModel } from "./sync-model.ts";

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
export class RecordRelations {
  #collections: Collections;
  #repositories: Repositories;

  constructor(repositories: Repositories) {
    this.#collections = repositories.collections;
    this.#repositories = repositories;
  }

  setGroup(group: Group): void {
    const { groupsRepository: groups, cloudConfigRepository: cloudConfigs } = this.#repositories;
    const stored = groups.getModel(group)?.attributes;
    this.#saveConfigs(group);
    groups.save(group);
    this.#deleteReplacedConfigs(stored, group);
    cloudConfigs.removeIfReplaced(cloudConfigs.findByGroup(group), group.cloud_config);
    if (group.cloud_config) cloudConfigs.saveForGroup(group.cloud_config, group);
  }

  setHost(host: Host): void {
    const { hostsRepository: hosts, tagHostsRepository: tagHosts } = this.#repositories;
    const stored = hosts.getModel(host)?.attributes;
    this.#saveConfigs(host);
    hosts.save(host);
    this.#deleteReplacedConfigs(stored, host);
    tagHosts.saveForHost(host);
  }

  setSshConfig(config: SshConfig, mode: Mode): void {
    const { sshConfigsRepository: sshConfigs, hostChainsRepository: hostChains } = this.#repositories;
    const formerProxy = sshConfigs.getModel(config)?.attributes.proxycommand as Reference | null | undefined;
    // Looked up before the settings go to another vault, into which their chain is to follow.
    const formerChain = hostChains.getBySshConfig(config);
    if (config.proxy) {
      Object.assign(config.proxy, applyVaultConfig(config));
      this.setProxy(config.proxy, mode);
    }
    this.#saveConfig("ssh_config", config, mode);
    if (formerProxy && formerProxy.local_id !== config.proxy?.local_id) this.deleteProxy(formerProxy);

    if (config.host_chain && !hostChains.hasLostAllHosts(config.host_chain)) {
      const local_id = (formerChain?.local_id as number) ?? null;
      Object.assign(config.host_chain, applyVaultConfig(config), { local_id });
      hostChains.save(config.host_chain, { ssh_config: config });
    } else if (formerChain) {
      hostChains.deleteAllBasedOn("ssh_config", config);
    }
  }

  setTelnetConfig(config: TelnetConfig, mode: Mode): void {
    this.#saveConfig("telnet_config", config, mode);
  }

  /** The vault of a hidden identity depends on the settings that own it. */
  setProxy(proxy: Proxy, mode: Mode = null): void {
    const { proxiesRepository: proxies } = this.#repositories;
    const former = proxies.getModel(proxy)?.attributes.identity as Reference | null | undefined;
    this.#saveOwnIdentity(proxy.identity, proxy, mode);
    proxies.save(proxy);
    if (former) this.#deleteUnusedIdentities(this.#find("identities", [former]));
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
    const hosts = this.#collections.hosts.findReferring("group", ...groups);
    this.deleteHosts(hosts.map(({ attributes }) => attributes));
    this.#deleteWithConfigs("groups", subtree);
  }

  deleteProxy(...proxies: readonly Reference[]): void {
    const models = this.#find("proxies", proxies);
    const identities = models.map(({ attributes }) => attributes.identity as Reference | null);
    this.#delete("proxies", models);
    this.#deleteUnusedIdentities(this.#find("identities", identities));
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
      const owner = reader.ownerOf(key, reference);
      if (!owner) return [];
      const mode = (owner.attributes.credentials_mode as Mode | undefined) ?? null;
      return key === "ssh_config"
        ? { key, config: new SshConfig(reader.sshConfig(reference, owner)!), mode }
        : { key, config: new TelnetConfig(reader.telnetConfig(reference, owner)!), mode };
    });
    const copy = identity.clone().prepareForDuplicate();
    this.#repositories.identitiesRepository.save(copy);
    this.#noteReplaced("identities", copy, stored);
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
    this.#noteReplaced("ssh_keys", copy, stored);
    this.#delete("ssh_keys", [stored]);
    for (const identity of identities) {
      identity.ssh_key = copy;
      identitiesRepository.save(identity);
    }
    return copy;
  }

  setConfigIdentity(key: ConfigKey, config: SshConfig | TelnetConfig, mode: Mode): void {
    const [personalLinks, sharedLinks] = this.#linksOf(key);
    // The identity can have been deleted since the settings were read.
    if (!config.identity || !this.#repositories.identitiesRepository.getModel(config.identity)) {
      personalLinks.deleteByConfig(config);
      sharedLinks.deleteByConfig(config);
    } else if (vaultKeyOf(config) !== null && mode === "credentials_sharing") {
      if (config.encrypted_with === null) {
        logger.exception(
          `Shared Identity Config Invariant Detected: ${key}`,
          new Error("encrypted_with is null"),
        );
      }
      sharedLinks.link(config, config.identity, { is_shared: true, encrypted_with: config.encrypted_with });
      personalLinks.deleteByConfig(config);
    } else {
      personalLinks.link(config, config.identity, PERSONAL_VAULT_TARGET_STATE);
      sharedLinks.deleteByConfig(config);
    }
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
  #saveConfigs(owner: Host | Group): void {
    const { ssh_config, telnet_config, credentials_mode } = owner;
    if (ssh_config) this.setSshConfig(Object.assign(ssh_config, applyVaultConfig(owner)), credentials_mode);
    if (telnet_config)
      this.setTelnetConfig(Object.assign(telnet_config, applyVaultConfig(owner)), credentials_mode);
  }

  #saveConfig(key: ConfigKey, config: SshConfig | TelnetConfig, mode: Mode): void {
    const former = this.#identitiesOf(key, [config]);
    this.#saveOwnIdentity(config.identity, config, mode);
    if (key === "ssh_config") this.#repositories.sshConfigsRepository.save(config as SshConfig);
    else this.#repositories.telnetConfigsRepository.save(config as TelnetConfig);
    this.setConfigIdentity(key, config, mode);
    this.#deleteUnusedIdentities(former);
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

  #deleteReplacedConfigs(stored: StoredRow | undefined, next: Host | Group): void {
    for (const key of ["ssh_config", "telnet_config"] as const) {
      const former = stored?.[key] as Reference | null | undefined;
      if (!former || former.local_id === next[key]?.local_id) continue;
      this.#deleteConfigs(key, this.#find(configCollections[key], [former]));
    }
  }

  #deleteWithConfigs(name: "hosts" | "groups", owners: readonly SyncModel[]): void {
    const configsOf = (key: ConfigKey) =>
      this.#find(
        configCollections[key],
        owners.map(({ attributes }) => attributes[key] as Reference | null),
      );
    const [sshConfigs, telnetConfigs] = [configsOf("ssh_config"), configsOf("telnet_config")];
    this.#delete(name, owners);
    this.#deleteConfigs("ssh_config", sshConfigs);
    this.#deleteConfigs("telnet_config", telnetConfigs);
  }

  #deleteConfigs(key: ConfigKey, configs: readonly SyncModel[]): void {
    const rows = configs.map(({ attributes }) => attributes);
    const identities = this.#identitiesOf(key, rows);
    const proxies = rows.flatMap(({ proxycommand }) => (proxycommand as Reference | null) ?? []);
    this.#delete(configCollections[key], configs);
    this.deleteProxy(...proxies);
    this.#deleteUnusedIdentities(identities);
  }

  #identitiesOf(key: ConfigKey, configs: readonly Reference[]): SyncModel[] {
    const links = linkCollections[key].flatMap((name) =>
      this.#collections[name].findReferring(key, ...configs),
    );
    return this.#find(
      "identities",
      links.map(({ attributes }) => attributes.identity as Reference | null),
    );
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

  #noteReplaced(name: "identities" | "ssh_keys", copy: Reference, { attributes: former }: SyncModel): void {
    const collection = this.#collections[name];
    collection.noteReplaced(collection.findById(copy)!, former);
  }

  #find(name: CollectionName, references: readonly (Reference | null)[]): SyncModel[] {
    return [...new Set(references.flatMap((reference) => this.#collections[name].findById(reference) ?? []))];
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
      const collection = this.#collections[referring];
      const referrers = collection.findReferring(relation, ...targets);
      if (relation === "hosts_chain")
        this.#repositories.hostChainsRepository.deleteHostFromChains(...targets);
      else if (collection.definition.neededRelations?.includes(relation)) this.#delete(referring, referrers);
      else for (const referrer of referrers) collection.save(referrer, { [relation]: null });
    }
  }
}
