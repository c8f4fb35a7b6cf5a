import { PERSONAL_VAULT_ID } from "#shared/records/vault.ts";

export interface AnalyticsVault {
  id: number | null;
  isDefault: boolean;
}

export function getAuthMethodName(method: string): string {
  if (method === "publickey") return "Public Key";
  return method === "keyboard-interactive" ? "Keyboard Interactive" : "Password";
}

export const getVaultStorageType = (settings: { syncKeysAndIdentities: boolean }): string =>
  settings.syncKeysAndIdentities ? "Cloud" : "Local";

export function getVaultTypeName({ id, isDefault }: AnalyticsVault): string {
  if (id === PERSONAL_VAULT_ID) return "Personal";
  return isDefault ? "Team" : "Shared";
}

export const countSharedVaults = (vaults: readonly AnalyticsVault[]): number =>
  vaults.filter(({ id, isDefault }) => id !== null && !isDefault).length;
