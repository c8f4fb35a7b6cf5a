import { analytics } from "#shared/actions/analytics.ts";
import {
  cloudEntitiesResolved,
  removeFailedGroupSyncWithCloud,
  setFailedGroupSyncWithCloud,
} from "#shared/actions/clouds.ts";
import type { Action } from "#shared/actions/create-action.ts";
import { describeCloud } from "#shared/analytics/cloud.ts";
import { explainFailure } from "#shared/failure.ts";
import { logger } from "#shared/logger/logger.ts";
import { type AnyCloudConfig, sameCloudSettings } from "#shared/records/cloud-config.ts";
import type { Group } from "#shared/records/group.ts";
import { attemptAsync } from "#shared/result.ts";
import { sync } from "#shared/state/sync.ts";
import { throttle } from "#shared/throttle.ts";
import type { RecordStore } from "../storage/record-store.ts";
import { fetchCloudHosts } from "./cloud-hosts.ts";
import { CloudSyncError } from "./cloud-sync-error.ts";
import { type ResolveResult, resolveHosts } from "./resolve-hosts.ts";

const SYNC_WINDOW_MS = 10 * 1000;

type Pull = Promise<ResolveResult | undefined>;

/** Keeps the hosts of cloud groups equal to the machines of their accounts. */
export class CloudsController {
  readonly #store: RecordStore;
  readonly #dispatch: (action: Action) => unknown;
  /** The signal is aborted when the user logs out. */
  readonly #getSession: () => AbortSignal;
  /** The latest pull of each group, by local id. Of two at once, the older answer could be stored last. */
  readonly #pulls = new Map<number | null, Pull>();
  readonly #waiting = new Map<number | null, Group>();
  readonly #syncWaiting = throttle(() => void this.#syncWaitingNow(), SYNC_WINDOW_MS);

  constructor(store: RecordStore, dispatch: (action: Action) => unknown, getSession: () => AbortSignal) {
    this.#store = store;
    this.#dispatch = dispatch;
    this.#getSession = getSession;
  }

  /** Never rejects: a failure marks its group. */
  syncNow(groups: readonly Group[]): Promise<Awaited<Pull>[]> {
    return Promise.all(groups.map((group) => this.#syncGroup(group)));
  }

  /** For callers that may fire often. Groups that have to wait are pulled together when the window ends. */
  sync(groups: readonly Group[]): void {
    for (const group of groups) this.#waiting.set(group.local_id, group);
    if (this.#waiting.size > 0) this.#syncWaiting();
  }

  /** Rejects if the account's machines cannot be fetched. */
  async checkCredentials(config: AnyCloudConfig): Promise<void> {
    await fetchCloudHosts(config);
  }

  async #syncWaitingNow(): Promise<void> {
    const groups = [...this.#waiting.values()];
    this.#waiting.clear();
    const results = await this.syncNow(groups);
    if (results.some((result) => result && result.created + result.updated + result.deleted > 0))
      this.#dispatch(sync.request("does-not-block-ui"));
  }

  async #syncGroup({ local_id }: Group): Pull {
    const session = this.#getSession();
    const pull: Pull = Promise.resolve(this.#pulls.get(local_id))
      .then(() => this.#pull(local_id, session))
      .catch((error) => void logger.exception("Clouds: cannot read the group", error));
    this.#pulls.set(local_id, pull);
    const result = await pull;
    if (this.#pulls.get(local_id) === pull) this.#pulls.delete(local_id);
    return result;
  }

  async #pull(local_id: number | null, session: AbortSignal): Pull {
    const getGroup = () => (session.aborted ? null : this.#store.getGroup({ local_id }));
    const config = getGroup()?.cloud_config;
    if (!config) return undefined;
    const startedAt = Date.now();
    const fetched = await attemptAsync(() => fetchCloudHosts(config));
    // Meanwhile the group may have been deleted or given another account, or its user may have logged out.
    const group = getGroup();
    if (!group || !sameCloudSettings(group.cloud_config, config)) return undefined;

    const outcome = fetched.ok
      ? await attemptAsync(() => fetched.value && resolveHosts(this.#store, group, fetched.value))
      : fetched;
    if (!outcome.ok) return void this.#reportFailure(group, config, outcome.error);
    const { created = 0, deleted = 0 } = outcome.value ?? {};
    if (created + deleted > 0) {
      const counts = { numberOfCreatedHosts: created, numberOfDeletedHosts: deleted };
      const responseTime = Date.now() - startedAt;
      this.#dispatch(analytics("cloudSyncCompleted", { ...describeCloud(config), ...counts, responseTime }));
    }
    this.#dispatch(removeFailedGroupSyncWithCloud(group));
    this.#dispatch(cloudEntitiesResolved());
    return outcome.value;
  }

  #reportFailure(group: Group, config: AnyCloudConfig, error: unknown): void {
    if (!(error instanceof CloudSyncError))
      logger.exception("Clouds: cannot fetch data for cloud config", error);
    const type = error instanceof CloudSyncError ? error.type : "Unknown";
    this.#dispatch(setFailedGroupSyncWithCloud({ group, errorMessage: explainFailure(error) }));
    if (config.isFulfilled())
      this.#dispatch(analytics("cloudSyncFailed", { ...describeCloud(config), errorType: type }));
  }
}
