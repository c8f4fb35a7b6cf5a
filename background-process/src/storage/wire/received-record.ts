import { logger } from "#shared/logger/logger.ts";
import { attempt } from "#shared/result.ts";
import { CryptorVersion } from "../../encryption/cipher-text.ts";
import { CryptoError } from "../../encryption/crypto-error.ts";
import type { SyncCryptor } from "../../encryption/sync-cryptor.ts";
import type { SyncOptions } from "../../sync/sync-options.ts";
import type { Fields } from "../collections/sync-model.ts";
import { type CollectionDefinition, ownFields } from "../schema/collection-definitions.ts";

/** A decrypted record from the service. It refers to other records by objects with their `id`. */
export interface OpenedRecord extends Fields {
  readonly id: number;
  /** Only present for a record that this device has just created. */
  readonly local_id?: number | null;
  readonly is_shared?: boolean | null;
  readonly encrypted_with?: number | null;
  /** The mark of its last edit, and when the user made that, by the service's clock in milliseconds. */
  readonly edit_mark?: unknown;
  readonly edited_at?: unknown;
}

export interface ReceivedRecord extends OpenedRecord {
  /** Schema v5: everything but ids, vault and relations. */
  readonly content?: string | null;
}

export type OpeningOptions = Pick<SyncOptions, "cryptor" | "personalEncryptionSchema">;

/** Decrypts the record. On a failure the whole response is rejected and fetched again. */
export function openReceivedRecord(
  record: ReceivedRecord,
  definition: CollectionDefinition,
  { cryptor, personalEncryptionSchema }: OpeningOptions,
): OpenedRecord | CryptoError {
  try {
    const ignored = personalEncryptionSchema === "v5" ? (definition.sealedOnlyFields ?? []) : [];
    const opened = record.content
      ? openWhole(record, definition, cryptor)
      : openFields(without(record, ignored), definition, cryptor);
    return withoutMisfits(opened, definition);
  } catch (error) {
    const failure = CryptoError.is(error)
      ? error
      : new CryptoError("The content of a record cannot be read", CryptorVersion.unknown, error);
    const { id, local_id } = record;
    const { message } = failure;
    const kind = definition.entityName;
    return failure.withContext({ kind, id, local_id: local_id ?? 0, message, operation: "decrypt" });
  }
}

/** Whether all of the record can be read with these keys. */
export function canOpen(
  record: ReceivedRecord,
  definition: CollectionDefinition,
  { cryptor }: OpeningOptions,
): boolean {
  const vault = vaultOf(record);
  const opened = attempt(() =>
    record.content
      ? [openWhole(record, definition, cryptor)]
      : definition.cryptoFields.map((field) => {
          const sealed = record[field];
          return typeof sealed === "string" && sealed && cryptor.decryptV3(sealed, vault);
        }),
  );
  return opened.ok && !opened.value.some((value) => CryptoError.is(value));
}

const vaultOf = ({ is_shared, encrypted_with = null }: ReceivedRecord) => ({
  is_shared: Boolean(is_shared),
  encrypted_with,
});

function openWhole(
  record: ReceivedRecord,
  definition: CollectionDefinition,
  cryptor: SyncCryptor,
): OpenedRecord {
  const text = cryptor.decryptV5(record.content!, vaultOf(record));
  if (CryptoError.is(text)) throw text;
  if (!text) throw new CryptoError("empty decrypt", CryptorVersion.sodium);
  const content = JSON.parse(text);
  if (typeof content !== "object" || content === null || Array.isArray(content)) {
    throw new CryptoError("The content of a record is no record", CryptorVersion.sodium);
  }
  const { cryptoFields, sodiumCryptoFields, plainFields, extractOnlyPlainFields } = definition;
  const sealed = [...cryptoFields, ...sodiumCryptoFields, ...plainFields];
  const known = [...sealed, ...extractOnlyPlainFields];
  const fields = known.filter((name) => Object.hasOwn(content, name)).map((name) => [name, content[name]]);
  // What stands in clear beside the content may be the service's own writing.
  return { ...without(record, sealed), ...Object.fromEntries(fields), content };
}

function openFields(
  { content: _, ...record }: ReceivedRecord,
  { cryptoFields, entityName: kind }: CollectionDefinition,
  cryptor: SyncCryptor,
): OpenedRecord {
  const plain: Record<string, unknown> = { ...record };
  for (const field of cryptoFields) {
    const sealed = plain[field];
    if (typeof sealed !== "string") continue;
    const value = sealed && cryptor.decryptV3(sealed, vaultOf(record));
    if (!CryptoError.is(value)) {
      plain[field] = value;
      continue;
    }
    // Omit the field, so that it does not overwrite the locally stored value.
    delete plain[field];
    const { id, local_id } = record;
    logger.exception("V3 field decrypt failed; stored value kept", value, {
      contexts: { v3DecryptFailure: { kind, id, local_id, field } },
    });
  }
  return plain as OpenedRecord;
}

/** Drops values of the wrong type, which other clients may have written, so that they don't overwrite stored ones. */
function withoutMisfits(record: OpenedRecord, definition: CollectionDefinition): OpenedRecord {
  const misfits = ownFields(definition).filter((name) => {
    const value = record[name];
    return value !== null && value !== undefined && typeof value !== definition.valueTypes[name];
  });
  return without(record, misfits);
}

function without<Kind extends OpenedRecord>(record: Kind, names: readonly string[]): Kind {
  if (!names.some((name) => name in record)) return record;
  const rest: Record<string, unknown> = { ...record };
  for (const name of names) delete rest[name];
  return rest as Kind;
}
