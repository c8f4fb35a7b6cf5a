import type { Identity } from "#shared/records/identity.ts";
import { isNonNullable } from "#shared/records/non-nullable.ts";
import { applySharingMode } from "#shared/vaults/credentials-placement.ts";
import type { Transferable } from "#shared/vaults/transfer.ts";
import { insidePersonalVault } from "#shared/vaults/vault-record.ts";
import { RecordReader } from "../../storage/record-reader.ts";
import type { Reference } from "../../storage/reference.ts";
import type { EntityGraph } from "./entity-graph.ts";
import type { TransferContext } from "./transfer-context.ts";

/** The kinds that records outside a transfer can use. */
const dependencyKinds = ["snippet", "sshKey", "identity", "host"] as const;
type DependencyKind = (typeof dependencyKinds)[number];

interface UnlinkStrategy {
  /** Whether a record that is neither in the graph nor in the target vault refers to this one. */
  isUsed(record: Reference): boolean;
  unlinkAffected(record: Reference): void;
}

const idsOf = (records: readonly ({ local_id: number | null } | null | undefined)[]) =>
  new Set(records.filter(isNonNullable).map(({ local_id }) => local_id));

function createUnlinkStrategies(
  { relatedEntitiesMap: graphed }: EntityGraph,
  { store, target }: TransferContext,
): Record<DependencyKind, UnlinkStrategy> {
  const { vault } = target;
  const owners = [...graphed.group, ...graphed.host];
  const ssh = idsOf(owners.map(({ ssh_config }) => ssh_config));
  const telnet = idsOf(owners.map(({ telnet_config }) => telnet_config));
  const proxies = idsOf(owners.map(({ ssh_config }) => ssh_config?.proxy));
  const [snippets, identities, rules] = [
    idsOf(graphed.snippet),
    idsOf(graphed.identity),
    idsOf(graphed.portForwardingRule),
  ];
  const identityLinks = [
    { links: store.sshConfigIdentitiesRepository, moved: ssh, isShared: false },
    { links: store.sharedSshConfigIdentitiesRepository, moved: ssh, isShared: true },
    { links: store.telnetConfigIdentitiesRepository, moved: telnet, isShared: false },
    { links: store.sharedTelnetConfigIdentitiesRepository, moved: telnet, isShared: true },
  ];
  const reader = new RecordReader(store.collections, store.historyRepository);

  /** Settings can have a personal and a shared link; their owner's mode tells which one is in force. */
  const logsInWith = (identity: Reference) =>
    identityLinks.some(({ links, moved, isShared }) =>
      links.filterByIdentity(identity, moved).some(({ attributes: link }) => {
        const owner = reader.ownerOf(links.configKey, link[links.configKey] as Reference)?.attributes;
        return owner && isShared !== insidePersonalVault(applySharingMode(owner)) && !target.holds(link);
      }),
    );

  return {
    host: {
      isUsed: (host) =>
        store.hostChainsRepository.isUsedInChain(host, ssh, vault) ||
        store.hostSnippetsRepository.isUsedInSnippet(host, snippets, vault) ||
        store.pfRulesRepository.isHostUsed(host, rules, vault),
      // A rule cannot be without its host: rules are moved, removed or left with the original of a copied host.
      unlinkAffected(host) {
        store.hostChainsRepository.unlinkHosts(host, ssh, vault);
        store.hostSnippetsRepository.unlinkHosts(host, snippets, vault);
      },
    },
    identity: {
      isUsed: (identity) =>
        logsInWith(identity) || store.proxiesRepository.usesIdentity(identity, proxies, vault),
      unlinkAffected(identity) {
        for (const { links, moved } of identityLinks) links.unlinkIdentities(identity, moved, vault);
        store.proxiesRepository.unlinkIdentities(identity, proxies, vault);
      },
    },
    sshKey: {
      isUsed: (key) => store.identitiesRepository.isUsed(key, identities, vault),
      unlinkAffected: (key) => store.identitiesRepository.unlinkSshKeys(key, identities, vault),
    },
    snippet: {
      isUsed: (snippet) =>
        store.sshConfigsRepository.isSnippetUsed(snippet, ssh, vault) ||
        store.telnetConfigsRepository.isSnippetUsed(snippet, telnet, vault),
      unlinkAffected(snippet) {
        store.sshConfigsRepository.unlinkSnippets(snippet, ssh, vault);
        store.telnetConfigsRepository.unlinkSnippets(snippet, telnet, vault);
      },
    },
  };
}

/** The stored records of a kind that leave their vault. An inline identity has no user but its owner. */
function leaving(graph: EntityGraph, { target }: TransferContext, kind: DependencyKind): Transferable[] {
  return (graph.relatedEntitiesMap[kind] as Transferable[]).filter(
    (record) =>
      record.local_id && !target.holds(record) && (kind !== "identity" || (record as Identity).is_visible),
  );
}

/** The records that the user has not chosen, that would go along, and that something left behind still uses. */
export function findDependencyConflicts(graph: EntityGraph, context: TransferContext): Transferable[] {
  const strategies = createUnlinkStrategies(graph, context);
  return dependencyKinds.flatMap((kind) =>
    leaving(graph, context, kind).filter(
      (record) => !graph.isSelected(record) && strategies[kind].isUsed(record),
    ),
  );
}

/** Cuts the links that would lead from a record left behind into the target vault. */
export function unlinkAffectedEntities(graph: EntityGraph, context: TransferContext): void {
  const strategies = createUnlinkStrategies(graph, context);
  for (const kind of dependencyKinds) {
    for (const record of leaving(graph, context, kind)) strategies[kind].unlinkAffected(record);
  }
}
