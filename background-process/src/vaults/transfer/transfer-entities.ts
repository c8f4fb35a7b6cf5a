import { type ConflictResolutions, type Transferable, VaultRightsError } from "#shared/vaults/transfer.ts";
import { categorizePortForwardingRules } from "./analyze-transfer-conflicts.ts";
import { CopyStrategies } from "./copy-strategies.ts";
import { EntityGraph } from "./entity-graph.ts";
import { findRow, readAgain } from "./stored-records.ts";
import type { TransferContext } from "./transfer-context.ts";
import { findDependencyConflicts, unlinkAffectedEntities } from "./unlink-strategies.ts";
import { VaultSharer } from "./vault-sharer.ts";

/** Moves the records and all that they need, in one transaction. Gives their new versions. */
export async function transferEntities(
  selected: readonly Transferable[],
  context: TransferContext,
  { resolution = "Move", pfRuleResolution = "Move" }: Partial<ConflictResolutions> = {},
): Promise<Transferable[]> {
  const { store, target, copiesStorage } = context;
  // Not awaited here: an edit that was stored during that wait would be overwritten with the selected records.
  const collecting = store.collectGarbage();
  const moving = store.changeRecords((relations) => {
    const present = withoutDeleted(selected, context);
    const whole = new EntityGraph(present, context);
    const { graph, copies } =
      resolution === "Copy" ? copyDependencies(whole, present, context) : { graph: whole };
    refuseWithoutRights(Object.values(graph.relatedEntitiesMap).flat(), context);

    unlinkAffectedEntities(graph, context);
    if (pfRuleResolution === "Remove") {
      const { affected, excludes } = categorizePortForwardingRules(graph, context);
      relations.delete("pf_rules", affected);
      graph.pruneAllPFRulesExcept(excludes);
    }
    new VaultSharer(context, relations).share(Object.values(graph.relatedEntitiesMap).flat());
    return { moved: readAgain(store, graph.originalEntities), copies };
  });
  const [{ moved, copies }] = await Promise.all([moving, collecting]);
  if (copies) copiesStorage.set(target.key, copies);
  return moved;
}

/** Copies the records and all that they need, in one transaction. The originals are not written. */
export async function copyRelatedEntities(
  selected: readonly Transferable[],
  context: TransferContext,
): Promise<Transferable[]> {
  const { store, target, copiesStorage } = context;
  const { made, copies } = await store.changeRecords((relations) => {
    const graph = new EntityGraph(withoutDeleted(selected, context), context);
    const strategies = new CopyStrategies(
      graph,
      context,
      (record) => graph.isSelected(record) || !target.holds(record),
    );
    // A rule is copied only if it is selected: nothing refers to one.
    for (const record of Object.values(graph.relatedEntitiesMap).flat()) {
      if (graph.isSelected(record)) strategies.getCopy(record);
    }
    const { copies } = strategies;
    new VaultSharer(context, relations).share([...copies.values()]);
    return {
      made: readAgain(
        store,
        graph.originalEntities.map((record) => copies.get(record)!),
      ),
      copies,
    };
  });
  copiesStorage.set(target.key, copies);
  return made;
}

/** Throws for a stored record that would be taken out of a vault which the user may only view. */
export function refuseWithoutRights(
  records: readonly Transferable[],
  { store, target, canEdit }: TransferContext,
): void {
  for (const record of records) {
    const row = findRow(store, record.entityName, record);
    if (!row || target.holds(row) || canEdit(row)) continue;
    const name = record.entityName === "knownHost" ? record.hostnames : record.displayLabel;
    throw new VaultRightsError(`"${name}" lies in a vault that you may only view.`);
  }
}

/** The graph in which copies take the place of what others still use, so that the originals can stay for them. */
function copyDependencies(whole: EntityGraph, selected: readonly Transferable[], context: TransferContext) {
  // The other rules stay behind, and so make their hosts dependencies.
  const { excludes, unresolvable } = categorizePortForwardingRules(whole, context);
  const rules = [...excludes, ...unresolvable];
  whole.pruneAllPFRulesExcept(rules);
  const strategies = new CopyStrategies(
    whole,
    context,
    (record) => !whole.isSelected(record) && !context.target.holds(record),
  );
  for (const record of findDependencyConflicts(whole, context)) strategies.getCopy(record);
  const graph = new EntityGraph(selected, context, (record) => strategies.get(record));
  graph.pruneAllPFRulesExcept(rules);
  return { graph, copies: strategies.copies };
}

/** Saving a record that was deleted meanwhile would bring it back. */
function withoutDeleted(records: readonly Transferable[], { store }: TransferContext): Transferable[] {
  return records.filter((record) => record.local_id === null || findRow(store, record.entityName, record));
}
