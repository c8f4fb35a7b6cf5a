import { EventEmitter } from "node:events";
import { setUserDevices, signedIn, type UserProfile } from "#shared/actions/account.ts";
import type { Action } from "#shared/actions/create-action.ts";
import type { VaultUpdate } from "#shared/actions/team.ts";
import { ApiEndpoints } from "#shared/cloud/api-endpoints.ts";
import type { AccountRecord, SignInAnswer } from "#shared/cloud/records.ts";
import type { VaultList } from "#shared/cloud/team.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { logger } from "#shared/logger/logger.ts";
import { attempt, attemptAsync, err, type Result } from "#shared/result.ts";
import type { SepKeyService } from "#shared/secure-enclave/sep-key-service.ts";
import { setVaultsSupported, sync } from "#shared/state/sync.ts";
import { diffTeamMembers } from "#shared/state/team-members.ts";
import { accountFeatureToggles } from "#shared/state/user.ts";
import { ApiEventNames } from "../api/api-client.ts";
import type { CloudApi } from "../api/cloud-api.ts";
import type { GRPCApi } from "../api/gateway/grpc-api.ts";
import { SrpHandshake } from "../api/gateway/srp-handshake.ts";
import { CloudsController } from "../clouds/clouds-controller.ts";
import { CredentialsStorage } from "../encryption/credentials-storage.ts";
import { KeyManager } from "../encryption/key-manager.ts";
import type { EncryptionSchema } from "../encryption/sync-cryptor.ts";
import { SessionLogCleaner } from "../history/session-log-cleaner.ts";
import { EntitiesImporter } from "../import/entities-importer.ts";
import { releaseHardwareKeys } from "../keyloom/hardware-passkeys.ts";
import { KeyloomRepository } from "../keyloom/keyloom-repository.ts";
import { uploadLogs } from "../session-logs/upload-logs.ts";
import type { Database } from "../storage/database/database.ts";
import type { SettingsCollection, UserSettings } from "../storage/local-tables/settings-collection.ts";
import { Store } from "../storage/store.ts";
import type { MakeImporter, StoreParts } from "../storage/store-parts.ts";
import { hasPersonalKeys } from "../sync/key-sync-catch-up.ts";
import { SyncApiService } from "../sync/sync-api-service.ts";
import { SyncService } from "../sync/sync-service.ts";
import { type AfterLogin, AuthService, getStoredSchema } from "./auth-service.ts";
import { setDeviceToken } from "./device-info.ts";
import { LocalData } from "./local-data.ts";
import { PasswordChanges } from "./password-changes.ts";
import { type SecurityToken, SecurityTokenCache } from "./security-token-cache.ts";
import { userProfileFromSettings } from "./user-profile.ts";

interface ApiFacadeParts {
  api: CloudApi;
  gRPCApi: GRPCApi;
  settings: SettingsCollection;
  storeParts: Omit<StoreParts<SyncApiService>, "makeSyncApiService" | "makeImporter">;
  sessionLogsPath: string;
  /** Biometric keys, which are stored in this device's hardware. */
  sepKeys: Pick<SepKeyService, "removeKey">;
  dispatch(action: Action): unknown;
}

type FacadeEvents = Record<"BLOCK_ACCESS" | "UNAUTHORIZED_401" | "FORBIDDEN_403", []>;

interface RestoredUser {
  isRestored: boolean;
  /** True for a user who works without an account. */
  isFreeUser: boolean;
}

/** How long a logout waits for the service to acknowledge it. */
const FAREWELL_MS = 3000;

