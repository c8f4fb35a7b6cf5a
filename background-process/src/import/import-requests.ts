import { call } from "typed-redux-saga";
import { type ImportFailure, type ImportRequest, importEntities } from "#shared/actions/entities.ts";
import { parseImportSource } from "#shared/actions/import.ts";
import { serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { SafeToLogError } from "#shared/errors.ts";
import { failureOf, RequestError } from "#shared/failure.ts";
import { type ImportCounts, sumImportCounts } from "#shared/import/import-counts.ts";
import { logger } from "#shared/logger/logger.ts";
import { vaultKeyOf } from "#shared/records/vault.ts";
import { attemptAsync } from "#shared/result.ts";
import { withoutStoredKnownHosts } from "../known-hosts/known-host-requests.ts";
import { publishChange } from "../records/serve-record-requests.ts";
import type { Store } from "../storage/store.ts";
import { ImportErasedError } from "../storage/store-parts.ts";
import { parseInWorker } from "./parse-in-worker.ts";

/** Reads import sources, and stores what the user has chosen from them. */
export function* serveImportRequests(store: Store): Workflow {
  yield* serveRequests(parseImportSource, parseInWorker);
  yield* serveRequests(importEntities, function* (request): Workflow<ImportCounts> {
    const results: ImportCounts[] = [];
    const outcome = yield* call(() => attemptAsync(() => storeTree(store, request, results)));
    yield* publishChange(store);
    if (outcome.ok) return sumImportCounts(results);
    const isErased = outcome.error instanceof ImportErasedError;
    if (!isErased) logger.exception("An import has failed", outcome.error);
    // After a logout the counts would mislead: only what a sync had sent until then is left.
    const saved = isErased ? undefined : sumImportCounts(results);
    const { message } = failureOf(outcome.error);
    throw new RequestError<ImportFailure>({ message, saved }, importEntities.failure.type);
  });
}

async function storeTree(store: Store, request: ImportRequest, results: ImportCounts[]): Promise<void> {
  const { entities, group, targetState } = request;
  const parent = group && store.getGroup(group);
  if (group && !parent) throw new SafeToLogError("The target group has been removed");
  // Imported hosts are linked to the user's own keys, which a team must not get along with them.
  if (vaultKeyOf(targetState) !== null || (parent && vaultKeyOf(parent) !== null))
    throw new SafeToLogError("Only the personal vault takes imports");
  const knownHosts = withoutStoredKnownHosts(store, entities.knownHosts);
  await store.importEntities({ ...entities, knownHosts }, parent, results);
}
