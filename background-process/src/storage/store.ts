import type { ImportCounts } from "#shared/import/import-counts.ts";
import type { RawEntities } from "#shared/import/raw-entities.ts";
import { invariant } from "#shared/invariant.ts";
import { logger } from "#shared/logger/logger.ts";
import type { Group } from "#shared/records/group.ts";
import { isNonNullable } from "#shared/records/non-nullable.ts";
import { SshConfigHostChain } from "#shared/records/ssh-config-host-chain.ts";
import { vaultKeyOf } from "#shared/records/vault.ts";
import { attempt, attemptAsync, isErr } from "#shared/result.ts";
import type { Cryptor } from "../encryption/cryptor.ts";
import { HistoryRepository } from "../history/history-repository.ts";
import { HistoryService } from "../history/history-service.ts";
import type { SessionLogCleaner } from "../history/session-log-cleaner.ts";
import type { KeyloomRepository } from "../keyloom/keyloom-repository.ts";
import { DatabaseMetadataRepository } from "./local-tables/database-metadata-repository.ts";
import { HistoryCommandRepository } from "./local-tables/history-command-repository.ts";
import { InAppMessageRepository } from "./local-tables/in-app-message-repository.ts";
import { PersonalDeviceKeyPairRepository } from "./local-tables/personal-device-key-pair-repository.ts";
import {
  TeamInviteRepository,
  TeamMemberAvatarRepository,
  TeamMemberRepository,
} from "./local-tables/team-repositories.ts";
import { releaseFromOtherVaults } from "./merging/save-answer.ts";
import { renewMarks, startAnew } from "./merging/send-again.ts";
import { RecordStore } from "./record-store.ts";
import { repairCollections } from "./relations/repair.ts";
import { syncedCollectionNames } from "./schema/collection-definitions.ts";
import { migrateToCredentialsMode } from "./schema/credentials-mode-migration.ts";
import { migrateCollections } from "./schema/migrations.ts";
import {
  type ImportAdapter,
  ImportErasedError,
  type ImportedEntity,
  type StoreParts,
} from "./store-parts.ts";

const garbageCollections = [
  "taghosts",
  "pf_rules",
  "host_chains",
  "host_snippets",
  "ssh_certificates",
  "ssh_config_identities",
  "ssh_config_identities_shared",
  "telnet_config_identities",
  "telnet_config_identities_shared",
] as const;

