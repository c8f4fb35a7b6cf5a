import type { Host } from "#shared/records/host.ts";
import type { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import type { Snippet } from "#shared/records/snippet.ts";
import { type BackReferences, NO_BACK_REFERENCES, type Transferable } from "#shared/vaults/transfer.ts";
import { insidePersonalVault } from "#shared/vaults/vault-record.ts";
import { readAgain } from "../../records/stored-records.ts";
import type { Store } from "../../storage/store.ts";
import { EntityGraph } from "./entity-graph.ts";
import { refuseWithoutRights } from "./refuse-without-rights.ts";
import type { TransferContext } from "./transfer-context.ts";
import { findDependencyConflicts, findLosers, findUsedOutside } from "./unlink-strategies.ts";

interface CategorizedRules {
  /** Selected, or in the target vault already. */
  excludes: PortForwardingRule[];
  /** They would be left with a host in another vault. */
  affected: PortForwardingRule[];
  /** Affected, and no copy can save them: the user moves their very host. */
  unresolvable: PortForwardingRule[];
}

interface TransferConflicts {
  backReferences: BackReferences;
  hasConflicts: boolean;
  /** Of the affected rules, those that remain when the dependencies are copied. */
  unresolvableRules: PortForwardingRule[];
}

export function categorizePortForwardingRules(
  graph: EntityGraph,
  { target }: TransferContext,
  /** The chosen records whose copies go in their place. */
  copied: ReadonlySet<Transferable> = new Set(),
): CategorizedRules {
  const { excludes = [], affected = [] } = Object.groupBy(
    graph.relatedEntitiesMap.portForwardingRule,
    (rule) => (graph.isSelected(rule) || target.holds(rule) ? "excludes" : "affected"),
  );
  const isMoving = (host: Host | null) => host !== null && graph.isSelected(host) && !copied.has(host);
  return { excludes, affected, unresolvable: affected.filter(({ host }) => isMoving(host)) };
}

/** What a move would take along although the user has not chosen it, and what would lose by it. Changes nothing. */
export function analyzeTransferConflicts(
  selected: readonly Transferable[],
  context: TransferContext,
): TransferConflicts {
  const { store } = context;
  const graph = new EntityGraph(selected, context);
  // Before the user is asked anything.
  refuseWithoutRights(graph.all(), context);
  const { affected, unresolvable } = categorizePortForwardingRules(
    graph,
    context,
    findUsedOutside(graph, context, { wasAsked: true }),
  );
  // Read again, since the graph's objects can refer to each other in circles.
  const conflicts = readAgain(store, findDependencyConflicts(graph, context));
  const byKind = Object.groupBy(conflicts, ({ entityName }) => entityName) as Partial<BackReferences>;
  const losers = findLosers(graph, context);
  return {
    backReferences: { ...NO_BACK_REFERENCES, ...byKind, losers, portForwarding: readAgain(store, affected) },
    hasConflicts: conflicts.length + losers.length > 0,
    unresolvableRules: readAgain(store, unresolvable),
  };
}

/** Whether a record is, or takes along, a personal host or group, whose credentials mode is still open. */
export function affectsUnsharedEntities(store: Store, record: Transferable): boolean {
  const runsOnPersonalHost = ({ targetHosts }: Snippet) => targetHosts?.some(insidePersonalVault) ?? false;
  switch (record.entityName) {
    case "host":
    case "group":
      return insidePersonalVault(record);
    case "portForwardingRule":
      return record.host !== null && insidePersonalVault(record.host);
    case "snippet":
      return runsOnPersonalHost(record);
    case "snippetsPackage":
      return store.getChildrenSnippets(record).some(runsOnPersonalHost);
    default:
      return false;
  }
}
