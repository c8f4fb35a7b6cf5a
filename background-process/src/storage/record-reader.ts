import type { Init } from "#shared/records/base-entity.ts";
import type { CloudConfigFields } from "#shared/records/cloud-config.ts";
import { parseEnvVariables } from "#shared/records/env-variables.ts";
import type { GroupFields } from "#shared/records/group.ts";
import type { HardwareKeyFields } from "#shared/records/hardware-key.ts";
import type { HostFields } from "#shared/records/host.ts";
import type { HostLatestActivityFields } from "#shared/records/host-latest-activity.ts";
import { HostReference, type HostReferenceFields } from "#shared/records/host-reference.ts";
import type { IdentityFields } from "#shared/records/identity.ts";
import type { LegacyHostChainFields } from "#shared/records/legacy-host-chain.ts";
import type { PortForwardingRuleFields } from "#shared/records/port-forwarding-rule.ts";
import type { ProxyFields } from "#shared/records/proxy.ts";
import { parseBackendTimeFormat } from "#shared/records/server-time.ts";
import type { SnippetFields } from "#shared/records/snippet.ts";
import type { SnippetsPackageFields } from "#shared/records/snippets-package.ts";
import type { SshCertificateFields } from "#shared/records/ssh-certificate.ts";
import type { SshConfigFields } from "#shared/records/ssh-config.ts";
import type { SshKeyFields } from "#shared/records/ssh-key.ts";
import type { TelnetConfigFields } from "#shared/records/telnet-config.ts";
import type { Collections } from "./collections/sync-collection.ts";
import type { Fields, SyncModel } from "./collections/sync-model.ts";
import { type ConfigKey, findLoginLink } from "./relations/login-links.ts";
import { newest, oldest } from "./relations/newest.ts";
import { type Reference, referencesIn } from "./relations/reference.ts";
import { findTarget, findUsers } from "./relations/relations-in-force.ts";
import { findStatements } from "./relations/statements.ts";
import type { CollectionName } from "./schema/collection-definitions.ts";

/** When hosts and rules were last used, which the connection history knows. */
export interface InteractionDates {
  getHostInteraction(host: Reference): Date | null;
  getPfInteraction(ruleLocalId: number): Date | null;
}

const cloudTypes = {
  aws_configs: "aws",
  digitalocean_configs: "DigitalOcean",
  azure_configs: "azure",
} as const;
const cloudCollections = ["aws_configs", "digitalocean_configs", "azure_configs"] as const;

/**
 * Assembles plain, decrypted records from rows, with everything that they refer to. Use one reader per read: it
 * decrypts each row only once, however many others refer to it.
 */
export class RecordReader {
  #collections: Collections;
  #dates: InteractionDates;
  #built = new Map<SyncModel, object>();

  constructor(collections: Collections, dates: InteractionDates) {
    this.#collections = collections;
    this.#dates = dates;
  }

  host(reference: unknown) {
    return this.#build<HostFields>("hosts", reference, (row, host) => ({
      group: this.group(this.#targetOf(host, "group")),
      ssh_config: this.sshConfig(this.#targetOf(host, "ssh_config"), host),
      telnet_config: this.telnetConfig(this.#targetOf(host, "telnet_config"), host),
      tags: this.tagsOf(host.attributes),
      interaction_date: latest(this.#dates.getHostInteraction(host.attributes), row.interaction_date),
    }));
  }

  group(reference: unknown): Init<GroupFields> | null {
    return this.#build<GroupFields>("groups", reference, (_, group) => ({
      parent_group: this.group(this.parentOf(group)?.attributes),
      ssh_config: this.sshConfig(this.#targetOf(group, "ssh_config"), group),
      telnet_config: this.telnetConfig(this.#targetOf(group, "telnet_config"), group),
      cloud_config: this.cloudConfigOf(group.attributes),
    }));
  }

