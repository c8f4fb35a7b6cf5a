import { relationText } from "#shared/records/relations.ts";
import { DEFAULT_TEAM_VAULT_KEY, type VaultConfig, vaultKeyOf } from "#shared/records/vault.ts";
import { CryptoError } from "../encryption/crypto-error.ts";
import { doubleEncryptionDetector } from "../encryption/double-encryption-detector.ts";
import type { SyncOptions } from "../sync/sync-options.ts";
import type { CollectionDefinition } from "./collections.ts";
import { isUnseen, mapReferences } from "./reference.ts";
import type { Collections, SyncCollection } from "./sync-collection.ts";
import type { Fields, SyncModel } from "./sync-model.ts";

/** A record as it is sent: sealed for the server, with the server's ids where it names others. */
export type PushRecord = Record<string, unknown>;

const CONTENT_VERSION = 1;

/** Seals a readable record for the server. Raises a `CryptoError` when there is no key for its vault. */
export function toPushRecord(
  model: SyncModel,
  plain: Fields,
  options: SyncOptions,
  collections: Collections,
): PushRecord | CryptoError {
  const collection = model.collection as SyncCollection;
  const vault = {
    is_shared: Boolean(plain.is_shared),
    encrypted_with: (plain.encrypted_with as number) ?? null,
  };
  const isPersonal = vaultKeyOf(vault) === null;
  const schema = isPersonal ? options.personalEncryptionSchema : options.teamEncryptionSchema;
  doubleEncryptionDetector.detectRecord(model, plain, "encrypt/backend", schema ?? undefined);
  const sealed =
    schema === "v5"
      ? sealWhole(plain, vault, collection.definition, options)
      : sealFields(plain, vault, collection.definition, options);
  if (CryptoError.is(sealed)) {
    const { id = null, local_id } = model.attributes;
    const { message } = sealed;
    return sealed.withContext({ kind: model.entityName, id, local_id, message, operation: "encrypt" });
  }
  // The key says which vault it is; only the default team vault may have none yet.
  const key = vaultKeyOf(vault);
  const vaultFields = key === null || key === DEFAULT_TEAM_VAULT_KEY ? vault : { encrypted_with: key };
  const record: PushRecord = { ...sealed, ...vaultFields, ...relationIds(model, options, collections) };
  // Without its identity, which stays here, the record leaves the one alone that other devices have given it.
  if (collection.name === "proxies" && isPersonal && !options.syncKeysAndIdentities) delete record.identity;
  return record;
}

/** Schema v5: one sealed text holds everything but ids, vault and relations. */
function sealWhole(
  plain: Fields,
  vault: VaultConfig,
  definition: CollectionDefinition,
  { cryptor }: SyncOptions,
): PushRecord | CryptoError {
  const { cryptoFields = [], sodiumCryptoFields = [], plainFields = [], commonFields = [] } = definition;
  // What other devices have written into the content, and this program does not know, goes back with it.
  const content = {
    version: CONTENT_VERSION,
    ...(plain.content as Fields | undefined),
    ...pick(plain, [...cryptoFields, ...sodiumCryptoFields, ...plainFields]),
  };
  const sealed = cryptor.encryptV5(JSON.stringify(content), vault);
  if (CryptoError.is(sealed)) return sealed;
  const idField = plain.id ? "id" : "local_id";
  return { ...pick(plain, [idField, "updated_at", ...commonFields]), content: sealed };
}

/** Schema v3: every secret field is sealed alone, and the others are in clear. */
function sealFields(
  plain: Fields,
  vault: VaultConfig,
  { cryptoFields = [], localRelations = {} }: CollectionDefinition,
  { cryptor }: SyncOptions,
): PushRecord | CryptoError {
  const { content: _, status: __, is_shared: ___, ...record }: PushRecord = plain;
  if (record.id) delete record.local_id;
  for (const field in localRelations) delete record[field];
  for (const field of cryptoFields) {
    if (typeof record[field] !== "string") continue;
    const sealed = cryptor.encryptV3(record[field], vault);
    if (CryptoError.is(sealed)) return sealed;
    record[field] = sealed;
  }
  return record;
}

function relationIds(
  { collection, attributes }: SyncModel,
  options: SyncOptions,
  collections: Collections,
): Fields {
  const ids: PushRecord = {};
  for (const [relation, into] of (collection as SyncCollection).syncedRelations) {
    const targets = collections[into];
    ids[relation] = mapReferences(attributes[relation], (reference) => {
      const target = targets.findById(reference)?.attributes;
      // What has not come yet is known to the server alone. A jump host that is not on this device must stay in its
      // chain in any case, or connections would go around it.
      if (!target) return isUnseen(reference) || Array.isArray(attributes[relation]) ? reference.id : null;
      if (target.id) return target.id;
      return targets.shouldSyncRaw(target, options)
        ? relationText(targets.nameOfSetInSync, target.local_id)
        : null;
    });
  }
  return ids;
}

function pick(record: Fields, names: readonly string[]): PushRecord {
  return Object.fromEntries(names.filter((name) => name in record).map((name) => [name, record[name]]));
}
