/** The account's keys as the server stores them, in base64. The server cannot decrypt the two encrypted ones. */
export interface Keyset {
  /** Absent while the server holds no key pair for the account. */
  id?: number | null;
  public_key: string;
  /** Encrypted with the account's password. */
  encrypted_private_key: string;
  /** Encrypted with the key pair. */
  encrypted_personal_key: string;
}

/** The user's own copy of a vault key. */
export interface VaultKeyRecord {
  /** The key's id, which records of the vault carry as `encrypted_with`. */
  original_key: number;
  vault: number;
  role: string;
  is_default: boolean;
  encrypted_key: string;
  /** The public key of the user who made this copy. */
  encrypted_with: { public_key: string };
}

export interface VaultAccess {
  user_id: number;
  default_vault: { role?: string; encrypted_key: string };
  vaults: { id: number; encrypted_key: string; role: string }[];
  new_vaults?: {
    name: string;
    owner: { encrypted_key: string };
    member?: { role: string; encrypted_key: string };
  }[];
}

/**
 * What the key code asks of the cloud service. Every call fails with an `HttpError`.
 *
 * The service answers 400 to a second keyset or default vault key, and drops the keyset when an account recovery
 * sends empty texts for it. Both salts of an account have 8 bytes.
 */
export interface KeyServer {
  getKeyPair(): Promise<Partial<Keyset>>;
  setKeyPair(keyset: Keyset): Promise<Keyset>;
  getMemberPublicKey(userId: number): Promise<{ objects: { public_key: string; has_team_key: boolean }[] }>;
  getPublicTeamKeys(): Promise<PublicTeamKeys>;
  getVaultKeys(): Promise<VaultKeyRecord[]>;
  /** Creates the team's default vault key. */
  uploadTeamEncryptionKey(key: { encrypted_for: number; encrypted_key: string }): Promise<VaultKeyRecord>;
  grantAccessToVaults(access: VaultAccess): Promise<unknown>;
}

export interface PublicTeamKeys {
  objects: { user_id: number; public_key: string }[];
}
