import { KnownHost } from "#shared/records/known-host.ts";
import type { Transferable, TransferKind } from "#shared/vaults/transfer.ts";
import type { StoredRow } from "../storage/collections/sync-model.ts";
import type { Reference } from "../storage/relations/reference.ts";
import type { SyncedCollectionName } from "../storage/schema/collection-definitions.ts";
import type { Store } from "../storage/store.ts";

const kinds: {
  [Kind in TransferKind]: [
    SyncedCollectionName,
    (store: Store, reference: Reference) => Transferable<Kind> | null,
  ];
} = {
  snippetsPackage: ["snippets_packages", (store, reference) => store.getSnippetsPackage(reference)],
  sshKey: ["ssh_keys", (store, reference) => store.getSshKey(reference)],
  identity: ["identities", (store, reference) => store.getIdentity(reference)],
  snippet: ["snippets", (store, reference) => store.getSnippet(reference)],
  group: ["groups", (store, reference) => store.getGroup(reference)],
  host: ["hosts", (store, reference) => store.getHost(reference)],
  portForwardingRule: ["pf_rules", (store, reference) => store.getPortForwardingRule(reference)],
  knownHost: [
    "known_hosts",
    (store, reference) => {
      const fields = store.knownHostsRepository.get(reference);
      return fields && new KnownHost(fields);
    },
  ],
};

export function fetchRecord<Kind extends TransferKind>(
  store: Store,
  kind: Kind,
  reference: Reference,
): Transferable<Kind> | null {
  return kinds[kind][1](store, reference);
}

export const collectionOf = (store: Store, kind: TransferKind) => store.collections[kinds[kind][0]];

/** Cheaper than `fetchRecord`, for what needs only ids and vault. */
export function findRow(
  store: Store,
  kind: TransferKind,
  reference: Reference | null,
): StoredRow | undefined {
  return collectionOf(store, kind).findById(reference)?.attributes;
}

/** The records as they are stored now, without those that are gone. */
export function readAgain<Kind extends Transferable>(store: Store, records: readonly Kind[]): Kind[] {
  return records.flatMap((record) => (fetchRecord(store, record.entityName, record) as Kind | null) ?? []);
}