/** The background process's single entry point to the account and its data. */
export class ApiFacade extends EventEmitter<FacadeEvents> {
  readonly api: CloudApi;
  readonly gRPCApi: GRPCApi;
  readonly settings: SettingsCollection;
  readonly credentialsStorage = new CredentialsStorage();
  readonly syncKeyManager: KeyManager;
  readonly store: Store<SyncApiService>;
  readonly synchronization: SyncService;
  readonly cloudsController: CloudsController;
  readonly auth: AuthService;
  readonly securityTokenCache: SecurityTokenCache;
  readonly localData: LocalData;
  readonly passwordChanges: PasswordChanges;
  readonly dispatch: ApiFacadeParts["dispatch"];
  readonly sepKeys: ApiFacadeParts["sepKeys"];
  /** Syncs wait for this, so that no record is encrypted with keys that are being replaced. */
  #accountChange: Promise<unknown> = Promise.resolve();
  #historySync: Promise<unknown> = Promise.resolve();
  #uploads: Promise<unknown> = Promise.resolve();

  constructor(parts: ApiFacadeParts) {
    super();
    const { api, gRPCApi, settings, storeParts, sessionLogsPath, dispatch } = parts;
    this.sepKeys = parts.sepKeys;
    this.api = api;
    this.gRPCApi = gRPCApi;
    this.settings = settings;
    this.dispatch = dispatch;
    const { credentialsStorage } = this;
    this.syncKeyManager = new KeyManager(api, credentialsStorage, dispatch);
    const makeSyncApiService = (store: Store<SyncApiService>) => new SyncApiService(store as Store);
    const makeImporter: MakeImporter = (keys, adapter) => new EntitiesImporter(keys, adapter);
    const makeKeyloomRepository = (database: Database) =>
      new KeyloomRepository(database, (passkeys) => releaseHardwareKeys(passkeys, this.sepKeys));
    this.store = new Store(
      { ...storeParts, makeSyncApiService, makeKeyloomRepository, makeImporter },
      new SessionLogCleaner(sessionLogsPath),
    );
    this.synchronization = new SyncService(api, settings, this.store, this.syncKeyManager);
    this.cloudsController = new CloudsController(this.store, dispatch, () => api.sessionSignal);
    const keyManager = this.syncKeyManager;
    const { databaseMetadataRepository: metadata } = this.store;
    this.auth = new AuthService({
      api,
      gRPCApi,
      settings,
      metadata,
      credentialsStorage,
      keyManager,
      dispatch,
    });
    this.securityTokenCache = new SecurityTokenCache({
      retrieveToken: (password) => this.getSecurityToken(password),
      getSessionKey: () => api.api_token,
    });
    this.localData = new LocalData(this.store as Store, settings, credentialsStorage);
    this.passwordChanges = new PasswordChanges(this);

    api.on(ApiEventNames.UNAUTHORIZED, () => {
      // A new password ends the former session a moment before this device gets the next one.
      const { api_token } = api;
      const isOver = () => this.auth.authorized && api.api_token === api_token;
      void this.#accountChange.then(() => isOver() && this.emit("UNAUTHORIZED_401"));
    });
    // A 403 triggers a profile refresh. If the refresh gets a 403 too, it must not trigger another.
    api.on(
      ApiEventNames.FORBIDDEN,
      (path) => path !== ApiEndpoints.bulkAccount && this.emit("FORBIDDEN_403"),
    );
    api.on(ApiEventNames.BLOCK_ACCESS, () => this.emit("BLOCK_ACCESS"));
  }

  /** Opens the stored records. Fails while this device's key is unavailable. */
  async init({ isProgramStart }: { isProgramStart: boolean }): Promise<void> {
    await this.localData.open();
    const { historyRepository } = this.store;
    if (isProgramStart) historyRepository.deactivateAllHistoryElements();
    else historyRepository.adoptOpenHistoryElements();
    this.store.syncApiService.removeUnsyncedDeleteFailedData();
    const hasNoTeam = this.settings.getDeprecatedUserTeamStatus().isTeam === false;
    if (hasNoTeam && !this.store.syncApiService.hasUnsyncedSharedEntities()) {
      logger.info("ApiFacade: User is not a team member, removing shared local data");
      await this.store.removeSharedLocalData();
    }
  }

  isLoggedOut(): boolean {
    return !this.auth.authorized;
  }

