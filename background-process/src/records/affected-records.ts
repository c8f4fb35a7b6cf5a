import type { Collections } from "../storage/collections/sync-collection.ts";
import type { StoredRow } from "../storage/collections/sync-model.ts";
import { type Reference, referencesIn } from "../storage/relations/reference.ts";
import {
  type CollectionName,
  collectionNames,
  relationsInto,
  relationsOf,
} from "../storage/schema/collection-definitions.ts";

type Relations = Partial<Record<CollectionName, readonly string[]>>;

/** Rows that are shown inside the record to which they refer, as a tag link inside its host. */
const shownInTarget: Relations = {
  taghosts: ["host"],
  host_snippets: ["snippet"],
  host_chains: ["ssh_config"],
  ssh_config_identities: ["ssh_config"],
  ssh_config_identities_shared: ["ssh_config"],
  telnet_config_identities: ["telnet_config"],
  telnet_config_identities_shared: ["telnet_config"],
  ssh_certificates: ["ssh_key"],
  aws_configs: ["group"],
  azure_configs: ["group"],
  digitalocean_configs: ["group"],
  // A connection is stored as the host's latest activity, and also moves the host's interaction date.
  host_latest_activities: ["host"],
};

/** Targets that depend on the row's own fields: a package counts its snippets, and a vault picks the identity. */
const readByTarget: Relations = {
  snippets: ["package"],
  hosts: ["ssh_config", "telnet_config"],
  groups: ["ssh_config", "telnet_config"],
};

/** Rows that show only their target's own fields, and nothing that the target embeds. */
const showsOwnFieldsOnly: Relations = { host_chains: ["hosts_chain"], host_snippets: ["host"] };

/** Local ids by collection. A record among them that is no longer stored has been removed. */
type AffectedRecords = Record<CollectionName, Set<number>>;

/** The written rows, and every record that embeds one of them, however deep. */
export function findAffectedRecords(
  collections: Collections,
  written: ReadonlyMap<CollectionName, Iterable<StoredRow>>,
): AffectedRecords {
  const affected = Object.fromEntries(collectionNames.map((name) => [name, new Set()])) as AffectedRecords;
  const unvisited: [CollectionName, StoredRow][] = [];
  const add = (name: CollectionName, row: StoredRow) => {
    if (affected[name].has(row.local_id)) return;
    affected[name].add(row.local_id);
    unvisited.push([name, row]);
  };
  const addTargets = (name: CollectionName, row: StoredRow, relations: Relations) => {
    for (const relation of relations[name] ?? []) {
      const into = relationsOf[name][relation]!;
      for (const reference of referencesIn(row[relation])) {
        const target = collections[into].findById(reference);
        if (target) add(into, target.attributes);
      }
    }
  };
  const addReferrers = (name: CollectionName, row: Reference, isWritten: boolean) => {
    for (const { name: referring, relation } of relationsInto[name]) {
      if (!isWritten && showsOwnFieldsOnly[referring]?.includes(relation)) continue;
      for (const { attributes } of collections[referring].findReferring(relation, row))
        add(referring, attributes);
    }
  };

  // A row comes in its former and its present form: both of its owners have changed.
  for (const [name, rows] of written) {
    for (const row of rows) {
      affected[name].add(row.local_id);
      addTargets(name, row, shownInTarget);
      addTargets(name, row, readByTarget);
      addReferrers(name, row, true);
    }
  }
  for (const [name, row] of unvisited) {
    addTargets(name, row, shownInTarget);
    addReferrers(name, row, false);
  }
  return affected;
}
