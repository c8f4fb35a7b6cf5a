import type { CloudDatabase } from "../database.ts";

// What an account can no longer read is named to its devices as deleted.

export function noteLostRecord(database: CloudDatabase, accountId: number, id: number, time: number): void {
  database.run(
    "INSERT OR REPLACE INTO lost_records SELECT ?, id, set_name, ? FROM records WHERE id = ?",
    ...[accountId, time, id],
  );
}

/** The deleted ones too: a device may not have heard of their deletion yet. */
export function noteLostVault(
  database: CloudDatabase,
  accountId: number,
  vaultId: number,
  time: number,
): void {
  database.run(
    "INSERT OR REPLACE INTO lost_records SELECT ?, id, set_name, ? FROM records WHERE vault_id = ?",
    ...[accountId, time, vaultId],
  );
}