  async tryToRestoreUser(userId: number | undefined): Promise<RestoredUser> {
    logger.info("ApiFacade: Restoring the user");
    if (!this.settings.getDeprecatedUserStr()) {
      logger.info("ApiFacade: Restored a free user");
      return { isRestored: true, isFreeUser: true };
    }
    const status = this.credentialsStorage.passwordRememberStatus();
    if (status === "not-remembered") {
      logger.info("User is not remembered, skip restoring");
      return { isRestored: false, isFreeUser: false };
    }
    this.auth.updateApiCredentials(this.credentialsStorage.getApiKey());
    if (status === "remembered-without-sharing" && userId) {
      logger.info("Restored a remembered user with disabled sharing");
      this.dispatch(setVaultsSupported(await this.synchronization.areVaultsSupported(userId)));
    } else {
      logger.info("Restored a remembered user");
    }
    return { isRestored: true, isFreeUser: false };
  }

  async afterLogin(login: AfterLogin & { shouldSkipSyncAfterSignIn?: boolean }): Promise<void> {
    try {
      await this.#forgetOtherUser(login.response);
      const { user } = await this.auth.afterLogin(login);
      this.signedIn({ shouldSkipSync: login.shouldSkipSyncAfterSignIn });
      this.dispatch(setVaultsSupported(await this.synchronization.areVaultsSupported(user.account.user_id)));
      logger.info("Signed in a logged in user");
    } catch (error) {
      logger.info("User has failed to login");
      this.auth.resetApiCredentials();
      this.credentialsStorage.deleteAllCredentials();
      this.dispatch(userProfileFromSettings(this.settings));
      throw error;
    }
  }

  /** Announces the sign-in without waiting for the work that follows it. */
  signedIn({ isRestored = false, shouldSkipSync = false }): void {
    this.dispatch(signedIn({ isRestored }));
    void this.api.getDevices().then(
      (devices) => this.dispatch(setUserDevices(devices)),
      () => {},
    );
    if (!shouldSkipSync) this.dispatch(sync.request("does-not-block-ui"));
  }

  /** Erases the account from this device, and keeps running operations from writing any of it back. */
  async logout(): Promise<void> {
    this.api.endSession();
    // A running account change would otherwise store the keys of a new password after the logout.
    await this.#accountChange;
    const { api_token: token } = this.api;
    this.securityTokenCache.clearSessionState();
    const farewell = this.auth.authorized ? attemptAsync(() => this.api.logout(token)) : undefined;
    await this.#clearData();
    await this.auth.logout();
    this.#compactDatabase();
    await Promise.race([farewell, new Promise((resolve) => setTimeout(resolve, FAREWELL_MS).unref())]);
  }

  /** Erases everything that was encrypted with a lost key, and keeps only whose device this is. */
  async removeUnreadableData(newDeviceToken: string): Promise<void> {
    this.credentialsStorage.deleteAllCredentials();
    LocalStorage.removeDeprecatedLocalhost();
    await this.settings.setDeprecatedLastSync(undefined);
    await this.store.init();
    await this.#clearData();
    this.store.databaseMetadataRepository.setDeviceToken(newDeviceToken);
    setDeviceToken(newDeviceToken);
    this.#compactDatabase();
  }

  async getSecurityToken(password: string): Promise<SecurityToken> {
    return this.auth.getSecurityToken(password, getStoredSchema());
  }

  /** The salt and verifier with which the service will check a new password. */
  async getSrpSpecs(password: string): Promise<{ srp_salt: string; verifier: string }> {
    const { identifier, salt } = await this.api.getSrpSalt();
    const { verifier } = await new SrpHandshake().generateVerifier({ identifier, salt, password });
    return { srp_salt: salt, verifier };
  }

  /** Resolves to the account-wide settings that have changed. */
  async sync(profile: UserProfile, changes?: Partial<UserSettings>, startedAt = Date.now()) {
    await this.#accountChange;
    return this.synchronization.sync(profile, changes, startedAt);
  }

