import type { UserProfile } from "#shared/actions/account.ts";
import type { PushBody, SyncAnswer } from "#shared/cloud/records.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { HttpError } from "#shared/errors.ts";
import { invariant } from "#shared/invariant.ts";
import { logger } from "#shared/logger/logger.ts";
import { parseBackendTimeFormat, toBackendTimeFormat } from "#shared/records/server-time.ts";
import { attempt, err, ok, type Result } from "#shared/result.ts";
import { accountFeatureToggles } from "#shared/state/user.ts";
import type { CloudApi } from "../api/cloud-api.ts";
import type { KeyManager, TeamOptions } from "../encryption/key-manager.ts";
import { type VaultRoles, VaultRolesResolver } from "../encryption/vault-roles-resolver.ts";
import type { UnsyncedHistory } from "../history/history-repository.ts";
import { isSentAnew } from "../history/history-row.ts";
import { HistorySynchronizer } from "../history/history-synchronizer.ts";
import type { SettingsCollection, UserSettings } from "../storage/local-tables/settings-collection.ts";
import type { Store } from "../storage/store.ts";
import { BookmarksSync } from "./bookmarks-sync.ts";
import {
  markNewProxyLoginsAsUnsent,
  markSyncKeyCollectionsAsUpdateFailed,
  withoutUnreadableKeys,
} from "./key-sync-catch-up.ts";
import type { SentRecords, SyncApiService } from "./sync-api-service.ts";
import type { SyncOptions } from "./sync-options.ts";
import { UserSettingsSync } from "./user-settings.ts";

/** A device that last synced with a lower version pulls everything again. */
const SYNC_VERSION = 2;

const EPOCH = 0;

const MERGE_ROUNDS = 5;

type LatestAnswer = Required<Pick<PushBody, "last_synced" | "last_answer">>;

/** A newer sync has replaced this one, or the user has logged out. */
export class CancelledSyncError extends Error {
  override name = "CancelledSyncError";
  ignorable = true;
}

export const teamOptionsOf = ({ team }: UserProfile): TeamOptions =>
  team ? { canManageTeam: team.is_owner === true } : null;

/** Syncs the user's records, settings and history with the cloud service. A new run cancels the running one. */
export class SyncService {
  readonly userSettings: UserSettingsSync;
  readonly #api: CloudApi;
  readonly #settings: SettingsCollection;
  readonly #store: Store<SyncApiService>;
  readonly #keyManager: KeyManager;
  readonly #vaultRoles: VaultRolesResolver;
  readonly #history: HistorySynchronizer;
  readonly #bookmarks: BookmarksSync;
  #abortController: AbortController | undefined;
  #running: Promise<unknown> = Promise.resolve();

  constructor(
    api: CloudApi,
    settings: SettingsCollection,
    store: Store<SyncApiService>,
    keyManager: KeyManager,
  ) {
    this.#api = api;
    this.#settings = settings;
    this.#store = store;
    this.#keyManager = keyManager;
    this.#vaultRoles = new VaultRolesResolver(keyManager);
    this.userSettings = new UserSettingsSync(api, settings);
    this.#history = new HistorySynchronizer(api, store);
    this.#bookmarks = new BookmarksSync(api, this.#history, store.historyRepository);
  }

