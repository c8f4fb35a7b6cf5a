import { SafeToLogError } from "#shared/errors.ts";
import { leaveGroup } from "#shared/records/leave-group.ts";
import type { ConflictResolutions, Transferable } from "#shared/vaults/transfer.ts";
import { collectionOf, findRow, readAgain } from "../../records/stored-records.ts";
import { noteOriginal } from "../../storage/merging/pending-edit.ts";
import type { RecordWriter } from "../../storage/record-writer.ts";
import type { Reference } from "../../storage/relations/reference.ts";
import { categorizePortForwardingRules } from "./analyze-transfer-conflicts.ts";
import { CopyStrategies } from "./copy-strategies.ts";
import { EntityGraph } from "./entity-graph.ts";
import { refuseWithoutRights } from "./refuse-without-rights.ts";
import type { TransferContext } from "./transfer-context.ts";
import { findDependencyConflicts, findUsedOutside, unlinkAffectedEntities } from "./unlink-strategies.ts";
import { VaultSharer } from "./vault-sharer.ts";

export interface MoveOptions extends Partial<ConflictResolutions> {
  /** A group of the target vault, into which the selected hosts and groups go. */
  targetGroup?: Reference;
}

/**
 * Moves the records in one transaction, and gives their new versions. What they need is copied, and so are those of them
 * that others use, unless the user has said that they move, too.
 */
export async function transferEntities(
  selected: readonly Transferable[],
  context: TransferContext,
  { resolution, pfRuleResolution = "Move", targetGroup }: MoveOptions = {},
): Promise<Transferable[]> {
  const { store, target, copiesStorage } = context;
  // Not awaited here: an edit that was stored during that wait would be overwritten with the selected records.
  const collecting = store.collectGarbage();
  const moving = store.changeRecords((writer) => {
    const present = withoutDeleted(selected, context);
    const whole = new EntityGraph(present, context);
    refuseWithoutRights(whole.all(), context);
    const { graph, copies } =
      resolution === "Move"
        ? { graph: whole }
        : copyDependencies(whole, present, context, writer, { wasAsked: resolution !== undefined });
    unlinkAffectedEntities(graph, context, writer);
    if (pfRuleResolution === "Remove") {
      const { affected, excludes } = categorizePortForwardingRules(graph, context);
      writer.delete("pf_rules", affected);
      graph.pruneAllPFRulesExcept(excludes);
    }
    if (targetGroup) joinGroup(graph.originalEntities, targetGroup, context);
    new VaultSharer(context, writer).share(graph.all());
    if (copies) noteStandIns(copies, whole, context);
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
  const { made, copies } = await store.changeRecords((writer) => {
    const graph = new EntityGraph(withoutDeleted(selected, context), context);
    const strategies = new CopyStrategies(
      graph,
      context,
      (record) => graph.isSelected(record) || !target.holds(record),
    );
    // A rule is copied only if it is selected: nothing refers to one.
    for (const record of graph.all()) {
      if (graph.isSelected(record)) strategies.getCopy(record);
    }
    const { copies } = strategies;
    new VaultSharer(context, writer).share([...copies.values()]);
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

/** The graph in which copies take the place of what the user has not chosen, so that the originals can stay. */
function copyDependencies(
  whole: EntityGraph,
  selected: readonly Transferable[],
  context: TransferContext,
  writer: RecordWriter,
  answer: { wasAsked: boolean },
) {
  const used = findUsedOutside(whole, context, answer);
  // The other rules stay behind with their hosts.
  const { excludes, unresolvable } = categorizePortForwardingRules(whole, context, used);
  const rules = [...excludes, ...unresolvable];
  whole.pruneAllPFRulesExcept(rules);
  const conflicts = [...findDependencyConflicts(whole, context), ...used];
  if (conflicts.length === 0) return { graph: whole, copies: undefined };
  const strategies = new CopyStrategies(
    whole,
    context,
    (record) => used.has(record) || (!whole.isSelected(record) && !context.target.holds(record)),
  );
  for (const record of conflicts) strategies.getCopy(record);
  const graph = new EntityGraph(selected, context, (record) => strategies.get(record));
  graph.pruneAllPFRulesExcept(rules);
  for (const record of used) stayWithoutPlace(record, whole, context, writer);
  return { graph, copies: strategies.copies };
}

/** Where the service refuses the move, these copies return with the records that use them, which would lose their login. */
function noteStandIns(
  copies: ReadonlyMap<Transferable, Transferable>,
  graph: EntityGraph,
  { store }: TransferContext,
): void {
  for (const [original, copy] of copies) {
    const collection = collectionOf(store, copy.entityName);
    const [model, former] = [collection.findById(copy), collection.findById(original)];
    if (model && former && !graph.isSelected(original)) noteOriginal(model, former.attributes);
  }
}

/** Takes the original of a copy out of a group or package that moves. */
function stayWithoutPlace(
  { entityName, local_id }: Transferable,
  graph: EntityGraph,
  { store }: TransferContext,
  writer: RecordWriter,
): void {
  const host = entityName === "host" ? store.getHost({ local_id }) : null;
  if (host?.group && graph.find("group", host.group)) {
    leaveGroup(host, host.group);
    writer.setHost(host);
  }
  const snippet = entityName === "snippet" ? store.getSnippet({ local_id }) : null;
  if (snippet?.package && graph.find("snippetsPackage", snippet.package)) {
    snippet.resetPackage();
    store.snippetsRepository.save(snippet);
  }
}

function joinGroup(records: readonly Transferable[], targetGroup: Reference, context: TransferContext): void {
  const group = context.store.getGroup(targetGroup);
  if (!group || !context.target.holds(group)) throw new SafeToLogError("The target group has been removed");
  for (const record of records) {
    if (record.entityName === "host") record.group = group;
    else if (record.entityName === "group") record.parent_group = group;
  }
}

/** Saving a record that was deleted meanwhile would bring it back. */
function withoutDeleted(records: readonly Transferable[], { store }: TransferContext): Transferable[] {
  return records.filter((record) => record.local_id === null || findRow(store, record.entityName, record));
}
