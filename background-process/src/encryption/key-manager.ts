/*
 * Gathers the keys of a signed-in account from the local credentials storage and the server, and
 * turns them into cryptors, a vault status, or encrypted keys for other members. The key pair
 * repository confirms the stored key pair, and the key ring repository needs that pair to read or
 * make vault keys, so every team operation gets the pair first and the vaults second. Methods that
 * build cryptors throw when a key is absent. Methods that hand out keys to members report an
 * absent or unconfirmed key pair as a failed result instead.
 */
import { reLogin } from "#shared/actions/keys.ts";
import type { AccessAnswer } from "#shared/cloud/team.ts";
import { HttpError, withCauses } from "#shared/errors.ts";
import { logger } from "#shared/logger/logger.ts";
import { type Err, err, ok, type Result } from "#shared/result.ts";
import type { CredentialsStorage } from "./credentials-storage.ts";
import { orRaise } from "./crypto-error.ts";
import type { PasswordCredentials } from "./key-cryptors.ts";
import {
  MissingPersonalKeyError,
  MissingPersonalV3CredentialsError,
  MissingTeamKeyPairError,
} from "./key-errors.ts";
import { isKeyset, KeyPairRepository, type ReencryptedPrivateKey } from "./key-pair-repository.ts";
import {
  type Dispatch,
  type GrantRequest,
  type KeyRingEntry,
  KeyRingRepository,
  type MemberKey,
  type NewVault,
  type PartitionedResult,
  partition,
  type VaultMember,
} from "./key-ring-repository.ts";
import type { KeyServer, Keyset } from "./key-server.ts";
import { LegacyBaseCryptor } from "./legacy-cryptor.ts";
import { derivePersonalV3Credentials, type PersonalV3Credentials } from "./rncryptor.ts";
import { SyncCryptor } from "./sync-cryptor.ts";
import {
  type KeyPairText,
  type PersonalV4Credentials,
  PersonalV4Cryptor,
  type TeamCryptor,
  teamCryptorOf,
} from "./vault-cryptors.ts";
import type { VaultKeyMap } from "./vault-key-map.ts";

/** Null or undefined for an account without a team. */
export type TeamOptions = { canManageTeam: boolean } | null | undefined;

/**
 * An `HttpError` leads to "unknown state", because it proves nothing about the keys themselves.
 * Other failures count as an incomplete setup.
 */
type KeyRingStatus =
  | { status: "no vaults" }
  | { status: "has vaults"; vaults: VaultKeyMap<{ role: string }> }
  | { status: "vaults setup incomplete"; reason: unknown }
  | { status: "unknown state"; reason: HttpError };

interface RequiredCredentials {
  personalV3: PersonalV3Credentials;
  personalV4: PersonalV4Credentials;
  /**
   * Undefined for an account without a team. A team member who holds no vault keys yet gets an
   * empty map instead.
   */
  vaults: VaultKeyMap<KeyRingEntry> | undefined;
}

/**
 * Creates the cryptors of a signed-in account. It caches no keys: every call reads the stored ones and has the
 * server confirm them.
 */
export class KeyManager {
  readonly keyPairRepository: KeyPairRepository;
  readonly keyRingRepository: KeyRingRepository;
  #credentials: CredentialsStorage;
  #dispatch: Dispatch;

  constructor(server: KeyServer, credentials: CredentialsStorage, dispatch: Dispatch) {
    this.keyPairRepository = new KeyPairRepository(server, credentials);
    this.keyRingRepository = new KeyRingRepository(server, dispatch);
    this.#credentials = credentials;
    this.#dispatch = dispatch;
  }

