import type { CredentialsMode } from "#shared/records/credentials-mode.ts";
import type { VaultConfig } from "#shared/records/vault.ts";
import type { Transferable } from "#shared/vaults/transfer.ts";
import type { Store } from "../storage/store.ts";
import { TEAM_VAULT } from "../storage/test-device.ts";
import { TransferTarget } from "./transfer/transfer-context.ts";
import { TransferCopiesStore } from "./transfer/transfer-copies-store.ts";
import { transferEntities } from "./transfer/transfer-entities.ts";

/** For tests: moves records as their user does who is asked nothing, and may edit every vault. */
export function moveRecords(
  store: Store,
  vault: Readonly<VaultConfig>,
  records: readonly Transferable[],
  credentials_mode: CredentialsMode = "credentials_sharing",
): Promise<Transferable[]> {
  const target = new TransferTarget({ ...vault, credentials_mode }, TEAM_VAULT.encrypted_with);
  const copiesStorage = new TransferCopiesStore();
  return transferEntities(records, {
    store,
    target,
    copiesStorage,
    canEdit: () => true,
    isSyncingKeys: true,
  });
}
