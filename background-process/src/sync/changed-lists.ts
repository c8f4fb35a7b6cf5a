import type { EntitiesState } from "#shared/state/entities.ts";
import { hostLists, type ListName, readRecordLists } from "../records/record-lists.ts";
import type { SyncedCollectionName } from "../storage/collections.ts";
import type { Store } from "../storage/store.ts";

/** For records that the windows only see embedded in others. */
const inHosts: ListName[] = [...hostLists, "proxies", "hostChains"];
const inSnippets: ListName[] = ["snippets", ...hostLists];

/** The lists in which each collection's records appear. */
const listsOf: Record<SyncedCollectionName, readonly ListName[]> = {
  known_hosts: ["knownHosts"],
  ssh_keys: ["sshKeys", "sshCertificates", ...inHosts],
  identities: ["hostLatestActivities", ...inHosts],
  snippets_packages: ["snippetsPackages", ...inSnippets],
  snippets: inSnippets,
  proxies: inHosts,
  ssh_configs: inHosts,
  telnet_configs: inHosts,
  groups: inHosts,
  hosts: [...inHosts, "hostLatestActivities", "snippets", "workspaceTemplates"],
  tags: inHosts,
  taghosts: inHosts,
  host_snippets: ["snippets"],
  pf_rules: ["portForwardingRules"],
  port_knockings: [],
  host_chains: inHosts,
  ssh_config_identities: inHosts,
  ssh_config_identities_shared: inHosts,
  telnet_config_identities: inHosts,
  telnet_config_identities_shared: inHosts,
  multi_keys: ["multikeys"],
  ssh_certificates: ["sshKeys", "sshCertificates", ...inHosts],
};

/** Reads the windows' lists that contain records of these collections. */
export function readChangedLists(
  store: Store,
  changed: readonly SyncedCollectionName[],
): Partial<EntitiesState> | undefined {
  const names = new Set(changed.flatMap((name) => listsOf[name]));
  return names.size > 0 ? readRecordLists(store, [...names]) : undefined;
}
