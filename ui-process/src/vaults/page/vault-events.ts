import { type AnalyticsProperties, analytics } from "#shared/actions/analytics.ts";
import { toYesOrNo } from "#shared/analytics/flags.ts";
import { isOtherVault, type VaultRecord } from "#shared/vaults/vault-record.ts";

/** An analytics event about one vault. */
export const vaultEvent = (name: string, vault: VaultRecord, properties?: AnalyticsProperties) =>
  analytics(name, { vaultID: vault.id, hasVaultDataAccess: toYesOrNo(!isOtherVault(vault)), ...properties });
