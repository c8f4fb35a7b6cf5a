import type { Init } from "#shared/records/base-entity.ts";
import { HostLatestActivity } from "#shared/records/host-latest-activity.ts";
import { Identity } from "#shared/records/identity.ts";
import { KnownHost } from "#shared/records/known-host.ts";
import { LegacyHostChain } from "#shared/records/legacy-host-chain.ts";
import { MultiKey } from "#shared/records/multi-key.ts";
import { Proxy } from "#shared/records/proxy.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { SnippetsPackage } from "#shared/records/snippets-package.ts";
import { SshCertificate } from "#shared/records/ssh-certificate.ts";
import type { EntitiesState } from "#shared/state/entities.ts";
import type { CollectionName } from "../storage/collections.ts";
import { RecordReader } from "../storage/record-reader.ts";
import type { Reference } from "../storage/reference.ts";
import type { Store } from "../storage/store.ts";

type ListName = Exclude<keyof EntitiesState, "histories" | "historyCommands" | "deviceSet" | "logSet">;

function readAll<Kind, Fields extends object>(
  { collections, historyRepository }: Store,
  name: CollectionName,
  Kind: new (fields: Init<Fields>) => Kind,
  read: (reader: RecordReader, row: Reference) => unknown,
): Kind[] {
  const reader = new RecordReader(collections, historyRepository);
  return collections[name].models
    .map(({ attributes }) => new Kind(read(reader, attributes) as Init<Fields>))
    .toArray();
}

const lists: { [Name in ListName]: (store: Store) => EntitiesState[Name] } = {
  groups: (store) => store.getGroups(),
  hardwareKeys: (store) => store.hardwareKeyRepository.getAllHardwareKeys({ local_updated_at: true }),
  hostChains: (store) =>
    readAll(store, "host_chains", LegacyHostChain, (reader, row) => reader.hostChain(row)),
  hostLatestActivities: (store) =>
    readAll(store, "host_latest_activities", HostLatestActivity, (reader, row) =>
      reader.hostLatestActivity(row),
    ),
  hosts: (store) => store.getHosts(),
  identities: (store) => readAll(store, "identities", Identity, (reader, row) => reader.identity(row)),
  knownHosts: (store) =>
    store.knownHostsRepository.getAll({ local_updated_at: true }).map((fields) => new KnownHost(fields)),
  multikeys: (store) =>
    store.collections.multi_keys.models
      .map(({ attributes, collection }) => new MultiKey(collection.show(attributes)))
      .toArray(),
  portForwardingRules: (store) => store.getPortForwardingRules(),
  proxies: (store) => readAll(store, "proxies", Proxy, (reader, row) => reader.proxy(row)),
  snippets: (store) => readAll(store, "snippets", Snippet, (reader, row) => reader.snippet(row)),
  snippetsPackages: (store) =>
    readAll(store, "snippets_packages", SnippetsPackage, (reader, row) => reader.snippetsPackage(row)),
  sshCertificates: (store) =>
    readAll(store, "ssh_certificates", SshCertificate, (reader, row) => reader.sshCertificate(row)),
  sshConfigs: (store) => store.getSshConfigs(),
  sshKeys: (store) => store.getSshKeys(),
  telnetConfigs: (store) => store.getTelnetConfigs(),
  workspaceTemplates: (store) => store.workspaceTemplatesRepository.getMappedWorkspaceTemplates(),
};

const allNames = Object.keys(lists) as ListName[];

/** The lists that a change to a host or group can affect: both have settings, which have their own credentials. */
export const hostLists = [
  "hosts",
  "groups",
  "identities",
  "sshConfigs",
  "telnetConfigs",
  "portForwardingRules",
] as const satisfies ListName[];

/** Reads record lists as the windows use them, with related records embedded. The default is all lists. */
export function readRecordLists(store: Store, names: readonly ListName[] = allNames): Partial<EntitiesState> {
  return Object.fromEntries(names.map((name) => [name, lists[name](store)]));
}

export type { ListName };
