import { relationText } from "#shared/records/relations.ts";
import { DEFAULT_TEAM_VAULT_KEY, type VaultConfig, vaultKeyOf } from "#shared/records/vault.ts";
import { CryptoError } from "../../encryption/crypto-error.ts";
import { doubleEncryptionDetector } from "../../encryption/double-encryption-detector.ts";
import type { SyncOptions } from "../../sync/sync-options.ts";
import type { Collections, SyncCollection } from "../collections/sync-collection.ts";
import type { Fields, SyncModel } from "../collections/sync-model.ts";
import { editTimesOf, toSealedEdit } from "../merging/edit-times.ts";
import { leavesLoginOut } from "../merging/key-sync.ts";
import { isUnseen, mapReferences } from "../relations/reference.ts";
import type { CollectionDefinition } from "../schema/collection-definitions.ts";

/** A record as it is sent: encrypted for the service, with server ids in its references. */
export type PushRecord = Record<string, unknown>;

const CONTENT_VERSION = 1;

/** Encrypts a record for the service. Throws a `CryptoError` when there is no key for its vault. */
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
  doubleEncryptionDetector.detectRecord(model, plain, "encrypt/backend", schema);
  const { edit } = model.attributes;
  const edited = editTimesOf(model.attributes);
  const content = {
    ...Object(plain.content),
    ...(edit && edited.times && { edit: toSealedEdit(edited, edit.mark) }),
  };
  const sealed =
    schema === "v5"
      ? sealWhole({ ...plain, content }, vault, collection.definition, options)
      : sealFields(plain, vault, collection.definition, options);
  if (CryptoError.is(sealed)) {
    const { id = null, local_id } = model.attributes;
    const { message } = sealed;
    return sealed.withContext({ kind: model.entityName, id, local_id, message, operation: "encrypt" });
  }
  // The key id identifies the vault; only the default team vault may not have one yet.
  const key = vaultKeyOf(vault);
  const vaultFields = key === null || key === DEFAULT_TEAM_VAULT_KEY ? vault : { encrypted_with: key };
  const record: PushRecord = {
    ...sealed,
    ...vaultFields,
    ...relationIds(model, options, collections),
    ...(edit && {
      edit: { mark: edit.mark, made_as: edit.made_as, age: Math.max(Date.now() - edited.time, 0) },
    }),
  };
  const isLoginGone = !record.identity && Boolean(model.attributes.identity);
  if (collection.name === "proxies" && leavesLoginOut(model.attributes, isLoginGone, options))
    delete record.identity;
  return record;
}

/** Schema v5: one encrypted text holds everything but ids, vault and relations. */
function sealWhole(
  plain: Fields,
  vault: VaultConfig,
  definition: CollectionDefinition,
  { cryptor }: SyncOptions,
): PushRecord | CryptoError {
  const { cryptoFields, sodiumCryptoFields, plainFields, commonFields } = definition;
  // Fields that other devices wrote and this program does not know are sent back unchanged.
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

/** Schema v3: each secret field is encrypted separately, and the others are sent unencrypted. */
function sealFields(
  plain: Fields,
  vault: VaultConfig,
  { cryptoFields, localRelations }: CollectionDefinition,
  { cryptor }: SyncOptions,
): PushRecord | CryptoError {
  const { content: _, status: __, is_shared: ___, edit: ____, ...record }: PushRecord = plain;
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
      // A target that has not been received yet keeps its reference. So does a jump host that is not on this
      // device, or connections would bypass it.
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
