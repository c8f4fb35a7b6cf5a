import { call, put, select, takeEvery } from "typed-redux-saga";
import { cloudCredentialsSaved, removeFailedGroupSyncWithCloud } from "#shared/actions/clouds.ts";
import {
  deleteHostsAndGroups,
  duplicateHosts,
  entitiesRemoved,
  moveHostsAndGroupsToGroup,
  saveGroup,
  saveHost,
  saveHostLatestActivity,
  saveHostOS,
  saveHostWithGroup,
} from "#shared/actions/entities.ts";
import { serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { SafeToLogError } from "#shared/errors.ts";
import { logger } from "#shared/logger/logger.ts";
import { sameCloudSettings } from "#shared/records/cloud-config.ts";
import { withConnectionPath } from "#shared/records/connection-path.ts";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { HostLatestActivity } from "#shared/records/host-latest-activity.ts";
import {
  assembleAutocompleteSuggestions,
  type IdentitySuggestions,
} from "#shared/state/identity-suggestions.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { canEditVaultDataSelector, isMultiKeyVisible } from "#shared/state/vaults.ts";
import { offerUndo } from "#shared/undo.ts";
import { replaceMultikeyCredentialsMode } from "#shared/vaults/credentials-placement.ts";
import { toPlainFailure } from "../plain-failure.ts";
import { publishChange, serveRecordRequests } from "../records/serve-record-requests.ts";
import { serveRecordSaves } from "../records/serve-record-saves.ts";
import type { Store } from "../storage/store.ts";
import { eventsOfSave, groupDeleted, hostDeleted } from "./host-analytics.ts";
import { moveToGroup, removeHostsAndGroups, storeDuplicates, storeGroup } from "./host-changes.ts";
import { findInvisibleIdentityGroups } from "./invisible-identity-groups.ts";

/** Serves the requests that change hosts and groups, and stores what connections find out about hosts. */
export function* serveHostRequests(store: Store): Workflow {
  yield* serveRecordSaves(store, saveHost, {
    RecordClass: Host,
    recordOf: ({ host }) => host,
    getStored: (reference) => store.getHost(reference),
    *save(record): Workflow<Host> {
      const host = yield* withUsableMode(record);
      const previous = store.getHost(host);
      yield* call(() => store.setHost(host));
      return yield* reportSavedHost(store, host, previous);
    },
  });

  yield* serveRecordSaves(store, saveGroup, {
    RecordClass: Group,
    recordOf: (group) => group,
    getStored: (reference) => store.getGroup(reference),
    *save(record): Workflow<Group> {
      const group = yield* withUsableMode(record);
      const previous = store.getGroup(group);
      yield* call(() => storeGroup(store, group));
      return yield* reportSavedGroup(store, group, previous);
    },
  });

  yield* serveRecordRequests(store, saveHostWithGroup, function* (payload): Workflow<Host> {
    const host = new Host(payload.host);
    const { group } = host;
    if (!group) throw new SafeToLogError("Couldn't save host without group");
    const [previousHost, previousGroup] = [store.getHost(host), store.getGroup(group)];
    yield* call(() => storeGroup(store, group, host));
    yield* reportSavedGroup(store, group, previousGroup);
    return yield* reportSavedHost(store, host, previousHost);
  });

  yield* serveRecordRequests(store, duplicateHosts, function* (hosts): Workflow {
    const copies = yield* call(() => storeDuplicates(store, hosts));
    for (const event of copies.flatMap((copy) => eventsOfSave(copy, null))) yield* put(event);
  });

  yield* serveRecordRequests(
    store,
    moveHostsAndGroupsToGroup,
    function* ({ hosts, groups, targetGroup, cancelable }, { meta }): Workflow {
      if (cancelable) {
        yield* offerUndo(
          meta?.windowId,
          "Moving",
          [...hosts, ...groups],
          targetGroup ? `to ${targetGroup.label}` : "to the top level",
        );
        // What was edited during the wait must not be overwritten.
        hosts = hosts.flatMap((host) => store.getHost(host) ?? []);
        groups = groups.flatMap((group) => store.getGroup(group) ?? []);
      }
      yield* call(() => moveToGroup(store, { hosts, groups }, targetGroup));
    },
  );

  yield* serveRecordRequests(store, deleteHostsAndGroups, function* (chosen): Workflow {
    const { hosts, groups } = yield* call(() => removeHostsAndGroups(store, chosen));
    for (const group of groups) if (group.cloud_config) yield* put(removeFailedGroupSyncWithCloud(group));
    for (const group of chosen.groups) yield* put(groupDeleted(group));
    for (const host of chosen.hosts) yield* put(hostDeleted(host));
    const entitiesLocalPath = [...groups, ...hosts].map((record) => record.entityLocalPath);
    yield* put(entitiesRemoved({ entitiesLocalPath }));
  });

  yield* serveRequests(
    assembleAutocompleteSuggestions,
    function* (): Workflow<IdentitySuggestions> {
      const state: RootState = yield* select();
      const { hosts, groups } = state.entities;
      return findInvisibleIdentityGroups(hosts, groups, (identity) =>
        canEditVaultDataSelector(state, identity),
      );
    },
    toPlainFailure,
  );

  yield* serveRecordRequests(store, saveHostLatestActivity, async ({ host, ...latest }) => {
    // No activity is stored for a host that was never saved.
    if (!host || !store.getHost(host)) return;
    const { hostLatestActivitiesRepository: repository } = store;
    const [former] = repository.filterBasedOn("host", host);
    const stored = former && repository.modelToJson(former);
    await store.setHostLatestActivity(new HostLatestActivity({ ...stored, ...latest, host } as never));
  });

  yield* takeEvery(saveHostOS, function* ({ payload: { host, os } }): Workflow {
    try {
      const isChanged = yield* call(saveOsName, store, host, os);
      if (isChanged) yield* publishChange(store);
    } catch (error) {
      logger.exception("Cannot save the system of a host", error);
    }
  });
}

/** Credentials cannot come from a MultiKey that the team does not have. */
function* withUsableMode<Kind extends Host | Group>(record: Kind): Workflow<Kind> {
  const hasMultiKey = yield* select(isMultiKeyVisible);
  if (!hasMultiKey) record.credentials_mode = replaceMultikeyCredentialsMode(record.credentials_mode);
  return record;
}

/** Gives the host as it is stored, with the way to it. */
function* reportSavedHost(store: Store, host: Host, previous: Host | null): Workflow<Host> {
  const saved = store.getHost(host) ?? host;
  for (const event of eventsOfSave(saved, previous)) yield* put(event);
  return withConnectionPath(saved, store.getConnectionPath(saved));
}

/** Gives the group as it is stored. */
function* reportSavedGroup(store: Store, group: Group, previous: Group | null): Workflow<Group> {
  const saved = store.getGroup(group) ?? group;
  if (previous?.cloud_config && !saved.cloud_config) yield* put(removeFailedGroupSyncWithCloud(saved));
  if (saved.cloud_config?.isFulfilled() && !sameCloudSettings(previous?.cloud_config, saved.cloud_config))
    yield* put(cloudCredentialsSaved(saved));
  for (const event of eventsOfSave(saved, previous)) yield* put(event);
  return saved;
}

async function saveOsName(
  store: Store,
  reference: { local_id: number | null },
  os: string,
): Promise<boolean> {
  // The connection's copy of the host may be older than the record.
  const host = reference.local_id === null ? null : store.getHost(reference);
  if (!host || !os || host.os_name === os) return false;
  await store.setHost(host.clone({ os_name: os }));
  return true;
}