  /** Resolves to the user's settings if they have changed. Does nothing while the vault keys are unavailable. */
  sync(
    profile: UserProfile,
    changes?: Partial<UserSettings>,
    /** Before the profile was asked for. */
    startedAt = Date.now(),
  ): Promise<{ settingsChanges?: UserSettings } | undefined> {
    return this.#run(async (signal) => {
      const result = await this.#sync(profile, changes, startedAt, signal);
      await this.userSettings.delivered();
      return result;
    });
  }

  async #sync(
    profile: UserProfile,
    changes: Partial<UserSettings> | undefined,
    startedAt: number,
    signal: AbortSignal,
  ) {
    if (!profile.account.user_id) return undefined;
    const vaults = await this.getVaultRoles(profile);
    if (vaults?.status === "unknown state") throw vaults.reason;
    if (!vaults || !("roles" in vaults)) return undefined;

    const settingsChanges = await this.userSettings.sync(changes, signal);
    const result = settingsChanges && { settingsChanges };
    // After a logout the keys are gone, which is no fault to report.
    signal.throwIfAborted();
    const options = await this.buildSyncOptions(profile, vaults.roles, startedAt);
    if (this.#settings.getDeprecatedLastSync() === undefined) {
      await this.#firstSync(options, signal);
      LocalStorage.setDeprecatedLastSyncVersion(SYNC_VERSION);
      return result;
    }
    await this.#catchUpOnKeys(options, signal);
    await this.#exchange(options, signal);
    if ((LocalStorage.getDeprecatedLastSyncVersion() ?? 0) < SYNC_VERSION) {
      await this.#save(await this.#pull(signal), options, signal);
      LocalStorage.setDeprecatedLastSyncVersion(SYNC_VERSION);
    }
    return result;
  }

  /** Sends all pending changes, so that none is left while the account's keys are replaced. */
  async fullSync(userId: number, options: SyncOptions): Promise<SyncAnswer | undefined> {
    const isSupported = await this.areVaultsSupported(userId);
    if (!isSupported.ok || !isSupported.value) return undefined;
    return this.#run(async (signal) => {
      await this.#catchUpOnKeys(options, signal);
      return this.#exchange(options, signal);
    });
  }

  /** Resolves when no sync is running. */
  async settled(): Promise<void> {
    let running: unknown;
    while (running !== this.#running) {
      running = this.#running;
      await running;
    }
  }

  abort(reason?: unknown): void {
    this.#abortController?.abort(reason);
  }

  async syncHistory(profile: UserProfile): Promise<void> {
    const signal = this.#api.sessionSignal;
    const options = await this.getSyncOptions(profile);
    if (!options) return;
    const { historyService } = this.#store;
    let unsynced = historyService.getUnsyncedDBHistories();
    if (unsynced?.created.some(isSentAnew)) {
      // What another device has sent already then goes up no second time.
      await this.#exchangeHistory({ ...unsynced, created: [] }, options, signal);
      unsynced = historyService.getUnsyncedDBHistories();
    }
    if (!unsynced) return;
    await this.#exchangeHistory(unsynced, options, signal);
    // After the answer is stored, whose comments are older than those that go out now.
    await this.#bookmarks.sync(async () => options);
  }

  async #exchangeHistory(
    unsynced: UnsyncedHistory,
    options: SyncOptions,
    signal: AbortSignal,
  ): Promise<void> {
    const { historyService, historyRepository } = this.#store;
    const hosts = unsynced.created.flatMap(({ host }) => (host && this.#store.getHost(host)) || []);
    const result = await this.#history.sync(options, unsynced, hosts);
    signal.throwIfAborted();
    await historyService.removeSessionLogsAfterSync(result.deletedLogSet, result.deleted);
    // Clearing files takes a moment, in which the user may have logged out.
    signal.throwIfAborted();
    historyRepository.gotSynced({ ...result, syncVersionUpgrade: unsynced.syncVersionUpgrade });
  }

  syncBookmarks(profile: UserProfile): Promise<void> {
    return this.#bookmarks.sync(() => this.getSyncOptions(profile));
  }

  /** Returns an error while the service cannot be asked. */
  async areVaultsSupported(userId: number): Promise<Result<boolean>> {
    const { isOwner } = this.#settings.getDeprecatedUserTeamStatus();
    if (isOwner === null) return ok(true);
    const { status, ...rest } = await this.#keyManager.getKeyRingStatus(userId, { canManageTeam: isOwner });
    if (status === "unknown state") return err((rest as { reason: unknown }).reason);
    return ok(status !== "vaults setup incomplete");
  }

  /** Undefined for an account that predates user ids. */
  async getVaultRoles(profile: UserProfile): Promise<VaultRoles | undefined> {
    const userId = profile.account.user_id;
    return userId ? this.#vaultRoles.getVaultRoles(userId, teamOptionsOf(profile)) : undefined;
  }

  /** Undefined while the keys of the user's vaults are unavailable. */
  async getSyncOptions(profile: UserProfile): Promise<SyncOptions | undefined> {
    const signal = this.#api.sessionSignal;
    const vaults = await this.getVaultRoles(profile);
    signal.throwIfAborted();
    if (!vaults || vaults.status === "vaults setup incomplete") return undefined;
    return this.buildSyncOptions(profile, "roles" in vaults ? vaults.roles : null);
  }

  buildPersonalSyncOptions(profile: UserProfile): Promise<SyncOptions> {
    return this.buildSyncOptions(profile, null);
  }

  /** Without `startedAt`, a run on these options gives up nothing that was written since the program started. */
  async buildSyncOptions(
    profile: UserProfile,
    vaultRoles: SyncOptions["vaultRoles"],
    startedAt = EPOCH,
  ): Promise<SyncOptions> {
    const { user_id: userId, authorized_features } = profile.account;
    invariant(userId);
    const { encryption_schema: personalEncryptionSchema } = accountFeatureToggles(profile);
    const teamToggles = Object(profile.team?.feature_toggles);
    return {
      cryptor: await this.#keyManager.syncCryptor(userId, teamOptionsOf(profile)),
      startedAt,
      personalEncryptionSchema,
      teamEncryptionSchema: teamToggles.encryption_schema ?? personalEncryptionSchema,
      vaultRoles,
      syncKeysAndIdentities: this.#settings.isSyncingKeys(),
      useWebSocketSync: Boolean(Object(authorized_features).websocket_sync),
    };
  }

  /** Saves a response. Later syncs only ask for changes since its time. */
  async gotBulkData(answer: SyncAnswer | undefined, options: SyncOptions, sent?: SentRecords): Promise<void> {
    const isSaved = this.#records.gotSyncData(answer, options, sent);
    if (!answer || !isSaved) throw new Error("The service has sent no answer");
    const now = answer.now ? parseBackendTimeFormat(answer.now).getTime() : Date.now();
    await this.#settings.setDeprecatedLastSync(now, answer.mark ?? this.#settings.getLastAnswer());
  }

  get #records(): SyncApiService {
    return this.#store.syncApiService;
  }

  /** Every request and save of the run checks the signal, which a newer run or a logout aborts. */
  async #run<Outcome>(work: (signal: AbortSignal) => Promise<Outcome>): Promise<Outcome> {
    this.#abortController?.abort();
    this.#abortController = new AbortController();
    const signal = AbortSignal.any([this.#abortController.signal, this.#api.sessionSignal]);
    const run = work(signal);
    this.#running = run.catch(() => {});
    try {
      return await run;
    } catch (error) {
      throw signal.aborted ? new CancelledSyncError() : error;
    }
  }

  async #firstSync(options: SyncOptions, signal: AbortSignal): Promise<void> {
    const answer = await this.#pull(signal);
    await this.#store.resaveUnsyncable();
    await this.#save(answer, options, signal);
    if (options.syncKeysAndIdentities) await this.#settings.setKeysCaughtUp();
    await this.#exchange(options, signal);
  }

  /** After key sync was switched on, here or elsewhere: the answers until then were saved without keys. */
  async #catchUpOnKeys(options: SyncOptions, signal: AbortSignal): Promise<void> {
    if (!options.syncKeysAndIdentities || !this.#settings.areKeysBehind()) return;
    const answer = withoutUnreadableKeys(await this.#pull(signal), options);
    // The answer may hold garbage, too, whose deleted targets would seem to be yet to come.
    await this.#store.collectGarbage();
    signal.throwIfAborted();
    markNewProxyLoginsAsUnsent(this.#store as Store, options);
    await this.#save(answer, options, signal);
    markSyncKeyCollectionsAsUpdateFailed(this.#store as Store, answer, options);
    await this.#settings.setKeysCaughtUp();
  }

  async #exchange(options: SyncOptions, signal: AbortSignal): Promise<SyncAnswer> {
    let answer = await this.#pushOrRepair(options, signal);
    // Teammates may edit a record as fast as this device merges it. What is left then waits for the next sync.
    for (let round = 1; (answer.newer_sets || answer.is_put_back) && round < MERGE_ROUNDS; round++) {
      answer = await this.#pushOrRepair(options, signal, answer.is_put_back);
    }
    // A record may have been moved to a vault whose key is lost: the service still has it where it lay.
    const stuck = this.#records.findChangesWithoutKey(options);
    if (stuck) {
      await this.#save(await this.#pull(signal), options, signal, stuck);
      this.#records.giveUp(stuck);
    }
    return answer;
  }

  async #pushOrRepair(options: SyncOptions, signal: AbortSignal, names_lost?: boolean): Promise<SyncAnswer> {
    try {
      return await this.#push(options, signal, names_lost);
    } catch (error) {
      if (!(error instanceof HttpError) || error.status !== 400) throw error;
      await this.#save(await this.#pull(signal), options, signal);
      // The repair deletes what this gives back to records whose move is refused.
      await this.#store.collectGarbage();
      await this.#store.repairCollections();
      return this.#push(options, signal, true);
    }
  }

  async #push(options: SyncOptions, signal: AbortSignal, names_lost = false): Promise<SyncAnswer> {
    if (this.#records.wouldDropRecords(options)) {
      // Any answer tells whether it is only the service that has lost their vault.
      const answer = await this.#pull(signal, this.#latest);
      if (answer.is_put_back) await this.#save(answer, options, signal);
    }
    signal.throwIfAborted();
    const fixed = attempt(() => this.#records.tryFixCollectionsAfterPermissionDowngrade(options));
    if (!fixed.ok) {
      logger.exception("Cannot fix collections after team member permission downgrade", fixed.error);
    }
    await this.#store.collectGarbage();
    const push = this.#records.buildPushData(options);
    const answer = push
      ? await this.#send(
          { ...push.body, ...this.#latest, names_lost: names_lost || push.names_lost },
          options,
          signal,
        )
      : await this.#pull(signal, this.#latest);
    await this.#save(answer, options, signal, push?.sent);
    return answer;
  }

  #send(
    body: Parameters<CloudApi["sync"]>[0],
    options: SyncOptions,
    signal: AbortSignal,
  ): Promise<SyncAnswer> {
    signal.throwIfAborted();
    if (!options.useWebSocketSync) return this.#api.sync(body, signal);
    return this.#api.wsSync(body, signal, (sets) => {
      if (signal.aborted) return;
      this.#records.gotSyncData(sets, options);
    });
  }

  /** Gets all records, or what has changed since the latest answer. */
  async #pull(
    signal: AbortSignal,
    since: Partial<LatestAnswer> = { last_answer: this.#latest.last_answer },
  ): Promise<SyncAnswer> {
    signal.throwIfAborted();
    return this.#api.getDataSync(since, signal);
  }

  get #latest(): LatestAnswer {
    const last_synced = toBackendTimeFormat(new Date(this.#settings.getDeprecatedLastSync() ?? EPOCH));
    return { last_synced, last_answer: this.#settings.getLastAnswer() ?? "" };
  }

  async #save(
    answer: SyncAnswer,
    options: SyncOptions,
    signal: AbortSignal,
    sent?: SentRecords,
  ): Promise<void> {
    signal.throwIfAborted();
    await this.gotBulkData(answer, options, sent);
  }
}
