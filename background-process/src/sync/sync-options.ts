import type { EncryptionSchema, SyncCryptor } from "../encryption/sync-cryptor.ts";
import type { VaultKeyMap } from "../encryption/vault-key-map.ts";

/** The keys and settings for one sync run. */
export interface SyncOptions {
  /** When the run was asked for, in milliseconds: profile, roles and keys were all read later. */
  startedAt: number;
  /** The user's keys as they are now: the personal one and that of each vault. */
  cryptor: SyncCryptor;
  personalEncryptionSchema: EncryptionSchema;
  teamEncryptionSchema: EncryptionSchema;
  /** The user's role in each vault, by the id of its key; null without vaults. */
  vaultRoles: VaultKeyMap<string> | null;
  /** Whether personal keys and identities leave the device at all. */
  syncKeysAndIdentities: boolean;
  /** Whether a push goes over the sync socket. */
  useWebSocketSync: boolean;
}
