import { call, put, select, takeEvery } from "typed-redux-saga";
import {
  addKnownHost,
  deleteKnownHosts,
  entitiesRemoved,
  importKnownHosts,
  replaceKnownHost,
} from "#shared/actions/entities.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { type KnownHostsEntry, knownHostOfEntry } from "#shared/known-hosts-file.ts";
import { logger } from "#shared/logger/logger.ts";
import { KnownHost, type KnownHostFields } from "#shared/records/known-host.ts";
import { knownHostSlot } from "#shared/records/known-host-names.ts";
import { sameVault } from "#shared/records/vault.ts";
import { editableVaultsSelector } from "#shared/state/vaults.ts";
import { canDelete } from "#shared/vaults/permissions.ts";
import { insidePersonalVault } from "#shared/vaults/vault-record.ts";
import { publishChange, serveRecordRequests } from "../records/serve-record-requests.ts";
import type { Store } from "../storage/store.ts";

/** Remembers the host keys that the user has accepted. */
export function* serveKnownHostRequests(store: Store): Workflow {
  yield* takeEvery(addKnownHost, ({ payload }) => save(store, payload));
  yield* takeEvery(replaceKnownHost, ({ payload }) => save(store, payload, { replaces: true }));
  yield* takeEvery(deleteKnownHosts, ({ payload }) => remove(store, payload));
  yield* serveRecordRequests(store, importKnownHosts, (entries) => addEntries(store, entries));
}

function* remove(store: Store, knownHosts: readonly KnownHostFields[]): Workflow {
  const { knownHostsRepository: repository } = store;
  try {
    const editableVaults = yield* select(editableVaultsSelector);
    // The stored record tells its vault: it may have been moved since the window drew it.
    const removed = knownHosts
      .map((knownHost) => repository.get(knownHost))
      .filter((stored) => stored !== null)
      .map((stored) => new KnownHost(stored))
      .filter((stored) => canDelete(stored, editableVaults));
    store.database.transaction(() => repository.deleteMany(removed));
    yield* publishChange(store);
    yield* put(entitiesRemoved({ entitiesLocalPath: removed.map(({ entityLocalPath }) => entityLocalPath) }));
  } catch (error) {
    logger.exception("Cannot remove known hosts", error);
  }
}

/** A key that the user trusts already is never joined or replaced by another one from a file. */
export function withoutStoredKnownHosts<Entry extends KnownHostFields>(
  store: Store,
  knownHosts: Entry[],
): Entry[] {
  const stored = store.knownHostsRepository.getAll().map((fields) => new KnownHost(fields));
  const taken = new Set(stored.filter(insidePersonalVault).map(knownHostSlot));
  return knownHosts.filter((knownHost) => !taken.has(knownHostSlot(knownHost)));
}

function addEntries(store: Store, entries: KnownHostsEntry[]): number {
  const added = withoutStoredKnownHosts(store, entries.map(knownHostOfEntry));
  store.database.transaction(() => {
    for (const knownHost of added) store.knownHostsRepository.save(knownHost);
  });
  return added.length;
}

function* save(store: Store, fields: KnownHostFields, { replaces = false } = {}): Workflow {
  try {
    yield* call(saveKnownHost, store, new KnownHost(fields), replaces);
    yield* publishChange(store);
  } catch (error) {
    logger.exception("Cannot save a known host", error);
  }
}

async function saveKnownHost(store: Store, knownHost: KnownHost, replaces: boolean): Promise<void> {
  const { knownHostsRepository: repository, database } = store;
  // A revoked key stays revoked when the user accepts another one for its host.
  const isFormer = (stored: KnownHost) =>
    stored.marker === knownHost.marker &&
    stored.hostnames === knownHost.hostnames &&
    sameVault(stored, knownHost) &&
    stored.local_id !== knownHost.local_id;
  const all = repository.getAll().map((stored) => new KnownHost(stored));
  const same = all.find((stored) => isFormer(stored) && stored.isEqual(knownHost));
  // Two connections to one new host ask twice, and the user accepts the same key twice.
  if (same) knownHost.local_id = same.local_id;
  // Save the new key first, in one transaction with the removal, so that the host is never left without a key.
  database.transaction(() => {
    repository.save(knownHost);
    if (replaces) repository.deleteMany(all.filter(isFormer));
  });
}
