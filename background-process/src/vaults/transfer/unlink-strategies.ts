import type { Identity } from "#shared/records/identity.ts";
import { type LoserKind, loserKinds, type Transferable } from "#shared/vaults/transfer.ts";
import { collectionOf, fetchRecord } from "../../records/stored-records.ts";
import type { SyncModel } from "../../storage/collections/sync-model.ts";
import type { RecordWriter } from "../../storage/record-writer.ts";
import type { EntityGraph } from "./entity-graph.ts";
import { dependencyKinds, LeftBehind } from "./left-behind.ts";
import type { TransferContext } from "./transfer-context.ts";

/** The stored records that leave their vault and that others can use. An inline identity has no user but its owner. */
function leaving({ relatedEntitiesMap }: EntityGraph, { target }: TransferContext): Transferable[] {
  return dependencyKinds.flatMap((kind) =>
    (relatedEntitiesMap[kind] as Transferable[]).filter(
      (record) =>
        record.local_id && !target.holds(record) && (kind !== "identity" || (record as Identity).is_visible),
    ),
  );
}

/**
 * The records that would leave their vault although the user has not chosen them. It does not matter whether other
 * records use them: the user, or the rest of a team, would miss them in any case.
 */
export function findDependencyConflicts(graph: EntityGraph, context: TransferContext): Transferable[] {
  return leaving(graph, context).filter((record) => !graph.isSelected(record));
}

/** The hosts, groups, identities and snippets outside the transfer that would lose what the user has chosen. */
export function findLosers(graph: EntityGraph, context: TransferContext): Transferable<LoserKind>[] {
  const leftBehind = new LeftBehind(graph, context);
  const losers = new Set(
    leaving(graph, context)
      .filter((record) => graph.isSelected(record))
      .flatMap((record) => leftBehind.findLosers(record)),
  );
  return [...losers].flatMap(({ collection, attributes }) => {
    const kind = loserKinds.find((each) => collectionOf(context.store, each) === collection);
    return (kind && fetchRecord(context.store, kind, attributes)) ?? [];
  });
}

/**
 * The chosen records that others outside the transfer use, and what these need in turn. Where the user was not asked, a
 * snippet does not count: it can do without one of its targets, and each host that is shared would exist twice.
 */
export function findUsedOutside(
  graph: EntityGraph,
  context: TransferContext,
  { wasAsked }: { wasAsked: boolean },
): Set<Transferable> {
  const counts = ({ collection }: SyncModel) => wasAsked || collection.name !== "snippets";
  const chosen = leaving(graph, context).filter((record) => graph.isSelected(record));
  const used = new Set<Transferable>();
  for (let before = -1; before < used.size; ) {
    before = used.size;
    const leftBehind = new LeftBehind(graph, context, used);
    for (const record of chosen) if (leftBehind.findLosers(record).some(counts)) used.add(record);
  }
  return used;
}

/** Cuts the links that would lead from a record left behind into the target vault. */
export function unlinkAffectedEntities(
  graph: EntityGraph,
  context: TransferContext,
  writer: RecordWriter,
): void {
  const leftBehind = new LeftBehind(graph, context);
  for (const record of leaving(graph, context)) leftBehind.unlink(record, writer);
}
