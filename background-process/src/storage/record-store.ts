import { setImmediate } from "node:timers/promises";
import type { Init } from "#shared/records/base-entity.ts";
import { withConnectionPath } from "#shared/records/connection-path.ts";
import { Group } from "#shared/records/group.ts";
import { GroupWithChildren } from "#shared/records/group-with-children.ts";
import type { HardwareKey } from "#shared/records/hardware-key.ts";
import { Host } from "#shared/records/host.ts";
import type { HostLatestActivity } from "#shared/records/host-latest-activity.ts";
import { hostsFromPlain } from "#shared/records/hosts-from-plain.ts";
import { Identity } from "#shared/records/identity.ts";
import type { KnownHost } from "#shared/records/known-host.ts";
import { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { SnippetsPackage } from "#shared/records/snippets-package.ts";
import { SshConfig } from "#shared/records/ssh-config.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { type InteractionDates, RecordReader } from "./record-reader.ts";
import { RecordWriter } from "./record-writer.ts";
import type { Reference } from "./relations/reference.ts";
import { findUsers } from "./relations/relations-in-force.ts";
import { Repositories } from "./repositories/repositories.ts";
import type { CollectionName } from "./schema/collection-definitions.ts";

/**
 * The records of the user's vaults, each with its related records. Reads are synchronous, from memory. Every change
 * is one transaction: when its promise settles, it is either on disk or nothing has changed. Saving fills in the
 * ids of the record that was passed.
 */
export abstract class RecordStore extends Repositories {
  readonly #writer = new RecordWriter(this);

  protected abstract get interactionDates(): InteractionDates;

  getGroup(reference: Reference): Group | null {
    return build(Group, this.#read().group(reference));
  }

  getHost(reference: Reference): Host | null {
    return build(Host, this.#read().host(reference));
  }

  getIdentity(reference: Reference): Identity | null {
    return build(Identity, this.#read().identity(reference));
  }

  getSshKey(reference: Reference): SshKey | null {
    return build(SshKey, this.#read().sshKey(reference));
  }

  getSnippet(reference: Reference): Snippet | null {
    return build(Snippet, this.#read().snippet(reference));
  }

  getSnippetsPackage(reference: Reference): SnippetsPackage | null {
    return build(SnippetsPackage, this.#read().snippetsPackage(reference));
  }

  getPortForwardingRule(reference: Reference): PortForwardingRule | null {
    return build(PortForwardingRule, this.#read().portForwardingRule(reference));
  }

  /** Treat the result as read-only: hosts in the same group share one group object. */
  getHosts(): Host[] {
    const reader = this.#read();
    return hostsFromPlain(
      this.collections.hosts.models.map(({ attributes }) => reader.host(attributes)!).toArray(),
    );
  }

  getGroups(): Group[] {
    return this.#getAll("groups", Group, (reader, row) => reader.group(row));
  }

  getSshConfigs(): SshConfig[] {
    return this.#getAll("ssh_configs", SshConfig, (reader, row) => reader.sshConfig(row));
  }

  getSshKeys(): SshKey[] {
    return this.#getAll("ssh_keys", SshKey, (reader, row) => reader.sshKey(row));
  }

  getPortForwardingRules(): PortForwardingRule[] {
    return this.#getAll("pf_rules", PortForwardingRule, (reader, row) => reader.portForwardingRule(row));
  }

  getChildrenSnippets(snippetsPackage: Reference): Snippet[] {
    const snippets = findUsers(this.collections, "snippets", "package", snippetsPackage);
    return snippets.map(({ attributes }) => this.getSnippet(attributes)!);
  }

  /** The keys that the Secure Enclave holds. */
  getAllSepKeys(): HardwareKey[] {
    return this.hardwareKeyRepository.getAllHardwareKeys().filter((key) => key.isSep());
  }

  /** The hosts that a connection to this one passes through, itself last; none without a host chain. */
  getConnectionPath(host: Host): Host[] {
    const hops = host.getMergedSshConfig().host_chain?.hosts_chain ?? [];
    return withConnectionPath(
      host,
      hops.flatMap((hop) => this.getHost(hop) ?? []),
    ).connectionPath;
  }

  getGroupTreeRecursively(group: Reference): GroupWithChildren | null {
    const reader = this.#read();
    const model = this.groupsRepository.getModel(group);
    if (!model) return null;
    const subtree = reader.subtreeOf(model);
    return new GroupWithChildren({
      ...reader.group(model.attributes),
      children_groups: subtree.map(({ attributes }) => reader.group(attributes)!),
      children_hosts: reader.hostsIn(subtree).map(({ attributes }) => reader.host(attributes)!),
    });
  }

  setGroup(group: Group): Promise<void> {
    return this.change(() => this.#writer.setGroup(group));
  }

  setHost(host: Host): Promise<void> {
    return this.change(() => this.#writer.setHost(host));
  }

  setIdentity(identity: Identity): Promise<void> {
    return this.change(() => this.identitiesRepository.save(identity));
  }

  setSshKey(key: SshKey): Promise<void> {
    return this.change(() => this.#writer.setSshKey(key));
  }

  setSnippet(snippet: Snippet): Promise<void> {
    return this.change(() => this.snippetsRepository.save(snippet));
  }

  setSnippetsPackage(snippetsPackage: SnippetsPackage): Promise<void> {
    return this.change(() => this.snippetsPackagesRepository.save(snippetsPackage));
  }

  setPortForwardingRule(rule: PortForwardingRule): Promise<void> {
    return this.change(() => this.pfRulesRepository.save(rule));
  }

  setKnownHost(knownHost: KnownHost): Promise<void> {
    return this.change(() => this.knownHostsRepository.save(knownHost));
  }

  setHostLatestActivity(activity: HostLatestActivity): Promise<void> {
    return this.change(() => this.#writer.setHostLatestActivity(activity));
  }

  deleteHosts(hosts: readonly Reference[]): Promise<void> {
    return this.change(() => this.#writer.deleteHosts(hosts));
  }

  /** Also deletes everything inside the group. */
  deleteGroup(group: Reference): Promise<void> {
    return this.change(() => {
      const model = this.groupsRepository.getModel(group);
      if (model) this.#writer.deleteGroups(this.#read().subtreeOf(model));
    });
  }

  deleteIdentity(...identities: readonly Reference[]): Promise<void> {
    return this.#delete("identities", identities);
  }

  deleteSshKey(...keys: readonly Reference[]): Promise<void> {
    return this.#delete("ssh_keys", keys);
  }

  deleteHardwareKeys(...keys: readonly Reference[]): Promise<void> {
    return this.#delete("hardware_keys", keys);
  }

  deleteSnippet(...snippets: readonly Reference[]): Promise<void> {
    return this.#delete("snippets", snippets);
  }

  deletePortForwardingRule(...rules: readonly Reference[]): Promise<void> {
    return this.#delete("pf_rules", rules);
  }

  /** For a change of several records that must happen whole or not at all. The reader keeps what it has read. */
  changeRecords<Result>(work: (writer: RecordWriter, reader: RecordReader) => Result): Promise<Result> {
    return this.change(() => work(this.#writer, this.#read()));
  }

  /** Runs the work synchronously in one transaction. */
  protected async change<Result>(work: () => Result): Promise<Result> {
    const result = this.database.transaction(work);
    // Yield, so that a long series of changes, such as an import, does not block other requests.
    await setImmediate();
    return result;
  }

  #delete(name: CollectionName, references: readonly Reference[]): Promise<void> {
    return this.change(() => this.#writer.delete(name, references));
  }

  #read(): RecordReader {
    return new RecordReader(this.collections, this.interactionDates);
  }

  #getAll<Kind, Fields extends object>(
    name: CollectionName,
    Kind: new (fields: Init<Fields>) => Kind,
    read: (reader: RecordReader, row: Reference) => Init<Fields> | null,
  ): Kind[] {
    const reader = this.#read();
    return this.collections[name].models
      .map(({ attributes }) => new Kind(read(reader, attributes)!))
      .toArray();
  }
}

function build<Kind, Fields extends object>(
  Kind: new (fields: Init<Fields>) => Kind,
  fields: Init<Fields> | null,
): Kind | null {
  return fields && new Kind(fields);
}
