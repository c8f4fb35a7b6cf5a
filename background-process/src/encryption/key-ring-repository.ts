/*
 * Downloads the team's vault keys, makes new ones, and encrypts them for other members. Records
 * from the server become entries that hold an encrypted key together with the key material needed
 * to open it, and a cryptor built from an entry re-encrypts the vault key for a member's public
 * key. Granting and issuing first obtain the owner's entries, which creates a missing default key
 * on the way. Expected failures travel as results, so that callers can either reject a whole
 * request or split it into successes and errors.
 */
import type { Action } from "#shared/actions/create-action.ts";
import { creatingDefaultTeamVaultKey } from "#shared/actions/keys.ts";
import type { AccessGrant } from "#shared/actions/team.ts";
import type { AccessAnswer, MemberRole, VaultAccess, VaultKeyRecord } from "#shared/cloud/team.ts";
import { HttpError, SafeToLogError } from "#shared/errors.ts";
import { attemptAsync, err, isErr, isOk, mapValue, ok, type Result } from "#shared/result.ts";
import type { VaultRole } from "#shared/vaults/vault-record.ts";
import { CryptoError, orRaise } from "./crypto-error.ts";
import type { KeyServer, PublicTeamKeys } from "./key-server.ts";
import { makeVaultKey } from "./new-keys.ts";
import {
  type KeyPairText,
  type TeamCryptor,
  TeamOwnerCryptor,
  teamCryptorOf,
  type VaultCredentials,
} from "./vault-cryptors.ts";
import { VaultKeyMap } from "./vault-key-map.ts";

export type Dispatch = (action: Action) => unknown;

/** The user's key of one vault. */
export interface KeyRingEntry {
  /**
   * Kept as a plain string from the server record; `toEntry` compares it with the owner role.
   */
  role: string;
  vaultId: number;
  credentials: VaultCredentials;
}

export interface VaultMember {
  user_id: number;
  role: VaultRole;
}

export interface NewVault {
  vaultName: string;
  newVaultMembers: VaultMember[];
}

/** A vault key for one member. */
export interface MemberKey {
  /**
   * The user id of the member whose public key encrypted this copy.
   */
  encrypted_for: number;
  encrypted_key: string;
  role: VaultRole;
}

export interface GrantRequest extends AccessGrant {
  ownerId: number;
}

/** What succeeded and what failed, each in order. */
export interface PartitionedResult<Value> {
  ok: Value[];
  err: unknown[];
}

interface DefaultKeyOptions {
  createDefaultTeamVaultKeyIfMissing: boolean;
}

const OWNER_ROLE = "Owner";
/**
 * Used where the caller acts as the team owner, so that a missing default key is created instead
 * of left out.
 */
const asOwner = { createDefaultTeamVaultKeyIfMissing: true };

/** The keys of the team's vaults. Only the server stores them, with one encrypted copy per member. */
export class KeyRingRepository {
  #server: KeyServer;
  #dispatch: Dispatch;

  constructor(server: KeyServer, dispatch: Dispatch) {
    this.#server = server;
    this.#dispatch = dispatch;
  }

  async obtainAllVaultsCredentials(
    userId: number,
    keyPair: KeyPairText,
    { createDefaultTeamVaultKeyIfMissing }: DefaultKeyOptions,
  ): Promise<VaultKeyMap<KeyRingEntry>> {
    const entries = await this.downloadVaultCredentials(keyPair);
    // A user who may not create the key gets the entries without a default, so callers must be
    // ready for `getDefault` to return nothing.
    if (entries.hasDefault() || !createDefaultTeamVaultKeyIfMissing) return entries;
    const record = await this.#createDefaultTeamVaultKey(userId, keyPair);
    // The role is set to owner whatever the record says, because this branch runs only for a user
    // who may create the default key.
    return entries
      .set(record.original_key, { ...toEntry(record, keyPair), role: OWNER_ROLE })
      .markAsDefault(record.original_key);
  }

  async downloadVaultCredentials(keyPair: KeyPairText): Promise<VaultKeyMap<KeyRingEntry>> {
    const records = await this.#getVaultKeys();
    const defaultRecord = records.find(({ is_default }) => is_default);
    // The map is keyed by `original_key`, not by vault id, which is why `findVault` has to search
    // the values.
    const entries = new VaultKeyMap(records.map((record) => [record.original_key, toEntry(record, keyPair)]));
    return defaultRecord ? entries.markAsDefault(defaultRecord.original_key) : entries;
  }

