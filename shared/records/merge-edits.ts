import { deepEqual } from "../deep-equal.ts";
import { sameVault } from "./vault.ts";

type Fields = Record<string, unknown>;

/** The store writes these, never the user. */
const bookkeeping = new Set([
  "local_id",
  "id",
  "updated_at",
  "local_updated_at",
  "changedFields",
  "connectionPath",
]);
/** The store also puts the parts of a record into the right vault. */
const bookkeepingOfParts = new Set([...bookkeeping, "is_shared", "encrypted_with", "ssh_key_id"]);
const partKinds = new Set<unknown>(["sshConfig", "telnetConfig", "proxy", "hostChain", "sshCertificate"]);

const isRecord = (value: unknown): value is Fields =>
  typeof value === "object" && value !== null && "entityName" in value;

/** A nested record that belongs to its owner and is edited with it: settings, a proxy, an inline identity. */
export const isPart = (value: unknown): value is Fields =>
  isRecord(value) &&
  (partKinds.has(value.entityName) || (value.entityName === "identity" && !value.is_visible));

/** A nested record that its owner only names: a group, a key, a Keychain identity, a snippet. */
export const isReference = (value: unknown): value is Fields & { entityName: string; local_id: number } =>
  isRecord(value) && typeof value.local_id === "number" && !isPart(value);

export function areFormFieldValuesEqual(a: unknown, b: unknown): boolean {
  if (isReference(a) && isReference(b)) return a.entityName === b.entityName && a.local_id === b.local_id;
  if (isPart(a) && isPart(b)) return haveEqualFields(a, b, bookkeepingOfParts);
  if (Array.isArray(a) && Array.isArray(b)) {
    return a.length === b.length && a.every((item, index) => areFormFieldValuesEqual(item, b[index]));
  }
  return deepEqual(a ?? null, b ?? null);
}

const haveEqualFields = (a: Fields, b: Fields, ignored: Set<string>) =>
  Object.keys({ ...a, ...b }).every((name) => ignored.has(name) || areFormFieldValuesEqual(a[name], b[name]));

export const hasEdits = (base: object, edited: object): boolean =>
  !haveEqualFields(base as Fields, edited as Fields, bookkeeping);

/**
 * Carries the edits that lead from `base` to `edited` over to a newer stored copy. A field that the user changed
 * wins, all others follow the stored copy, and so do the ids of the record and of its parts.
 */
export function mergeEdits(base: object, edited: object, stored: object): Fields {
  const merged = mergeFields(base as Fields, edited as Fields, stored as Fields, bookkeeping);
  // A mode that was chosen for one vault says nothing about the vault that the record has moved to.
  if ("credentials_mode" in stored && !sameVault(base, stored as object)) {
    merged.credentials_mode = stored.credentials_mode;
  }
  return merged;
}

function mergeFields(base: Fields, edited: Fields, stored: Fields, ignored: Set<string>): Fields {
  const names = Object.keys(edited).filter((name) => !ignored.has(name));
  const values = names.map((name) => [name, mergeValue(base[name], edited[name], stored[name])]);
  return { ...stored, ...Object.fromEntries(values) };
}

function mergeValue(base: unknown, edited: unknown, stored: unknown): unknown {
  if (areFormFieldValuesEqual(base, edited)) return stored;
  if (!isPart(edited) || !isPart(stored)) return edited;
  return mergeFields(isPart(base) ? base : {}, edited, stored, bookkeepingOfParts);
}