  /** `owner` is the host or group that the settings belong to, if the caller already knows it. */
  sshConfig(reference: unknown, owner?: SyncModel) {
    return this.#build<SshConfigFields>("ssh_configs", reference, (row, config) => ({
      env_variables: parseEnvVariables(row.env_variables as string | null),
      proxy: this.proxy(this.#targetOf(config, "proxycommand")),
      startup_snippet: this.snippet(this.#targetOf(config, "startup_snippet")),
      identity: this.identityOf("ssh_config", config.attributes, owner),
      host_chain: this.hostChainOf(config.attributes),
    }));
  }

  telnetConfig(reference: unknown, owner?: SyncModel) {
    return this.#build<TelnetConfigFields>("telnet_configs", reference, (_, config) => ({
      startup_snippet: this.snippet(this.#targetOf(config, "startup_snippet")),
      identity: this.identityOf("telnet_config", config.attributes, owner),
    }));
  }

  identityOf(key: ConfigKey, config: Reference, owner?: SyncModel) {
    const link = findLoginLink(this.#collections, key, config, owner);
    return this.identity(link?.attributes.identity);
  }

  identity(reference: unknown) {
    return this.#build<IdentityFields>("identities", reference, (row, identity) => ({
      ssh_key: this.sshKey(this.#targetOf(identity, "ssh_key")),
      hardware_key: this.hardwareKey(row.hardware_key),
    }));
  }

  sshKey(reference: unknown) {
    return this.#build<SshKeyFields>("ssh_keys", reference, (_, key) => ({
      certificates: findStatements(this.#collections, "ssh_certificates", key.attributes).flatMap(
        ({ attributes }) => this.sshCertificate(attributes) ?? [],
      ),
    }));
  }

  sshCertificate(reference: unknown) {
    return this.#build<SshCertificateFields>("ssh_certificates", reference, (row) => ({
      ssh_key_id: this.#collections.ssh_keys.findById(row.ssh_key as Reference)?.attributes.local_id,
    }));
  }

  hardwareKey(reference: unknown) {
    return this.#build<HardwareKeyFields>("hardware_keys", reference);
  }

  proxy(reference: unknown) {
    return this.#build<ProxyFields>("proxies", reference, (_, proxy) => ({
      identity: this.identity(this.#targetOf(proxy, "identity")),
    }));
  }

  hostChainOf(config: Reference) {
    const chain = newest(findStatements(this.#collections, "host_chains", config));
    return this.hostChain(chain?.attributes);
  }

  hostChain(reference: unknown) {
    return this.#build<LegacyHostChainFields>("host_chains", reference, (row) => ({
      hosts_chain: referencesIn(row.hosts_chain).map((host) => this.hostReference(host)),
    }));
  }

  /** A host that is missing on this device stays in the list, so that a connection does not bypass it. */
  hostReference(reference: Reference): Init<HostReferenceFields> {
    const host = this.#collections.hosts.findById(reference);
    return host ? host.collection.show(host.attributes) : reference;
  }

  snippet(reference: unknown) {
    return this.#build<SnippetFields>("snippets", reference, (_, snippet) => ({
      package: this.snippetsPackage(this.#targetOf(snippet, "package")),
      targetHosts: findStatements(this.#collections, "host_snippets", snippet.attributes)
        .flatMap((link) => this.#targetOf(link, "host") ?? [])
        .map((host) => new HostReference(this.hostReference(host))),
    }));
  }

  snippetsPackage(reference: unknown) {
    return this.#build<SnippetsPackageFields>("snippets_packages", reference, (_, { attributes }) => ({
      snippets_count: findUsers(this.#collections, "snippets", "package", attributes).length,
    }));
  }

  portForwardingRule(reference: unknown) {
    return this.#build<PortForwardingRuleFields>("pf_rules", reference, (_, rule) => ({
      host: this.host(this.#targetOf(rule, "host")),
      interaction_date: this.#dates.getPfInteraction(rule.attributes.local_id),
      // A row's `status` is its sync status, whereas a rule's tells whether it is running.
      status: null,
    }));
  }

  hostLatestActivity(reference: unknown) {
    return this.#build<HostLatestActivityFields>("host_latest_activities", reference, (row) => ({
      host: this.host(row.host),
      latest_used_identity: this.identity(row.latest_used_identity),
    }));
  }

  cloudConfigOf(group: Reference): Init<CloudConfigFields> | null {
    for (const name of cloudCollections) {
      const config = newest(this.#collections[name].findReferring("group", group));
      const cloudType = cloudTypes[name];
      if (config)
        return { ...config.collection.show(config.attributes), cloudType } as Init<CloudConfigFields>;
    }
    return null;
  }

  tagsOf(host: Reference): string[] {
    const links = this.#collections.taghosts.findReferring("host", host);
    const labels = links.flatMap(({ attributes }) => this.tag(attributes.tag)?.label ?? []);
    return [...new Set(labels)];
  }

  tag(reference: unknown) {
    return this.#build<{ label: string }>("tags", reference);
  }

  /**
   * Two devices can nest two groups into each other. Every device then treats the one with the smallest server id
   * as the topmost, so that all show the same tree without writing anything.
   */
  parentOf(group: SyncModel): SyncModel | undefined {
    const above = (below: SyncModel) => findTarget(this.#collections, below, "parent_group");
    const parent = above(group);
    const passed = new Set<SyncModel>();
    let next = parent;
    while (next && !passed.has(next)) {
      passed.add(next);
      next = above(next);
    }
    return passed.has(group) && oldest([...passed]) === group ? undefined : parent;
  }

  /** The group and all groups below it, level by level. */
  subtreeOf(group: SyncModel): SyncModel[] {
    // The set grows while it is walked.
    const subtree = new Set([group]);
    for (const next of subtree) {
      for (const child of this.#collections.groups.findReferring("parent_group", next.attributes)) {
        if (this.parentOf(child) === next) subtree.add(child);
      }
    }
    return [...subtree];
  }

  /** All hosts in these groups. */
  hostsIn(groups: readonly SyncModel[]): SyncModel[] {
    const references = groups.map(({ attributes }) => attributes);
    return findUsers(this.#collections, "hosts", "group", ...references);
  }

  #targetOf(model: SyncModel, relation: string): Reference | undefined {
    return findTarget(this.#collections, model, relation)?.attributes;
  }

  #build<Kind extends object>(
    name: CollectionName,
    reference: unknown,
    relate: (row: Fields, model: SyncModel) => Init<Partial<Kind>> = () => ({}),
  ): Init<Kind> | null {
    const model = this.#collections[name].findById(reference as Reference | null);
    if (!model) return null;
    let record = this.#built.get(model);
    if (!record) {
      const row = model.collection.show(model.attributes);
      row.local_updated_at = model.local_updated_at;
      record = Object.assign(row, relate(row, model));
      this.#built.set(model, record);
    }
    return record as Init<Kind>;
  }
}

function latest(date: Date | null, received: unknown): Date | null {
  const other = typeof received === "string" ? parseBackendTimeFormat(received) : null;
  if (!other || Number.isNaN(other.getTime())) return date;
  return date && date > other ? date : other;
}
