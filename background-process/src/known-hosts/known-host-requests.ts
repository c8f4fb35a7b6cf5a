import { call, takeEvery } from "typed-redux-saga";
import { addKnownHost, replaceKnownHost } from "#shared/actions/entities.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { logger } from "#shared/logger/logger.ts";
import { KnownHost, type KnownHostFields } from "#shared/records/known-host.ts";
import { sameVault } from "#shared/records/vault.ts";
import { publishChange } from "../records/serve-record-requests.ts";
import type { Store } from "../storage/store.ts";

/** Remembers the host keys that the user has accepted. */
export function* serveKnownHostRequests(store: Store): Workflow {
  yield* takeEvery(addKnownHost, ({ payload }) => save(store, payload));
  yield* takeEvery(replaceKnownHost, ({ payload }) => save(store, payload, { replaces: true }));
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
  const isFormer = (stored: KnownHost) =>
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