  /**
   * Needs only the locally stored V3 credentials, so it works without a server request. Throws
   * `MissingPersonalV3CredentialsError` if they are absent.
   */
  rnCryptorForMigration(): LegacyBaseCryptor {
    return new LegacyBaseCryptor(this.#getPersonalV3Credentials());
  }

  /**
   * Reports failures as a status instead of throwing them. It is more than a read: for a user who
   * can manage the team, obtaining the vaults also creates a missing default key.
   */
  async getKeyRingStatus(userId: number, team: TeamOptions): Promise<KeyRingStatus> {
    if (!team) return { status: "no vaults" };
    const keyPair = await this.keyPairRepository.retrieveKeyPair();
    if (!keyPair.ok) {
      const reason = new MissingTeamKeyPairError(
        "Team account doesn't have a key pair (sharing is disabled)",
      );
      return { status: "vaults setup incomplete", reason };
    }
    // The result is ok here although the value is an error, so this check must come before the
    // value is used as a key pair.
    if (keyPair.value instanceof HttpError) return { status: "unknown state", reason: keyPair.value };
    try {
      const entries = await this.#obtainVaults(userId, keyPair.value, team);
      // Only the roles leave this method. The entries also carry credentials with the private key,
      // which a status doesn't need.
      return { status: "has vaults", vaults: entries.mapValues(({ role }) => ({ role })) };
    } catch (reason) {
      // The key ring repository wraps a failed download in another error, so the `HttpError` may
      // sit deeper in the chain of causes. Looking at `reason` alone would report a network
      // failure as an incomplete setup.
      const failure = withCauses(reason).find((each) => each instanceof HttpError);
      return failure
        ? { status: "unknown state", reason: failure }
        : { status: "vaults setup incomplete", reason };
    }
  }

  async syncCryptor(userId: number, team: TeamOptions): Promise<SyncCryptor> {
    const { personalV3, personalV4, vaults } = await this.retrieveRequiredCredentials(userId, team);
    return new SyncCryptor(
      new LegacyBaseCryptor(personalV3),
      new PersonalV4Cryptor(personalV4),
      vaults?.mapValues(({ credentials }) => teamCryptorOf(credentials)),
    );
  }

  /** The cryptor of the team's default vault. */
  async createTeamCryptor(userId: number, team: TeamOptions): Promise<TeamCryptor | undefined> {
    // Undefined both without a team and when no default vault key exists, for example while the
    // owner has not made one. A missing key pair throws instead.
    const entry = (await this.#retrieveVaults(userId, team))?.getDefault();
    return entry && teamCryptorOf(entry.credentials);
  }

  async retrieveRequiredCredentials(userId: number, team: TeamOptions): Promise<RequiredCredentials> {
    try {
      // This reads local storage only and throws before any request is sent.
      const personalV3 = this.#getPersonalV3Credentials();
      // Waits for both outcomes, since `Promise.all` would reject with whichever failure came
      // first and the order of the checks below would be lost.
      const [personalV4, vaults] = await Promise.allSettled([
        this.keyPairRepository.retrievePersonalKey(),
        this.#retrieveVaults(userId, team),
      ]);
      // A missing personal key is reported first, because signing in again may restore the team's keys too.
      if (personalV4.status === "rejected") throw personalV4.reason;
      // The repository returns null, not an error, when a key is absent or differs from the
      // server's. Throwing here leads to the `catch` block, which asks the user to sign in again.
      if (!personalV4.value) throw new MissingPersonalKeyError();
      if (vaults.status === "rejected") throw vaults.reason;
      return { personalV3, personalV4: personalV4.value, vaults: vaults.value };
    } catch (error) {
      if (error instanceof MissingPersonalV3CredentialsError) logger.exception(error.message, error);
      if (error instanceof MissingPersonalKeyError) {
        logger.info(error.message);
        // Dispatched only for a missing personal key. The error is thrown on afterwards, so the
        // caller still has to handle it.
        this.#dispatch(reLogin());
      }
      throw error;
    }
  }

  /** Makes sure, with the password at hand, that this device holds all keys of the account. */
  async ensureUserHasAllRequiredCredentials(
    userId: number,
    password: PasswordCredentials,
    keyset: Partial<Keyset> | null | undefined,
    team: TeamOptions,
  ): Promise<void> {
    // Existing V3 credentials are kept; the password is used to derive them only when there are
    // none.
    if (!this.#credentials.getPersonalV3Credentials()) this.#storePersonalV3Credentials(password);
    // Must finish before the vaults are obtained, because their entries are built from this key
    // pair.
    const keyPair = await this.keyPairRepository.getOrCreateKeyPair(password, keyset);
    // The entries are dropped. The call matters for its effects: it creates a missing default key
    // if the user can manage the team, and it throws if the vault keys can't be fetched.
    if (team) await this.#obtainVaults(userId, keyPair, team);
  }

  /** The private key to send with a password change. Throws if the change would lock the user out of their keys. */
  async reencryptPersonalPrivateKey(
    newPassword: PasswordCredentials,
    mayBeMissing = false,
  ): Promise<ReencryptedPrivateKey> {
    return orRaise(await this.keyPairRepository.reencrypt(newPassword, mayBeMissing));
  }

  /** Called once the server has accepted the new password. */
  async changePassword(newPassword: PasswordCredentials, keyset?: Partial<Keyset> | null): Promise<void> {
    this.#storePersonalV3Credentials(newPassword);
    // Without a usable keyset the stored key pair and personal key stay as they are. With one,
    // `persist` throws if the new password can't decrypt it.
    if (isKeyset(keyset)) await this.keyPairRepository.persist(newPassword, keyset);
  }

  /**
   * Does nothing if the key pair is missing or can't be confirmed. `createDefault` takes the place
   * of `canManageTeam`: with true a missing default key is made, with false the keys are only
   * downloaded.
   */
  async convertUserAccountToTeamType(userId: number, createDefault: boolean): Promise<void> {
    const keyPair = await this.keyPairRepository.retrieveKeyPair();
    if (!keyPair.ok || keyPair.value instanceof HttpError) return;
    logger.info("KeyManager: Converting user account to team type");
    await this.#obtainVaults(userId, keyPair.value, { canManageTeam: createDefault });
  }

  async grantAccessToVaults(request: GrantRequest): Promise<Result<AccessAnswer>> {
    const keyPair = await this.#getOwnerKeyPair(grantingFailures);
    return keyPair.ok ? this.keyRingRepository.grantAccessToVaults(keyPair.value, request) : keyPair;
  }

  async obtainMembersKeysForVaults(
    teamOwnerId: number,
    vaults: NewVault[],
  ): Promise<PartitionedResult<{ vaultName: string; keys: MemberKey[] }>> {
    const keyPair = await this.#getOwnerKeyPair(grantingFailures);
    // Keeps the caller's return shape: one failed key pair becomes an empty `ok` list and an `err`
    // list with a single error.
    if (!keyPair.ok) return partition([keyPair]);
    return this.keyRingRepository.prepareMembersKeysForVaults(keyPair.value, teamOwnerId, vaults);
  }

  async obtainIssuedVaultKeys({
    teamOwnerId,
    vaultId,
    newVaultMembers,
  }: {
    teamOwnerId: number;
    vaultId: number;
    newVaultMembers: VaultMember[];
  }): Promise<PartitionedResult<MemberKey>> {
    const keyPair = await this.#getOwnerKeyPair(grantingFailures);
    if (!keyPair.ok) return partition([keyPair]);
    return this.keyRingRepository.issueVaultKey(keyPair.value, teamOwnerId, vaultId, newVaultMembers);
  }

  /**
   * Failures arrive in two ways: a key pair problem is returned as an `Err`, while a failure to
   * make the vault key rejects the promise.
   */
  async getEncryptedKeyForCreateDepartment(): Promise<string | Err<unknown>> {
    const message = "No key pair for creating a department";
    const keyPair = await this.#getOwnerKeyPair({ missing: message, unconfirmed: message });
    return keyPair.ok ? this.keyRingRepository.getEncryptedKeyForCreateDepartment(keyPair.value) : keyPair;
  }

  /**
   * Flattens the answer of `retrieveKeyPair`, where an `HttpError` can be an ok value, into a
   * plain result. After this, ok means a confirmed key pair, and both kinds of failure have been
   * logged.
   */
  async #getOwnerKeyPair(failures: typeof grantingFailures): Promise<Result<KeyPairText>> {
    const keyPair = await this.keyPairRepository.retrieveKeyPair();
    if (!keyPair.ok) {
      logger.exception(failures.missing, keyPair.error);
      return keyPair;
    }
    if (keyPair.value instanceof HttpError) {
      logger.exception(failures.unconfirmed, keyPair.value);
      return err(keyPair.value);
    }
    return ok(keyPair.value);
  }

  #getPersonalV3Credentials(): PersonalV3Credentials {
    const credentials = this.#credentials.getPersonalV3Credentials();
    if (!credentials) throw new MissingPersonalV3CredentialsError();
    return credentials;
  }

  #storePersonalV3Credentials({ password, encryptionSalt, hmacSalt }: PasswordCredentials): void {
    const salts = { encryption: encryptionSalt, hmac: hmacSalt };
    this.#credentials.setPersonalV3Credentials(derivePersonalV3Credentials(password, salts));
  }

