import { invariant } from "#shared/invariant.ts";
import { CryptorVersion } from "../../encryption/cipher-text.ts";
import { CryptoError, orRaise } from "../../encryption/crypto-error.ts";
import type { Cryptor } from "../../encryption/cryptor.ts";
import type { Database } from "../database/database.ts";
import type { Table } from "../database/table.ts";

interface Metadata {
  key: string;
  timestamp?: number;
  text?: string;
}

const INITIALIZATION_TIMESTAMP = "initialization_timestamp";
const DEVICE_TOKEN = "device_token";
const CHECK_TEXT = "check_text";
const PLAIN_CHECK_TEXT = "This key opens the records of this device.";

/** The store's metadata: when it was created, and which key its records are encrypted with. */
export class DatabaseMetadataRepository {
  #database: Database;
  #table: Table<Metadata> | undefined;

  constructor(database: Database) {
    this.#database = database;
  }

  async init(): Promise<void> {
    const versions = [{ version: 1, tables: { databaseMetadata: "&key" } }];
    this.#table = this.#database.openTables("databaseMetadata", versions)
      .databaseMetadata as object as Table<Metadata>;
  }

  async getInitTimestamp(): Promise<number | null> {
    return this.#opened.get(INITIALIZATION_TIMESTAMP)?.timestamp ?? null;
  }

  async setInitTimestamp(timestamp: number): Promise<void> {
    this.#opened.put({ key: INITIALIZATION_TIMESTAMP, timestamp });
  }

  /**
   * The token under which this database logs in. The service knows new records by device and local id, and in a new
   * database local ids begin anew: under the former token they would overwrite the former records.
   */
  getDeviceToken(): string {
    const { text = crypto.randomUUID() } = this.#opened.get(DEVICE_TOKEN) ?? {};
    this.#opened.put({ key: DEVICE_TOKEN, text });
    return text;
  }

  setDeviceToken(text: string): void {
    this.#opened.put({ key: DEVICE_TOKEN, text });
  }

  /**
   * Fails if the cryptor cannot decrypt the stored data. A new store accepts any cryptor and from then on only that
   * one.
   */
  checkCryptor(cryptor: Cryptor): void {
    if (!this.isSealed) this.sealCheckText(cryptor);
    else if (!this.isSealedWith(cryptor)) {
      throw new CryptoError("The local key does not fit the stored records", CryptorVersion.unknown);
    }
  }

  /** Whether the store holds data that only one key can decrypt. */
  get isSealed(): boolean {
    return this.#opened.get(CHECK_TEXT) !== undefined;
  }

  isSealedWith(cryptor: Cryptor): boolean {
    const { text } = this.#opened.get(CHECK_TEXT) ?? {};
    return text !== undefined && cryptor.decrypt(text) === PLAIN_CHECK_TEXT;
  }

  /** Records that the data is now encrypted with this cryptor. Without a cryptor, the store holds no records. */
  sealCheckText(cryptor: Cryptor | undefined): void {
    if (cryptor) this.#opened.put({ key: CHECK_TEXT, text: orRaise(cryptor.encrypt(PLAIN_CHECK_TEXT)) });
    else this.#opened.delete([CHECK_TEXT]);
  }

  get #opened(): Table<Metadata> {
    invariant(this.#table);
    return this.#table;
  }
}
