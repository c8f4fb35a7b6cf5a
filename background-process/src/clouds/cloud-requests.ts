import { call, fork, put, select, take, takeEvery } from "typed-redux-saga";
import {
  checkCloudCredentials,
  cloudCredentialsSaved,
  cloudEntitiesResolved,
  instantCloudsSync,
  syncGroupWithCloud,
} from "#shared/actions/clouds.ts";
import type { Action } from "#shared/actions/create-action.ts";
import { serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { failureOf } from "#shared/failure.ts";
import { logger } from "#shared/logger/logger.ts";
import { createCloudConfig } from "#shared/records/cloud-config.ts";
import type { Group } from "#shared/records/group.ts";
import { setAuthorized } from "#shared/state/authorized.ts";
import { sync } from "#shared/state/sync.ts";
import { userSelector } from "#shared/state/user.ts";
import type { ApiFacade } from "../account/api-facade.ts";
import { toPlainFailure } from "../plain-failure.ts";
import { publishRecords } from "../records/serve-record-requests.ts";
import { roleIn } from "../storage/merging/vault-rights.ts";
import type { Reference } from "../storage/relations/reference.ts";
import type { Store } from "../storage/store.ts";

/** Pulls cloud groups when the user asks for it, at the start, and when their credentials have changed. */
export function* serveCloudRequests(facade: ApiFacade): Workflow {
  const { cloudsController: controller } = facade;
  const store = facade.store as Store;

  /** Tells whether the user's rights were known. */
  function* syncNow(only?: Reference): Workflow<boolean> {
    const groups = yield* filterCloudGroupsByVaultRole(facade, only);
    if (groups) yield* call(() => controller.syncNow(groups));
    yield* publishRecords(store);
    return groups !== undefined;
  }
  function* syncSoon(only?: Reference): Workflow {
    try {
      controller.sync((yield* filterCloudGroupsByVaultRole(facade, only)) ?? []);
    } catch (error) {
      logger.exception("Clouds: cannot tell which groups may be pulled", error);
    }
  }

  yield* serveRequests(
    syncGroupWithCloud,
    function* ({ group, withBackendSync }): Workflow {
      const hasRun = yield* syncNow(group);
      if (hasRun && withBackendSync) yield* put(sync.request("does-not-block-ui"));
    },
    toPlainFailure,
  );
  yield* serveRequests(
    instantCloudsSync,
    function* (): Workflow {
      yield* syncNow();
    },
    toPlainFailure,
  );
  yield* serveRequests(
    checkCloudCredentials,
    (config) => controller.checkCredentials(createCloudConfig(config)),
    (error) => ({ message: failureOf(error).message }),
  );
  yield* takeEvery(cloudEntitiesResolved, () => publishRecords(store));
  yield* takeEvery(cloudCredentialsSaved, ({ payload: group }) => syncSoon(group));
  yield* fork(function* (): Workflow {
    yield* take((action: Action) => setAuthorized.match(action) && action.payload);
    yield* syncSoon();
  });
}

/** The stored cloud groups, or the one named, whose hosts the user may change. Undefined while that is unknown. */
function* filterCloudGroupsByVaultRole(facade: ApiFacade, only?: Reference): Workflow<Group[] | undefined> {
  const { store, synchronization } = facade;
  if (store.cloudConfigRepository.length === 0) return [];
  const profile = yield* select(userSelector);
  const vaults = yield* call(() => synchronization.getVaultRoles(profile));
  if (vaults && !("roles" in vaults)) return undefined;
  const groups = only ? [store.getGroup(only)] : store.getGroups();
  return groups
    .filter((group): group is Group => Boolean(group?.cloud_config))
    .filter((group) => !vaults || roleIn({ vaultRoles: vaults.roles }, group) === "Editor");
}
