import type { Identity } from "#shared/records/identity.ts";
import { isNonNullable } from "#shared/records/non-nullable.ts";
import type { Transferable } from "#shared/vaults/transfer.ts";
import type { Reference } from "../../storage/reference.ts";
import type { EntityGraph } from "./entity-graph.ts";
import type { TransferContext } from "./transfer-context.ts";

/** The kinds that records outside a transfer can use. */
const dependencyKinds = ["snippet", "sshKey", "identity", "host"] as const;
type DependencyKind = (typeof dependencyKinds)[number];

const idsOf = (records: readonly ({ local_id: number | null } | null | undefined)[]) =>
  new Set(records.filter(isNonNullable).map(({ local_id }) => local_id));

/** The stored records of a kind that leave their vault. An inline identity has no user but its owner. */
function leaving(graph: EntityGraph, { target }: TransferContext, kind: DependencyKind): Transferable[] {
  return (graph.relatedEntitiesMap[kind] as Transferable[]).filter(
    (record) =>
      record.local_id && !target.holds(record) && (kind !== "identity" || (record as Identity).is_visible),
  );
}

/**
 * The records that would leave their vault although the user has not chosen them. It does not matter whether other
 * records use them: the user, or the rest of a team, would miss them in any case.
 */
export function findDependencyConflicts(graph: EntityGraph, context: TransferContext): Transferable[] {
  return dependencyKinds.flatMap((kind) =>
    leaving(graph, context, kind).filter((record) => !graph.isSelected(record)),
  );
}

/** Cuts the links that would lead from a record left behind into the target vault. */
export function unlinkAffectedEntities(graph: EntityGraph, context: TransferContext): void {
  const { relatedEntitiesMap: graphed } = graph;
  const {
    store,
    target: { vault },
  } = context;
  const owners = [...graphed.group, ...graphed.host];
  const ssh = idsOf(owners.map(({ ssh_config }) => ssh_config));
  const telnet = idsOf(owners.map(({ telnet_config }) => telnet_config));
  const proxies = idsOf(owners.map(({ ssh_config }) => ssh_config?.proxy));
  const [snippets, identities] = [idsOf(graphed.snippet), idsOf(graphed.identity)];

  const unlinkStrategies: Record<DependencyKind, (record: Reference) => void> = {
    // A rule cannot be without its host: rules are moved, removed or left with the original of a copied host.
    host(host) {
      store.hostChainsRepository.unlinkHosts(host, ssh, vault);
      store.hostSnippetsRepository.unlinkHosts(host, snippets, vault);
    },
    identity(identity) {
      store.sshConfigIdentitiesRepository.unlinkIdentities(identity, ssh, vault);
      store.sharedSshConfigIdentitiesRepository.unlinkIdentities(identity, ssh, vault);
      store.telnetConfigIdentitiesRepository.unlinkIdentities(identity, telnet, vault);
      store.sharedTelnetConfigIdentitiesRepository.unlinkIdentities(identity, telnet, vault);
      store.proxiesRepository.unlinkIdentities(identity, proxies, vault);
    },
    sshKey: (key) => store.identitiesRepository.unlinkSshKeys(key, identities, vault),
    snippet(snippet) {
      store.sshConfigsRepository.unlinkSnippets(snippet, ssh, vault);
      store.telnetConfigsRepository.unlinkSnippets(snippet, telnet, vault);
    },
  };
  for (const kind of dependencyKinds) {
    for (const record of leaving(graph, context, kind)) unlinkStrategies[kind](record);
  }
}
