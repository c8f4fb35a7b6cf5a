import { vaultKeyOf } from "#shared/records/vault.ts";
import type { Placed } from "#shared/vaults/vault-record.ts";
import type { SyncOptions } from "../../sync/sync-options.ts";
import type { SyncModel } from "../collections/sync-model.ts";

/** What a run has read of the user's vaults, and when. */
export type RunRights = Pick<SyncOptions, "vaultRoles" | "cryptor" | "startedAt">;

/** The teammate who added the user to a vault may have stored rubbish as their key. */
export function hasWorkingKey({ cryptor }: RunRights, record: Placed): boolean {
  const key = vaultKeyOf(record);
  const vault = key === null ? undefined : cryptor.vaults?.get(key);
  return key === null || (vault !== undefined && !vault.initializationError);
}

/** The team's owner edits the default vault; in a custom one that role only manages. */
export function roleIn({ vaultRoles }: Pick<RunRights, "vaultRoles">, record: Placed): string | undefined {
  const key = vaultKeyOf(record);
  if (key === null) return "Editor";
  const role = vaultRoles?.get(key);
  if (role !== "Owner") return role;
  return vaultRoles?.isDefault(key) ? "Editor" : undefined;
}

export const canView = (run: RunRights, record: Placed): boolean =>
  ["Editor", "Member"].includes(roleIn(run, record) ?? "");

export const canEdit = (run: RunRights, record: Placed): boolean =>
  roleIn(run, record) === "Editor" && hasWorkingKey(run, record);

/** The service leaves out a change that it does not allow, but refuses the whole push for a new record. */
export const mayBePushed = (run: RunRights, record: Placed & { id?: number }): boolean =>
  record.id ? hasWorkingKey(run, record) : canEdit(run, record);

/** A record that is newer than the run may lie in a vault that the run has not heard of: a later run judges it. */
export const isOlderThanRun = ({ startedAt }: RunRights, { local_updated_at }: SyncModel): boolean =>
  (local_updated_at?.getTime() ?? 0) <= startedAt;