/** Everything that the background process stores for the user. It is opened, encrypted and cleared as a whole. */
export class Store<SyncApiService = unknown> extends RecordStore {
  readonly historyRepository = new HistoryRepository(this.database);
  readonly historyService: HistoryService;
  readonly databaseMetadataRepository = new DatabaseMetadataRepository(this.database);
  readonly historyCommandRepository = new HistoryCommandRepository(this.database);
  readonly inAppMessageRepository = new InAppMessageRepository(this.database);
  readonly personalDeviceKeyPairRepository = new PersonalDeviceKeyPairRepository(this.database);
  readonly teamMemberAvatarRepository = new TeamMemberAvatarRepository(this.database);
  readonly teamMemberRepository = new TeamMemberRepository(this.database);
  readonly teamInviteRepository = new TeamInviteRepository(this.database);
  readonly keyloomRepository: KeyloomRepository | undefined;
  readonly #smallDatabases = [
    this.historyCommandRepository,
    this.inAppMessageRepository,
    this.personalDeviceKeyPairRepository,
    this.teamMemberAvatarRepository,
    this.teamMemberRepository,
    this.teamInviteRepository,
  ];
  readonly #parts: StoreParts<SyncApiService>;
  #syncApiService: SyncApiService | undefined;
  #cryptor: Cryptor | undefined;
  #timesCleared = 0;

  constructor(parts: StoreParts<SyncApiService>, sessionLogCleaner: SessionLogCleaner) {
    super(parts.databasePath);
    this.#parts = parts;
    this.keyloomRepository = parts.makeKeyloomRepository?.(this.database);
    this.historyService = new HistoryService(this.historyRepository, sessionLogCleaner, {
      sshKey: this.sshKeysRepository,
      identity: this.identitiesRepository,
      host: this.hostsRepository,
    });
  }

  protected override get interactionDates() {
    return this.historyRepository;
  }

  get #localDatabases() {
    return [this.historyRepository, ...this.#smallDatabases, this.keyloomRepository].filter(isNonNullable);
  }

  get #sealedDatabases() {
    const { historyRepository, personalDeviceKeyPairRepository, teamMemberRepository, teamInviteRepository } =
      this;
    return [
      historyRepository,
      personalDeviceKeyPairRepository,
      teamMemberRepository,
      teamInviteRepository,
      this.historyCommandRepository,
      this.keyloomRepository,
    ].filter(isNonNullable);
  }

  /** Builds push data from the collections and saves sync responses to them. */
  get syncApiService(): SyncApiService {
    this.#syncApiService ??= this.#parts.makeSyncApiService?.(this);
    invariant(this.#syncApiService);
    return this.#syncApiService;
  }

  /** Opens the store without a key: nothing is read, and nothing that needs a key is changed. */
  async init(): Promise<void> {
    this.#cryptor = undefined;
    await this.databaseMetadataRepository.init();
    await this.migrateCollections();
    this.database.transaction(() => {
      for (const collection of this.cs) collection.initializeStorage();
    });
    for (const database of this.#localDatabases) await database.init();
    await this.migrateCollectionsAfterInit();
  }

  /** Opens and loads everything. With the wrong cryptor it fails with a `CryptoError` before changing anything. */
  async initWithCryptor(cryptor: Cryptor): Promise<void> {
    await this.databaseMetadataRepository.init();
    this.databaseMetadataRepository.checkCryptor(cryptor);
    await this.migrateCollections(cryptor);
    this.database.transaction(() => {
      for (const collection of this.cs) collection.initializeStorage(cryptor);
    });
    this.#renewMarks();
    logger.info("init store success");
    for (const database of this.#localDatabases) await database.init();
    for (const database of this.#sealedDatabases) database.setCryptor(cryptor);
    this.#cryptor = cryptor;
    await this.historyService.cleanUpSessionLogFilesLocally();
    await this.change(() => this.workspaceTemplatesRepository.cleanupInvalidRecords());
    await this.migrateCollectionsAfterInit();
  }

  /** On a full disk, the records are there all the same. The next start tries again. */
  #renewMarks(): void {
    try {
      this.database.transaction(() => {
        for (const name of syncedCollectionNames) renewMarks(this.collections[name]);
      });
    } catch (error) {
      logger.exception("Unsent edits have kept their marks", error);
    }
  }

  async migrateCollections(cryptor?: Cryptor): Promise<void> {
    try {
      migrateCollections(this.database, cryptor);
    } catch (error) {
      logger.exception("Store migrations have failed", error);
      throw error;
    }
  }

  migrateCollectionsAfterInit(): Promise<void> {
    return this.change(() => migrateToCredentialsMode(this.collections));
  }

  /** With `reEncrypt`, all stored data is re-encrypted in one transaction. */
  updateCryptor(cryptor: Cryptor, reEncrypt = false): Promise<void> {
    return this.change(() => {
      invariant(this.#cryptor);
      if (!reEncrypt) this.databaseMetadataRepository.checkCryptor(cryptor);
      for (const collection of this.cs) collection.setCryptor(cryptor, reEncrypt);
      for (const database of this.#sealedDatabases) database.setCryptor(cryptor, reEncrypt);
      if (reEncrypt) this.databaseMetadataRepository.sealCheckText(cryptor);
      this.#cryptor = cryptor;
    });
  }

  collectGarbage(): Promise<void> {
    return this.change(() => {
      for (const name of garbageCollections) this.collections[name].collectGarbage(this.collections);
    });
  }

  /** Repairs the records after a refused push, so that the service accepts the next one. */
  repairCollections(): Promise<void> {
    return this.change(() => {
      repairCollections(this.collections);
      for (const name of syncedCollectionNames) this.collections[name].unanswered.forgetRefused();
    });
  }

  removeSharedLocalData(): Promise<void> {
    return this.change(() => {
      const collections = syncedCollectionNames.map((name) => this.collections[name]);
      for (const { models } of collections)
        for (const model of models) releaseFromOtherVaults(this.collections, model);
      for (const collection of collections) collection.removeSharedData();
    });
  }

  /**
   * Keeps the user's own records for a new account. What a team has shared stays with the team, but one that the user
   * has owned has ended with the former account: the next sync finds its vaults gone and makes the records personal.
   */
  async moveToNewAccount(formerUserId: number, userId: number, ownedTeam: boolean): Promise<void> {
    if (!ownedTeam) await this.removeSharedLocalData();
    await this.change(() => {
      startAnew(this.collections, formerUserId, userId);
      this.historyRepository.startAnew(ownedTeam);
    });
  }

  /** Rewrites the records that are never synced. */
  resaveUnsyncable(): Promise<void> {
    return this.change(() => {
      for (const collection of this.cs) {
        if (collection.definition.nameOfSetInSync) continue;
        for (const model of [...collection.models]) collection.save(model, collection.show(model.attributes));
      }
    });
  }

  /**
   * Empties the store. A part that cannot be emptied is reported and does not stop the rest, but all records must
   * go.
   */
  async clearAll(): Promise<void> {
    logger.info("Store: Clearing all DB data");
    this.#timesCleared++;
    const cleared = this.cs.map((collection) => attempt(() => collection.clearData()));
    const steps = [
      () => this.historyService.clearAllDBHistories(),
      ...this.#smallDatabases.map((database) => () => database.deleteAll()),
      () => this.keyloomRepository?.cleanUpAllData(),
    ];
    for (const step of steps) {
      const outcome = await attemptAsync(step);
      if (!outcome.ok) logger.exception("Store: A database could not be cleared", outcome.error);
    }
    const failed = cleared.find(isErr);
    if (failed) throw failed.error;
    this.databaseMetadataRepository.sealCheckText(this.#cryptor);
  }

  /** The importer reuses a key of the user's own that has the same text. */
  async importEntities(
    entities: RawEntities,
    parentGroup: Group | null,
    results: ImportCounts[] = [],
  ): Promise<ImportCounts & { entities: ImportedEntity[] }> {
    const { makeImporter } = this.#parts;
    invariant(makeImporter);
    const saved: ImportedEntity[] = [];
    // The rest of an import, with its keys and passwords, must not stay behind for the next user.
    const timesClearedAtStart = this.#timesCleared;
    const refuseIfCleared = () => {
      if (this.#timesCleared !== timesClearedAtStart) throw new ImportErasedError();
    };
    const saveWith =
      <Entity extends ImportedEntity>(save: (entity: Entity) => Promise<void>) =>
      async (entity: Entity) => {
        refuseIfCleared();
        await save.call(this, entity);
        saved.push(entity);
      };
    const adapter: ImportAdapter = {
      saveIdentity: saveWith(this.setIdentity),
      saveHost: saveWith(this.setHost),
      saveSshKey: saveWith(this.setSshKey),
      savePortForwardingRule: saveWith(this.setPortForwardingRule),
      saveGroup: saveWith(this.setGroup),
      saveSnippet: saveWith(this.setSnippet),
      saveKnownHost: saveWith(this.setKnownHost),
      saveHostChain: (chain, sshConfig) =>
        this.change(() => {
          refuseIfCleared();
          this.hostChainsRepository.saveChain(new SshConfigHostChain({ ...chain, sshConfig }));
        }),
    };
    const ownKeys = this.getSshKeys().filter((key) => vaultKeyOf(key) === null);
    const keys = new Map(ownKeys.map((key) => [key.private_key.trim(), key]));
    const counts = await makeImporter(keys, adapter).importEntities(entities, parentGroup, results);
    return { ...counts, entities: saved };
  }
}
