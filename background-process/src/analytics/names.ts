/**
 * Shared vaults are those with an id that aren't the default.
 */
export interface AnalyticsVault {
  id: number | null;
  isDefault: boolean;
}

export const countSharedVaults = (vaults: readonly AnalyticsVault[]): number =>
  vaults.filter(({ id, isDefault }) => id !== null && !isDefault).length;