  /**
   * The throwing counterpart to `#getOwnerKeyPair`, for callers that build cryptors. An
   * unconfirmed key pair throws its `HttpError` unchanged, so it stays distinct from a missing
   * one.
   */
  async #retrieveVaults(userId: number, team: TeamOptions): Promise<VaultKeyMap<KeyRingEntry> | undefined> {
    if (!team) return undefined;
    const keyPair = await this.keyPairRepository.retrieveKeyPair();
    if (!keyPair.ok) {
      throw new MissingTeamKeyPairError(
        "Team account doesn't have a key pair (sharing is probably disabled)",
      );
    }
    if (keyPair.value instanceof HttpError) throw keyPair.value;
    return this.#obtainVaults(userId, keyPair.value, team);
  }

  /** Only the owner of a team makes its default key. */
  #obtainVaults(userId: number, keyPair: KeyPairText, { canManageTeam }: { canManageTeam: boolean }) {
    return this.keyRingRepository.obtainAllVaultsCredentials(userId, keyPair, {
      createDefaultTeamVaultKeyIfMissing: canManageTeam,
    });
  }
}

/**
 * `missing` is logged when there is no usable key pair, `unconfirmed` when the server could not be
 * asked about it.
 */
const grantingFailures = {
  missing: "Team Owner doesn't have a key pair for granting access to vaults",
  unconfirmed: "Team Owner cannot verify a key pair for granting access to vaults",
};
