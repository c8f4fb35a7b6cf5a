/** The fields with which a record names its vault. */
export interface VaultConfig {
  is_shared: boolean;
  /** Id of the vault's key; null in the personal vault, and in the default team vault until its key is known. */
  encrypted_with: number | null;
}

/** A vault as far as records know it: the personal vault has neither id nor key. */
export interface Vault {
  id: number | null;
  encryptionKeyId: number | null;
}

export const PERSONAL_VAULT_ID = null;
/** The vault that is being created and that the server has not numbered yet. */
export const NEW_VAULT_ID = -2;
/** The team's default vault before its real id is known. */
export const UNKNOWN_DEFAULT_TEAM_VAULT_ID = -1;

export const PERSONAL_VAULT = Object.freeze({
  name: "Personal",
  id: PERSONAL_VAULT_ID,
  encryptionKeyId: null,
  role: "Editor",
  isDefault: false,
});

export const NEW_VAULT = Object.freeze({
  id: NEW_VAULT_ID,
  isDefault: false,
  name: "",
  encryptionKeyId: null,
});

export const PERSONAL_VAULT_TARGET_STATE: Readonly<VaultConfig> = Object.freeze({
  is_shared: false,
  encrypted_with: null,
});

export const UNKNOWN_DEFAULT_TEAM_VAULT_TARGET_STATE: Readonly<VaultConfig> = Object.freeze({
  is_shared: true,
  encrypted_with: null,
});

export const INITIAL_VAULT_IDS: readonly (number | null)[] = Object.freeze([
  PERSONAL_VAULT_ID,
  UNKNOWN_DEFAULT_TEAM_VAULT_ID,
]);

export const INITIAL_LOG_SETTINGS: readonly Readonly<{ vault_id: number | null; enabled: boolean }>[] =
  Object.freeze([Object.freeze({ vault_id: PERSONAL_VAULT_ID, enabled: true })]);

/** The placeholder for the key of the team's default vault while it is unknown; the server's key ids are positive. */
export const DEFAULT_TEAM_VAULT_KEY = -1;

/**
 * The key id that identifies a record's vault; null is the personal vault. A key id wins over `is_shared`, since
 * the server may leave that out.
 */
export function vaultKeyOf(
  config: { readonly is_shared?: boolean | null; readonly encrypted_with?: number | null },
  defaultTeamKey?: number | null,
): number | null {
  if (typeof config.encrypted_with === "number") return config.encrypted_with;
  return config.is_shared ? (defaultTeamKey ?? DEFAULT_TEAM_VAULT_KEY) : null;
}

/**
 * The program's only comparison of vaults. Given the default team vault's key, records that were saved before that
 * key was known count as being in that vault.
 */
export function sameVault(
  a: Parameters<typeof vaultKeyOf>[0],
  b: Parameters<typeof vaultKeyOf>[0],
  defaultTeamKey?: number | null,
): boolean {
  return vaultKeyOf(a, defaultTeamKey) === vaultKeyOf(b, defaultTeamKey);
}

/** The vault fields for a record that is put into a vault, or next to another record. */
export function applyVaultConfig(target: Partial<VaultConfig> & Partial<Vault>): VaultConfig {
  const { id = null, encryptionKeyId = null, encrypted_with = encryptionKeyId } = target;
  return {
    is_shared: "is_shared" in target ? Boolean(target.is_shared) : id !== null,
    encrypted_with,
  };
}
