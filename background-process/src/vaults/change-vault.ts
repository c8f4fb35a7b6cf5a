import { select } from "typed-redux-saga";
import { serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { changeVault } from "#shared/actions/vaults.ts";
import { sameVault } from "#shared/records/vault.ts";
import { defaultTeamKeySelector } from "#shared/state/vaults.ts";

/** Records cannot go to another vault yet: only a request that has nothing to move succeeds. */
export function* serveChangeVault(): Workflow {
  yield* serveRequests(changeVault, function* ({ entities, targetState }): Workflow<{ entities: [] }> {
    const defaultTeamKey = yield* select(defaultTeamKeySelector);
    if (entities.every((entity) => sameVault(entity, targetState, defaultTeamKey))) return { entities: [] };
    throw new Error("Records cannot be moved or copied to another vault");
  });
}
