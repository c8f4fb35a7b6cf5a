import { call, takeEvery } from "typed-redux-saga";
import { saveGroup, saveHost, saveHostLatestActivity, saveHostOS } from "#shared/actions/entities.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import { logger } from "#shared/logger/logger.ts";
import { withConnectionPath } from "#shared/records/connection-path.ts";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { HostLatestActivity } from "#shared/records/host-latest-activity.ts";
import { hostLists } from "../records/record-lists.ts";
import { publishChange, serveRecordRequests } from "../records/serve-record-requests.ts";
import type { Store } from "../storage/store.ts";

/** Serves the requests that save hosts, groups and what connections find out about hosts. */
export function* serveHostRequests(store: Store): Workflow {
  yield* serveRecordRequests(store, saveHost, hostLists, async (payload) => {
    const host = new Host(payload.host);
    await store.setHost(host);
    const saved = store.getHost(host) ?? host;
    return withConnectionPath(saved, store.getConnectionPath(saved));
  });

  yield* serveRecordRequests(store, saveGroup, hostLists, async (payload) => {
    const group = new Group(payload);
    await store.setGroup(group);
    return store.getGroup(group) ?? group;
  });

  yield* serveRecordRequests(
    store,
    saveHostLatestActivity,
    ["hosts", "hostLatestActivities"],
    async ({ host, ...latest }) => {
      // No activity is stored for a host that was never saved.
      if (!host || !store.getHost(host)) return;
      const { hostLatestActivitiesRepository: repository } = store;
      const [former] = repository.filterBasedOn("host", host);
      const stored = former && repository.modelToJson(former);
      await store.setHostLatestActivity(new HostLatestActivity({ ...stored, ...latest, host } as never));
    },
  );

  yield* takeEvery(saveHostOS, function* ({ payload: { host, os } }): Workflow {
    try {
      const isChanged = yield* call(saveOsName, store, host, os);
      if (isChanged) yield* publishChange(store, ["hosts"]);
    } catch (error) {
      logger.exception("Cannot save the system of a host", error);
    }
  });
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