  async grantAccessToVaults(keyPair: KeyPairText, request: GrantRequest): Promise<Result<AccessAnswer>> {
    // Both calls run at the same time, and `attemptAsync` turns a rejection into a result, so one
    // failure doesn't hide the outcome of the other.
    const [entries, publicKeys] = await Promise.all([
      attemptAsync(() => this.obtainAllVaultsCredentials(request.ownerId, keyPair, asOwner)),
      attemptAsync(() => this.#server.getMemberPublicKey(request.memberId)),
    ]);
    if (!entries.ok) return entries;
    if (!publicKeys.ok) return publicKeys;
    const [member] = publicKeys.value.objects;
    if (!member) return err(new SafeToLogError("Member doesn't have public key"));
    // Stops before anything is encrypted for a member who already has a team key.
    if (member.has_team_key) return err(new SafeToLogError("Member does have a team key already"));

    // Every grant includes the default vault's key, even if the request names no other vault.
    const defaultKey = exchange(entries.value.getDefault(), member.public_key);
    if (!defaultKey.ok) return defaultKey;

    const vaults = request.vaults.map(({ id, role }) => {
      const entry = findVault(entries.value, id);
      if (!entry) return err(new SafeToLogError(`No encryption key for vault_id ${id}`));
      return mapValue(exchange(entry, member.public_key), (encrypted_key) => ({ id, encrypted_key, role }));
    });
    // One missing key rejects the whole grant before it is sent, so the member never receives only
    // a part of the requested vaults.
    if (vaults.some(isErr)) return err(joinErrors(vaults, "No encryption key for some of the vaults"));

    // Vaults with an empty name are skipped. An absent list stays undefined and is left out of the
    // request, while a list holding only unnamed vaults becomes an empty array and is still sent.
    const newVaults = request.newVaults
      ?.filter(({ name }) => name !== "")
      .map((vault) => makeGrantedVault(vault, keyPair, member.public_key));
    if (newVaults?.some(isErr))
      return err(joinErrors(newVaults, "Some of the new vaults got no encryption key"));

    return attemptAsync(() =>
      this.#server.grantAccessToVaults({
        user_id: request.memberId,
        default_vault: { role: request.defaultVault?.role, encrypted_key: defaultKey.value },
        vaults: valuesOf(vaults),
        ...(newVaults && { new_vaults: valuesOf(newVaults) }),
      }),
    );
  }

  /** The keys of vaults that are about to be created, for all their members. */
  async prepareMembersKeysForVaults(
    keyPair: KeyPairText,
    teamOwnerId: number,
    vaults: NewVault[],
  ): Promise<PartitionedResult<{ vaultName: string; keys: MemberKey[] }>> {
    // Fetched once and shared by all vaults. A failure here fails the whole call, whereas later
    // failures concern a single vault.
    const publicTeamKeys = await attemptAsync(() => this.#server.getPublicTeamKeys());
    if (!publicTeamKeys.ok) return partition([publicTeamKeys]);
    return partition(
      vaults.map(({ vaultName, newVaultMembers }) => {
        // Each vault has a key of its own, or a member of one could read the others.
        const encryptedKey = makeVaultKey(keyPair);
        if (CryptoError.is(encryptedKey)) return err(encryptedKey);
        const cryptor = new TeamOwnerCryptor({ type: "owner", keyPair, encryptedKey });
        const hasOwner = newVaultMembers.some(({ user_id }) => user_id === teamOwnerId);
        // The owner must hold a copy of each key. With owner 3, members 7 and 8 become 7, 8 and 3;
        // if 3 is already listed, the list and the role given there are kept.
        const members: VaultMember[] = hasOwner
          ? newVaultMembers
          : [...newVaultMembers, { user_id: teamOwnerId, role: OWNER_ROLE }];
        const keys = members.map((member) =>
          this.getVaultMemberEncryptedKey(cryptor, publicTeamKeys.value, member),
        );
        // A vault is reported as ok only with keys for all its members. One failing member moves
        // that vault to `err`, and the other vaults are unaffected.
        return keys.some(isErr)
          ? err(joinErrors(keys, "Some members of the vault got no encryption key"))
          : ok({ vaultName, keys: valuesOf(keys) });
      }),
    );
  }

  /** The key of an existing vault for new members. */
  async issueVaultKey(
    keyPair: KeyPairText,
    teamOwnerId: number,
    vaultId: number,
    newVaultMembers: VaultMember[],
  ): Promise<PartitionedResult<MemberKey>> {
    const entries = await attemptAsync(() => this.obtainAllVaultsCredentials(teamOwnerId, keyPair, asOwner));
    if (!entries.ok) return partition([entries]);
    const entry = findVault(entries.value, vaultId);
    if (!entry) return partition([err(new SafeToLogError("Missing vault key"))]);
    // The entry decides the kind of cryptor, since this copy of the key may have been encrypted by
    // another member.
    const cryptor = teamCryptorOf(entry.credentials);
    const publicTeamKeys = await attemptAsync(() => this.#server.getPublicTeamKeys());
    if (!publicTeamKeys.ok) return partition([publicTeamKeys]);
    // Here each member succeeds or fails alone: with three members, one of them lacking a public
    // key, the answer has two keys and one error.
    return partition(
      newVaultMembers.map((member) => this.getVaultMemberEncryptedKey(cryptor, publicTeamKeys.value, member)),
    );
  }

  /**
   * Finds the member's public key by user id and encrypts the cryptor's vault key with it. The
   * role is passed through unchanged.
   */
  getVaultMemberEncryptedKey(
    cryptor: TeamCryptor,
    publicTeamKeys: PublicTeamKeys,
    { user_id, role }: VaultMember,
  ): Result<MemberKey> {
    const member = publicTeamKeys.objects.find((key) => key.user_id === user_id);
    if (!member) return err(new SafeToLogError("Member does not have public key"));
    return mapValue(cryptor.exchangeSecretSafe(member.public_key), (encrypted_key) => ({
      encrypted_for: user_id,
      encrypted_key,
      role,
    }));
  }

  /** Throws a `CryptoError`. */
  getEncryptedKeyForCreateDepartment(keyPair: KeyPairText): string {
    return orRaise(makeVaultKey(keyPair));
  }

  async #createDefaultTeamVaultKey(userId: number, keyPair: KeyPairText): Promise<VaultKeyRecord> {
    // Made before the dispatch, so a failure to make the key throws without announcing a creation.
    const encryptedKey = orRaise(makeVaultKey(keyPair));
    this.#dispatch(creatingDefaultTeamVaultKey());
    try {
      return await this.#server.uploadTeamEncryptionKey({
        encrypted_for: userId,
        encrypted_key: encryptedKey,
      });
    } catch (error) {
      // Only status 400 can mean that a default key exists already; any other failure is thrown on
      // at once.
      if (!(error instanceof HttpError) || error.status !== 400) throw error;
      // Another device has created the key first.
      const existing = (await this.#getVaultKeys()).find(({ is_default }) => is_default);
      // No default key turned up, so the 400 had another reason and the upload's own error is the
      // useful one.
      if (!existing) throw error;
      return existing;
    }
  }

  async #getVaultKeys(): Promise<VaultKeyRecord[]> {
    try {
      return await this.#server.getVaultKeys();
    } catch (error) {
      // The cause must be kept: `KeyManager.getKeyRingStatus` searches it for an `HttpError` to
      // tell a failed request from an incomplete setup.
      throw new SafeToLogError("Failed to fetch vault keys from server", { cause: error });
    }
  }
}