  /** Sends every record again. */
  async syncAllData(profile: UserProfile, changes?: Partial<UserSettings>, startedAt = Date.now()) {
    await this.#accountChange;
    const userId = profile.account.user_id;
    if (this.isLoggedOut() || !userId) return undefined;
    const vaultKeyIds = await this.getAccessibleVaultKeyIds(profile);
    if (!vaultKeyIds) return undefined;
    // Keys that are behind would go out later as if they had been edited here.
    const syncKeysAndIdentities = !this.settings.areKeysBehind();
    this.store.syncApiService.markAllSyncableCollectionsAsUpdateFailed({
      vaultKeyIds,
      syncKeysAndIdentities,
    });
    return this.synchronization.sync(profile, changes, startedAt);
  }

  syncHistory(profile: UserProfile): Promise<void> {
    return this.#inHistoryTurn(() => this.synchronization.syncHistory(profile));
  }

  /** Sends the changed bookmarks. What cannot be sent now goes with the next history sync. */
  async syncBookmarks(profile: UserProfile): Promise<void> {
    if (!this.isLoggedOut()) await this.#inHistoryTurn(() => this.synchronization.syncBookmarks(profile));
  }

  /** See `uploadLogs`. One pass at a time, or two would send the same parts. */
  uploadSessionLogs(profile: UserProfile): Promise<number[] | undefined> {
    const pass = this.#uploads.then(() => uploadLogs(this, profile));
    this.#uploads = pass.catch(() => {});
    return pass;
  }

