import { sameVault } from "#shared/records/vault.ts";
import type { Transferable } from "#shared/vaults/transfer.ts";
import type { Collections } from "../../storage/collections/sync-collection.ts";
import type { SyncModel } from "../../storage/collections/sync-model.ts";
import type { RecordWriter } from "../../storage/record-writer.ts";
import { findHolders } from "../../storage/relations/holders.ts";
import { identityUses, type Relation } from "../../storage/relations/part-relations.ts";
import type { Reference } from "../../storage/relations/reference.ts";
import { subjectOf } from "../../storage/relations/statements.ts";
import type { CollectionName } from "../../storage/schema/collection-definitions.ts";
import type { EntityGraph } from "./entity-graph.ts";
import type { TransferContext } from "./transfer-context.ts";

/** The kinds that records outside a transfer can use. */
export const dependencyKinds = ["snippet", "sshKey", "identity", "host"] as const;
type DependencyKind = (typeof dependencyKinds)[number];

/** A rule cannot be without its host: rules are moved, removed or left with the original of a copied host. */
const uses: Record<DependencyKind, readonly Relation[]> = {
  snippet: [
    ["ssh_configs", "startup_snippet"],
    ["telnet_configs", "startup_snippet"],
  ],
  sshKey: [["identities", "ssh_key"]],
  identity: identityUses,
  host: [
    ["host_chains", "hosts_chain"],
    ["host_snippets", "host"],
  ],
};

/** The records outside a transfer that use what it takes to another vault. */
export class LeftBehind {
  readonly #collections: Collections;
  readonly #context: TransferContext;
  readonly #moved: ReadonlySet<SyncModel>;

  /** `staying` holds records of the graph whose copies go in their place. */
  constructor(graph: EntityGraph, context: TransferContext, staying: ReadonlySet<Transferable> = new Set()) {
    const { collections } = context.store;
    this.#collections = collections;
    this.#context = context;
    const { group, host, snippet, identity } = graph.relatedEntitiesMap;
    const owners = [...group, ...host].filter((owner) => !staying.has(owner));
    const find = (name: CollectionName, records: readonly (Reference | null | undefined)[]) =>
      records.flatMap((record) => collections[name].findById(record) ?? []);
    this.#moved = new Set([
      ...find(
        "ssh_configs",
        owners.map(({ ssh_config }) => ssh_config),
      ),
      ...find(
        "telnet_configs",
        owners.map(({ telnet_config }) => telnet_config),
      ),
      ...find(
        "proxies",
        owners.map(({ ssh_config }) => ssh_config?.proxy),
      ),
      ...find(
        "snippets",
        snippet.filter((each) => !staying.has(each)),
      ),
      ...find(
        "identities",
        identity.filter((each) => !staying.has(each)),
      ),
    ]);
  }

  /** The hosts, groups, identities and snippets that would lose a record, as their user knows them. */
  findLosers(record: Transferable): SyncModel[] {
    const users = this.#findUsers(record).flatMap(([, models]) => models);
    return [...new Set(users.flatMap((user) => findHolders(this.#collections, user)))];
  }

  /** Cuts the links that would lead into the target vault. */
  unlink(record: Transferable, writer: RecordWriter): void {
    for (const [[name, relation], users] of this.#findUsers(record))
      writer.clear(name, relation, users, [record]);
  }

  #findUsers(record: Transferable): [Relation, users: SyncModel[]][] {
    return uses[record.entityName as DependencyKind].map(([name, relation]) => [
      [name, relation],
      this.#collections[name]
        .findReferring(relation, record)
        .filter(
          (user) =>
            !this.#moved.has(subjectOf(this.#collections, user) ?? user) &&
            !sameVault(user.attributes, this.#context.target.vault),
        ),
    ]);
  }
}
