import { call, put, select } from "typed-redux-saga";
import { serveRequests, type Workflow } from "#shared/actions/requests.ts";
import {
  type ChangedVaults,
  createVaults,
  deleteVault,
  grantAccessToVaults,
  rejectAccessToVaults,
  updateVault,
} from "#shared/actions/team.ts";
import { SafeToLogError } from "#shared/errors.ts";
import { type Failure, hasStatus } from "#shared/failure.ts";
import { logger } from "#shared/logger/logger.ts";
import { attemptAsync, err, type Result } from "#shared/result.ts";
import { syncOnPushNotification } from "#shared/state/sync.ts";
import { teamOwnerIdSelector } from "#shared/state/user.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import { refreshTeam } from "./refresh-team.ts";
import { toVaultFailure } from "./team-failure.ts";

/** Changes the team's vaults and who takes part in them. */
export function* serveVaultRequests(facade: ApiFacade): Workflow {
  const { api, syncKeyManager } = facade;

  function* change<Answer>(what: string, work: () => Promise<Answer>): Workflow<Result<Answer, Failure>> {
    const outcome = yield* call(() => attemptAsync(work));
    if (!outcome.ok) {
      logger.exception(`Cannot ${what}`, outcome.error);
      return err(toVaultFailure(outcome.error));
    }
    yield* refreshTeam(facade);
    // The user may have gained or lost records by it.
    yield* put(syncOnPushNotification.request(undefined));
    return outcome;
  }

  yield* serveRequests(createVaults, ({ teamOwnerId, vaults }) =>
    change("create vaults", async (): Promise<ChangedVaults> => {
      const keys = await syncKeyManager.obtainMembersKeysForVaults(teamOwnerId, vaults);
      if (keys.err.length > 0) throw keys.err[0];
      const list = await api.createVaults(
        keys.ok.map(({ vaultName, keys }) => ({ name: vaultName, create_participant_keys: keys })),
      );
      return { ...list, vault: list.vaults.find(({ name }) => name === vaults[0]?.vaultName.trim()) };
    }),
  );
  yield* serveRequests(updateVault, (update) =>
    change("update a vault", async (): Promise<ChangedVaults> => {
      const list = orRaise(await facade.updateVault(update));
      return { ...list, vault: list.vaults.find(({ id }) => id === update.vaultId) };
    }),
  );
  yield* serveRequests(deleteVault, (vaultId) =>
    change("delete a vault", () =>
      // Status 404: a teammate has deleted the vault, or a first try whose answer was lost.
      api
        .deleteVault(vaultId)
        .catch((error) => (hasStatus(error, 404) ? api.getAllVaults() : Promise.reject(error))),
    ),
  );

  yield* serveRequests(grantAccessToVaults, function* (grant) {
    const ownerId = yield* select(teamOwnerIdSelector);
    return yield* change("grant access to vaults", async () => {
      if (!ownerId) throw new SafeToLogError("Team owner must have an id");
      return orRaise(await syncKeyManager.grantAccessToVaults({ ...grant, ownerId }));
    });
  });
  yield* serveRequests(rejectAccessToVaults, (member) =>
    change("reject access to vaults", () => api.rejectAccessToVaults(member)),
  );
}

function orRaise<Value>(result: Result<Value>): Value {
  if (!result.ok) throw result.error;
  return result.value;
}
