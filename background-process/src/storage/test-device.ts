import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { TestContext } from "node:test";
import type { SyncAnswer } from "#shared/cloud/records.ts";
import { HttpError } from "#shared/errors.ts";
import { toBackendTimeFormat } from "#shared/records/server-time.ts";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import type { Session } from "../../../cloud-service/accounts/sessions.ts";
import { CryptoError } from "../encryption/crypto-error.ts";
import type { Cryptor } from "../encryption/cryptor.ts";
import { legacyPasswordCryptor } from "../encryption/legacy-cryptor.ts";
import { LocalCryptoSystem } from "../encryption/local-crypto-system.ts";
import { type EncryptionSchema, SyncCryptor } from "../encryption/sync-cryptor.ts";
import { PersonalV4Cryptor } from "../encryption/vault-cryptors.ts";
import { VaultKeyMap } from "../encryption/vault-key-map.ts";
import { SessionLogCleaner } from "../history/session-log-cleaner.ts";
import { EntitiesImporter } from "../import/entities-importer.ts";
import { type SentRecords, SyncApiService } from "../sync/sync-api-service.ts";
import type { SyncOptions } from "../sync/sync-options.ts";
import { syncedCollectionNames } from "./schema/collection-definitions.ts";
import { Store } from "./store.ts";
import type { MakeImporter } from "./store-parts.ts";
import type { TestCloud } from "./test-cloud.ts";

/** The vault of a team that all test accounts belong to. */
export const TEAM_VAULT = { is_shared: true, encrypted_with: 7 };

const salt = Buffer.alloc(8, 1).toString("base64");
const makeCryptor = () => new PersonalV4Cryptor({ key: LocalCryptoSystem.generateEncryptionKey() });
const accountCryptor = new SyncCryptor(
  legacyPasswordCryptor(salt, salt, "password of the account"),
  makeCryptor(),
  new VaultKeyMap<Cryptor>([[TEAM_VAULT.encrypted_with, makeCryptor()]]),
);

export function syncOptions(schema: EncryptionSchema, changes: Partial<SyncOptions> = {}): SyncOptions {
  return {
    cryptor: accountCryptor,
    personalEncryptionSchema: schema,
    teamEncryptionSchema: schema,
    startedAt: Number.POSITIVE_INFINITY,
    vaultRoles: new VaultKeyMap([[TEAM_VAULT.encrypted_with, "Editor"]]),
    syncKeysAndIdentities: true,
    useWebSocketSync: false,
    ...changes,
  };
}

export interface StoreFolder {
  folder: string;
  logs: string;
  databasePath: string;
}

export function storeFolder(test: Pick<TestContext, "after">): StoreFolder {
  const folder = temporaryFolder(test);
  // Separate from the database's folder, because clearing all data empties it.
  const logs = join(folder, "logs");
  mkdirSync(logs);
  return { folder, logs, databasePath: join(folder, "store", "records.sqlite") };
}

/** Opens a store that is closed with the test. */
export async function openStore(
  test: Pick<TestContext, "after">,
  { databasePath, logs }: StoreFolder,
  cryptor: Cryptor,
): Promise<Store> {
  const makeImporter: MakeImporter = (keys, adapter) => new EntitiesImporter(keys, adapter);
  const store = new Store({ databasePath, makeImporter }, new SessionLogCleaner(logs));
  test.after(() => store.database.close());
  await store.initWithCryptor(cryptor);
  return store;
}

interface Course {
  /** Runs while the response is in flight. */
  meanwhile?: () => Promise<unknown>;
  /** The service accepts the push, but its response never arrives. */
  isAnswerLost?: boolean;
}

/** A device of one account, which synchronises as the program does. */
export class TestDevice {
  readonly store: Store;
  readonly options: SyncOptions;
  readonly #records: SyncApiService;
  readonly #cloud: TestCloud;
  readonly #session: Session;
  #lastSynced = toBackendTimeFormat(new Date(0));

  constructor(name: string, store: Store, cloud: TestCloud, options: SyncOptions) {
    this.store = store;
    this.options = options;
    this.#records = new SyncApiService(store);
    this.#cloud = cloud;
    this.#session = cloud.connect(name);
  }

  static async open(test: Pick<TestContext, "after">, name: string, cloud: TestCloud, options: SyncOptions) {
    const cryptor = new LocalCryptoSystem(LocalCryptoSystem.generateEncryptionKey());
    return new TestDevice(name, await openStore(test, storeFolder(test), cryptor), cloud, options);
  }

  /** Simulates a restart of the program. */
  async restart(): Promise<void> {
    const { store } = this;
    const { cryptor } = store.collections.hosts;
    store.database.close();
    await store.initWithCryptor(cryptor);
  }

  async sync(course: Course = {}): Promise<void> {
    try {
      await this.#exchange(course);
    } catch (error) {
      if (!(error instanceof HttpError) || error.status !== 400) throw error;
      this.pullAll();
      await this.store.repairCollections();
      await this.#exchange({});
    }
  }

  /** Pulls everything, as the program does after an update or a refused push. */
  pullAll(): void {
    this.#save(this.#cloud.pull(this.#session));
  }

  async #exchange({ meanwhile, isAnswerLost }: Course): Promise<void> {
    await this.store.collectGarbage();
    const last_synced = this.#lastSynced;
    const push = this.buildPush();
    const answer = push
      ? this.#cloud.push(this.#session, { ...push.body, last_synced })
      : this.#cloud.pull(this.#session, last_synced);
    await meanwhile?.();
    if (isAnswerLost) return;
    this.#save(answer, push?.sent);
    if (answer.newer_sets) await this.#exchange({});
  }

  buildPush() {
    return this.#records.buildPushData(this.options);
  }

  #save(answer: SyncAnswer, sent?: SentRecords): void {
    this.#records.gotSyncData(answer, this.options, sent);
    this.#lastSynced = answer.now!;
  }
}

/** All synced records as every device must have them, by their server ids. */
export function describeRecords({ collections }: Pick<Store, "collections">) {
  return Object.fromEntries(
    syncedCollectionNames.map((name) => {
      const collection = collections[name];
      const rows = [...collection.models].map(({ attributes }) => withoutLocals(collection.read(attributes)));
      return [name, Object.fromEntries(rows.map((row) => [row.id, row]))];
    }),
  );
}

function withoutLocals(row: Record<string, unknown>): Record<string, unknown> {
  const { local_id: _, status: __, content: ___, ...shared } = row;
  const fields = Object.entries(shared).filter(([, value]) => value !== null && value !== undefined);
  return Object.fromEntries(fields.map(([name, value]) => [name, idsOf(value)]));
}

function idsOf(value: unknown): unknown {
  if (CryptoError.is(value)) throw value;
  if (Array.isArray(value)) return value.map(idsOf);
  return typeof value === "object" && value !== null && "id" in value ? value.id : value;
}
