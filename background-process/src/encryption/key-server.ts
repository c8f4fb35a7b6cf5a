import type { AccessAnswer, VaultAccess, VaultKeyRecord } from "#shared/cloud/team.ts";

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
  grantAccessToVaults(access: VaultAccess): Promise<AccessAnswer>;
}

export interface PublicTeamKeys {
  objects: { user_id: number; public_key: string }[];
}