function toEntry(record: VaultKeyRecord, keyPair: KeyPairText): KeyRingEntry {
  const { encrypted_key: encryptedKey, encrypted_with } = record;
  // The owner has made the default key; any member may have made or handed on the others.
  const isOwn =
    (record.is_default && record.role === OWNER_ROLE) || encrypted_with.public_key === keyPair.publicKey;
  // A copy encrypted with the user's own pair needs only that pair. Otherwise the user's private
  // key is combined with the public key of whoever encrypted the copy, who need not be the team
  // owner.
  const credentials: VaultCredentials = isOwn
    ? { type: "owner", keyPair, encryptedKey }
    : {
        type: "member",
        keyPair: { privateKey: keyPair.privateKey, ownerPublicKey: encrypted_with.public_key },
        encryptedKey,
      };
  return { role: record.role, vaultId: record.vault, credentials };
}

const findVault = (entries: VaultKeyMap<KeyRingEntry>, vaultId: number) =>
  [...entries.values()].find((entry) => entry.vaultId === vaultId);

/** Encrypts the vault's key for the given public key. */
function exchange(entry: KeyRingEntry | undefined, publicKey: string): Result<string> {
  if (!entry) return err(new SafeToLogError("No access to vault modifications"));
  return teamCryptorOf(entry.credentials).exchangeSecretSafe(publicKey);
}

/**
 * One element of the optional `new_vaults` list; `NonNullable` removes undefined so that the
 * element type can be read.
 */
type GrantedVault = NonNullable<VaultAccess["new_vaults"]>[number];

/**
 * Makes a new key for each vault, encrypted for the owner. Without a role the member gets no copy
 * and the vault is sent with the owner's key alone.
 */
function makeGrantedVault(
  { name, role }: { name: string; role?: MemberRole },
  keyPair: KeyPairText,
  memberPublicKey: string,
): Result<GrantedVault> {
  const encryptedKey = makeVaultKey(keyPair);
  if (CryptoError.is(encryptedKey)) return err(encryptedKey);
  const vault: GrantedVault = { name, owner: { encrypted_key: encryptedKey } };
  if (!role) return ok(vault);
  const cryptor = new TeamOwnerCryptor({ type: "owner", keyPair, encryptedKey });
  return mapValue(cryptor.exchangeSecretSafe(memberPublicKey), (encrypted_key) => ({
    ...vault,
    member: { role, encrypted_key },
  }));
}

/**
 * Drops failures silently, so callers that need every value check for errors first.
 */
const valuesOf = <Value>(results: Result<Value>[]) => results.filter(isOk).map(({ value }) => value);
const errorsOf = (results: Result<unknown>[]) => results.filter(isErr).map(({ error }) => error);
const joinErrors = (results: Result<unknown>[], message: string) =>
  new AggregateError(errorsOf(results), message);

/**
 * Order is kept within each list, but positions are not: ok 1, error e, ok 2 gives `ok` [1, 2] and
 * `err` [e]. An index in `ok` therefore doesn't match the input's index.
 */
export function partition<Value>(results: Result<Value>[]): PartitionedResult<Value> {
  return { ok: valuesOf(results), err: errorsOf(results) };
}
