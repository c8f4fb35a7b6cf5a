import { orRaise } from "../../encryption/crypto-error.ts";
import type { Cryptor } from "../../encryption/cryptor.ts";
import type { Collections, SyncCollection } from "../collections/sync-collection.ts";
import type { SyncModel } from "../collections/sync-model.ts";
import type { KeySync } from "../merging/key-sync.ts";
import { isUnseen, mapReferences } from "../relations/reference.ts";
import type { PushRecord } from "./push-record.ts";

/**
 * A personal record as it is sent with a password change, with its secret fields encrypted by the new keys. Throws
 * the `CryptoError` of a value that cannot be decrypted or encrypted, because the service would erase that value.
 */
export function getForChangePassword(
  model: SyncModel,
  cryptor: Cryptor,
  collections: Collections,
  options: KeySync,
): PushRecord {
  const collection = model.collection as SyncCollection;
  const { ssh_config } = model.attributes;
  const record = reseal(model, cryptor, collections, options);
  // SSH settings are sent within the host or group that has them.
  const settings =
    collection.name === "hosts" || collection.name === "groups"
      ? collections.ssh_configs.findById(ssh_config as null)
      : undefined;
  if (settings) record.ssh_config = reseal(settings, cryptor, collections, options);
  return { ...record, set_name: collection.nameOfSetInSync };
}

function reseal(
  model: SyncModel,
  cryptor: Cryptor,
  collections: Collections,
  { syncKeysAndIdentities }: KeySync,
): PushRecord {
  const { definition, syncedRelations } = model.collection as SyncCollection;
  const {
    content: _,
    local_id: __,
    status: ___,
    edit: ____,
    ...record
  }: PushRecord = orRaise(model.collection.readWhole(model.attributes));
  for (const field in definition.localRelations) delete record[field];
  for (const field of definition.cryptoFields) {
    if (typeof record[field] === "string") record[field] = orRaise(cryptor.encrypt(record[field]));
  }
  for (const [relation, into] of syncedRelations) {
    // Without key sync each device has its own identities. Omitting the field lets the others keep theirs.
    if (!syncKeysAndIdentities && collections[into].definition.followsKeySync) delete record[relation];
    else {
      record[relation] = mapReferences(record[relation], (reference) => {
        const target = isUnseen(reference) ? reference : collections[into].findById(reference)?.attributes;
        return target?.id ? { id: target.id } : null;
      });
    }
  }
  return record;
}
