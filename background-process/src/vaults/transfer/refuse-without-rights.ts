import { type Transferable, VaultRightsError } from "#shared/vaults/transfer.ts";
import { findRow } from "../../records/stored-records.ts";
import type { TransferContext } from "./transfer-context.ts";

/** Throws for a stored record that would be taken out of a vault which the user may only view. */
export function refuseWithoutRights(
  records: readonly Transferable[],
  { store, target, canEdit }: TransferContext,
): void {
  for (const record of records) {
    const row = findRow(store, record.entityName, record);
    if (!row || target.holds(row) || canEdit(row)) continue;
    const name = record.entityName === "knownHost" ? record.hostnames : record.displayLabel;
    throw new VaultRightsError(`"${name}" lies in a vault that you may only view.`);
  }
}
