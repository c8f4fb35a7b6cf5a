import { type Database, databaseAt } from "../database/database.ts";
import {
  type CollectionName,
  collectionNames,
  syncedCollectionNames,
} from "../schema/collection-definitions.ts";
import { RecordCollection } from "./record-collection.ts";
import { type Collections, SyncCollection } from "./sync-collection.ts";

/** The collections of one database file. */
export class RecordDatabase {
  readonly database: Database;
  readonly collections: Collections;
  /** All collections, those that stay on the device included. */
  readonly cs: readonly RecordCollection[];

  constructor(databasePath: string) {
    this.database = databaseAt(databasePath);
    this.collections = Object.fromEntries(
      collectionNames.map((name) => [name, this.#createCollection(name)]),
    ) as object as Collections;
    this.cs = Object.values(this.collections);
  }

  #createCollection(name: CollectionName): RecordCollection {
    const syncedName = syncedCollectionNames.find((synced) => synced === name);
    return syncedName
      ? new SyncCollection(syncedName, this.database)
      : new RecordCollection(name, this.database);
  }
}
