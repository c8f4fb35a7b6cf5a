import type { Init } from "#shared/records/base-entity.ts";
import { Group } from "#shared/records/group.ts";
import { HardwareKey } from "#shared/records/hardware-key.ts";
import { HostLatestActivity } from "#shared/records/host-latest-activity.ts";
import { hostsFromPlain } from "#shared/records/hosts-from-plain.ts";
import { Identity } from "#shared/records/identity.ts";
import { KnownHost } from "#shared/records/known-host.ts";
import { LegacyHostChain } from "#shared/records/legacy-host-chain.ts";
import { MultiKey } from "#shared/records/multi-key.ts";
import { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { Proxy } from "#shared/records/proxy.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { SnippetsPackage } from "#shared/records/snippets-package.ts";
import { SshCertificate } from "#shared/records/ssh-certificate.ts";
import { SshConfig } from "#shared/records/ssh-config.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { TelnetConfig } from "#shared/records/telnet-config.ts";
import {
  type EntitiesPatch,
  type EntitiesState,
  patchEntities,
  type RecordListName,
  updateEntities,
} from "#shared/state/entities.ts";
import type { StoredRow, SyncModel } from "../storage/collections/sync-model.ts";
import { RecordReader } from "../storage/record-reader.ts";
import { type CollectionName, collectionNames } from "../storage/schema/collection-definitions.ts";
import type { Store } from "../storage/store.ts";
import { findAffectedRecords } from "./affected-records.ts";

interface List<Kind> {
  collection: CollectionName;
  read(reader: RecordReader, models: SyncModel[]): Kind[];
}

function listOf<Kind, Fields extends object>(
  collection: CollectionName,
  Kind: new (fields: Init<Fields>) => Kind,
  /** Left out for a kind that embeds no other record. */
  read?: (reader: RecordReader, row: StoredRow) => unknown,
): List<Kind> {
  const fieldsOf = (reader: RecordReader, { collection, attributes, local_updated_at }: SyncModel) =>
    read ? read(reader, attributes) : { ...collection.show(attributes), local_updated_at };
  return {
    collection,
    read: (reader, models) => models.map((model) => new Kind(fieldsOf(reader, model) as Init<Fields>)),
  };
}

/** The windows' lists, whose records embed all that they refer to. */
const lists: { [Name in RecordListName]: List<EntitiesState[Name][number]> } = {
  groups: listOf("groups", Group, (reader, row) => reader.group(row)),
  hardwareKeys: listOf("hardware_keys", HardwareKey),
  hostChains: listOf("host_chains", LegacyHostChain, (reader, row) => reader.hostChain(row)),
  hostLatestActivities: listOf("host_latest_activities", HostLatestActivity, (reader, row) =>
    reader.hostLatestActivity(row),
  ),
  hosts: {
    collection: "hosts",
    read: (reader, models) => hostsFromPlain(models.map(({ attributes }) => reader.host(attributes)!)),
  },
  identities: listOf("identities", Identity, (reader, row) => reader.identity(row)),
  knownHosts: listOf("known_hosts", KnownHost),
  multikeys: listOf("multi_keys", MultiKey),
  portForwardingRules: listOf("pf_rules", PortForwardingRule, (reader, row) =>
    reader.portForwardingRule(row),
  ),
  proxies: listOf("proxies", Proxy, (reader, row) => reader.proxy(row)),
  snippets: listOf("snippets", Snippet, (reader, row) => reader.snippet(row)),
  snippetsPackages: listOf("snippets_packages", SnippetsPackage, (reader, row) =>
    reader.snippetsPackage(row),
  ),
  sshCertificates: listOf("ssh_certificates", SshCertificate, (reader, row) => reader.sshCertificate(row)),
  sshConfigs: listOf("ssh_configs", SshConfig, (reader, row) => reader.sshConfig(row)),
  sshKeys: listOf("ssh_keys", SshKey, (reader, row) => reader.sshKey(row)),
  telnetConfigs: listOf("telnet_configs", TelnetConfig, (reader, row) => reader.telnetConfig(row)),
};

/** The action that gives the windows all records. */
export function takeAllRecords(store: Store) {
  const { collections, historyRepository, workspaceTemplatesRepository } = store;
  for (const name of collectionNames) collections[name].takeWrittenRows();
  const reader = new RecordReader(collections, historyRepository);
  const read = Object.entries(lists).map(([name, list]) => [
    name,
    list.read(reader, [...collections[list.collection].models]),
  ]);
  return updateEntities({
    ...Object.fromEntries(read),
    workspaceTemplates: workspaceTemplatesRepository.getMappedWorkspaceTemplates(),
  });
}

/** The action that brings the windows up to date with what was written since the last one; none if nothing was. */
export function takeChangedRecords(store: Store) {
  const { collections, historyRepository, workspaceTemplatesRepository } = store;
  const written = new Map<CollectionName, Set<StoredRow>>();
  for (const name of collectionNames) {
    const rows = collections[name].takeWrittenRows();
    if (rows === "all") return takeAllRecords(store);
    if (rows.size > 0) written.set(name, rows);
  }
  if (written.size === 0) return undefined;

  const affected = findAffectedRecords(collections, written);
  const reader = new RecordReader(collections, historyRepository);
  const patch: EntitiesPatch = {};
  for (const [name, list] of Object.entries(lists)) {
    const collection = collections[list.collection];
    const ids = [...affected[list.collection]].sort((one, other) => one - other);
    // Tags are published when the hosts' list changes, also a tag that no host has.
    if (ids.length === 0 && !(name === "hosts" && written.has("tags"))) continue;
    const changed = list.read(
      reader,
      ids.flatMap((id) => collection.findByLocalId(id) ?? []),
    );
    Object.assign(patch, { [name]: { changed, removed: ids.filter((id) => !collection.findByLocalId(id)) } });
  }
  // Templates name their hosts inside a sealed field, which no index reaches. There are only a few of them.
  if (written.has("workspace_templates") || (patch.hosts && workspaceTemplatesRepository.length > 0)) {
    patch.workspaceTemplates = workspaceTemplatesRepository.getMappedWorkspaceTemplates();
  }
  return patchEntities(patch);
}