  /** One at a time, because two runs would upload the same connections, or store an older comment over a newer one. */
  #inHistoryTurn(work: () => Promise<void>): Promise<void> {
    const running = this.#historySync.then(() => this.#accountChange).then(work);
    this.#historySync = running.catch(() => {});
    return running;
  }

  /** Resolves to undefined while the keys of the user's vaults are unavailable. */
  async getAccessibleVaultKeyIds(profile: UserProfile): Promise<Set<number | null> | undefined> {
    const vaults = await this.synchronization.getVaultRoles(profile);
    if (vaults?.status === "unknown state") throw vaults.reason;
    return vaults && "roles" in vaults ? new Set(vaults.roles?.keys()) : undefined;
  }

  async tryFixSharingSetup(userId: number, password: string, schema: EncryptionSchema): Promise<void> {
    logger.info("User tries to enable sharing");
    if (this.isLoggedOut()) return;
    await this.auth.validatePassword(userId, password, schema);
    await this.localData.tryToMigrateToLocalCryptoSystem(this.syncKeyManager.rnCryptorForMigration());
    this.dispatch(setVaultsSupported(await this.synchronization.areVaultsSupported(userId)));
    this.dispatch(sync.request("does-not-block-ui"));
  }

  /** Migrates the account to the newer encryption, after pending changes have been sent with the older one. */
  migrateToNewCrypto(
    profile: AccountRecord,
    srp: { security_token: string; verifier: string; salt: string },
    changes?: Partial<UserSettings>,
  ): Promise<UserSettings | undefined> {
    return this.changeAccount(async () => {
      const result = await this.synchronization.sync(profile, changes);
      await this.api.migrateToSRP(srp);
      return result?.settingsChanges;
    });
  }

  /** Holds back all other syncs until the work is done. */
  changeAccount<Result>(work: () => Promise<Result>): Promise<Result> {
    const change = this.#accountChange.then(work);
    this.#accountChange = change.catch(() => {});
    return change;
  }

  async convertUserAccountToTeamType({ userId }: { userId: number }): Promise<void> {
    const { isOwner } = this.settings.getDeprecatedUserTeamStatus();
    await this.syncKeyManager.convertUserAccountToTeamType(userId, isOwner === true);
  }

  async updateVault(vault: VaultUpdate): Promise<Result<VaultList>> {
    const { vaultId, vaultName: name, teamOwnerId, newVaultMembers, originalVaultMembers } = vault;
    const changes = diffTeamMembers(originalVaultMembers, newVaultMembers, teamOwnerId);
    if (!changes.ok) return err(new Error("Failed to build members diff"));
    const { addedMembers, updatedMembers, deletedMembers } = changes.value;
    const keys =
      addedMembers.length > 0
        ? await this.syncKeyManager.obtainIssuedVaultKeys({
            teamOwnerId,
            vaultId,
            newVaultMembers: addedMembers,
          })
        : { ok: [], err: [] };
    if (keys.err.length > 0) return err(keys.err[0]);
    const body = {
      name,
      change_participants: updatedMembers.map(({ id, role }) => ({ id: id!, role })),
      create_participant_keys: keys.ok,
      ...(deletedMembers.length > 0 && {
        delete_participants: deletedMembers.map(({ id }) => ({ id: id! })),
      }),
    };
    return attemptAsync(() => this.api.updateVault(vaultId, { vault: body }));
  }

  /**
   * Whether the device's records are of an account that was reset, and this is the new one of the same address. An
   * account that still exists has another address by now, and somebody else may have got its former one.
   */
  async isSuccessorOfStoredUser({ bulk_account: { account } }: SignInAnswer): Promise<boolean> {
    const [storedId, address] = [this.settings.getDeprecatedUserId(), this.settings.getDeprecatedUserStr()];
    const isSameAddress = account.email.toLowerCase() === address?.toLowerCase();
    if (!storedId || storedId === account.user_id || !isSameAddress) return false;
    return this.api.isAccountRemoved(storedId);
  }

  /** Erases the local records if they belong to a different account than the one that is signing in. */
  async #forgetOtherUser(answer: SignInAnswer): Promise<void> {
    const storedId = this.settings.getDeprecatedUserId();
    if (!storedId || storedId === answer.bulk_account.account.user_id) return;
    if (await this.isSuccessorOfStoredUser(answer)) {
      // After a reset, this device may hold the only copy.
      this.synchronization.abort();
      const settings = this.settings.getSettings();
      // Their time comes from the former account, perhaps by another service's clock. Without it, the new account's settings win.
      if (settings) await this.settings.setSettings({ ...settings, updated_at: undefined });
      if (settings?.synchronize_key === false) await this.#keepKeysHere(answer.bulk_account);
      LocalStorage.removeItem("last_sync_version");
      const { isOwner } = this.settings.getDeprecatedUserTeamStatus();
      const { user_id: userId } = answer.bulk_account.account;
      await this.store.moveToNewAccount(storedId, userId, isOwner === true);
      await this.settings.setDeprecatedLastSync(undefined);
      // The records are the new account's from now on, even if the rest of the log-in fails and the user goes back.
      return this.settings.setDeprecatedUserId(userId);
    }
    await this.#clearData();
    await this.settings.clearData();
    await this.settings.generateData();
    this.#compactDatabase();
  }

  /** A new account syncs keys, and the first sync would send those that the user has kept on this device. */
  async #keepKeysHere(profile: AccountRecord): Promise<void> {
    const settings = await this.api.getSettings();
    if (!settings.synchronize_key) return;
    // In the older encryption, a new password makes the keys unreadable that the device which sets it does not have.
    const canDiffer = accountFeatureToggles(profile).encryption_schema === "v5";
    // The service keeps its records to itself while a team waits for the user's second factor.
    const records = canDiffer ? await attemptAsync(() => this.api.getDataSync({})) : undefined;
    // If other devices of the user already sync their keys, only this one stops.
    if (records && (!records.ok || hasPersonalKeys(records.value))) await this.settings.setKeysHeldBack(true);
    else await this.api.updateSettings({ ...settings, synchronize_key: false });
  }

  async #clearData(): Promise<void> {
    this.synchronization.abort();
    LocalStorage.removeItem("last_sync_version");
    await this.store.clearAll();
  }

  /** Without this, deleted records could still be read from the database file. */
  #compactDatabase(): void {
    const compacted = attempt(() => {
      const { connection } = this.store.database;
      connection.exec("VACUUM");
      connection.exec("PRAGMA wal_checkpoint(TRUNCATE)");
    });
    if (!compacted.ok) logger.exception("The database could not be compacted", compacted.error);
  }
}
