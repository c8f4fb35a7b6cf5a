import type { BodyOf } from "#shared/cloud/operations.ts";
import type { AccountRecord } from "#shared/cloud/records.ts";
import { invariant } from "#shared/invariant.ts";
import { setVaultsSupported } from "#shared/state/sync.ts";
import { LoggedOutError } from "../api/logged-out-error.ts";
import type { Cryptor } from "../encryption/cryptor.ts";
import { LegacyBaseCryptor } from "../encryption/legacy-cryptor.ts";
import type { SyncOptions } from "../sync/sync-options.ts";
import { teamOptionsOf } from "../sync/sync-service.ts";
import type { ApiFacade } from "./api-facade.ts";

type Objects = BodyOf<"changePassword">["objects"];

/** Changes the account's password. Keys and records are re-encrypted, and every other device has to sign in again. */
export class PasswordChanges {
  readonly #facade: ApiFacade;

  constructor(facade: ApiFacade) {
    this.#facade = facade;
  }

  /** For accounts that use the older encryption. */
  changePassword(fields: { oldPassword: string; newPassword: string; authyToken?: string }): Promise<void> {
    const { auth } = this.#facade;
    const { oldPassword, newPassword, authyToken } = fields;
    return this.#change(async () => {
      const { profile } = await this.#sendEverything();
      await this.#facade.synchronization.syncHistory(profile);
      const { cryptor, data } = await auth.getDataFromNewPassword(newPassword);
      await auth.changePassword(
        {
          ...data,
          old_password: LegacyBaseCryptor.generateHash(oldPassword),
          objects: this.#resealed(cryptor),
          authy_token: authyToken,
        },
        newPassword,
      );
    });
  }

  /** For accounts that use the newer encryption, whose record keys don't depend on the password. */
  changePasswordWithSecurityToken(
    oldPassword: string,
    newPassword: string,
    otpToken?: string,
  ): Promise<void> {
    const { api, auth, syncKeyManager } = this.#facade;
    return this.#change(async () => {
      const { token } = await this.#facade.getSecurityToken(oldPassword);
      const { salt, hmac_salt } = await api.regenerateSpecs();
      const credentials = { password: newPassword, encryptionSalt: salt, hmacSalt: hmac_salt };
      const personal_keyset = await syncKeyManager.reencryptPersonalPrivateKey(credentials);
      const srp = await this.#facade.getSrpSpecs(newPassword);
      await auth.changePasswordWithSecurityToken(
        {
          ...srp,
          personal_keyset,
          cryptospec: { salt, hmac_salt },
          security_token: token,
          otp_token: otpToken,
        },
        newPassword,
      );
    });
  }

  /** Uses a mailed code instead of the old password. */
  recoverAccount(fields: {
    verificationCode: string;
    newPassword: string;
    authyToken?: string;
  }): Promise<void> {
    const { auth, synchronization, syncKeyManager, dispatch } = this.#facade;
    const { verificationCode, newPassword, authyToken } = fields;
    return this.#change(async () => {
      const { profile, options } = await this.#sendEverything();
      const { user_id: userId } = profile.account;
      const { cryptor, data } = await auth.getDataFromNewPassword(newPassword, true);
      const { terminalObjects } = await auth.recoverAccount(
        {
          ...data,
          security_token: verificationCode,
          // The key of "v5" records doesn't depend on the password; resealed under it, they would be lost with the next.
          objects: options.personalEncryptionSchema === "v5" ? [] : this.#resealed(cryptor),
          otp_token: authyToken,
        },
        newPassword,
      );
      dispatch(setVaultsSupported(await synchronization.areVaultsSupported(userId)));
      await synchronization.gotBulkData(terminalObjects, {
        ...options,
        cryptor: await syncKeyManager.syncCryptor(userId, teamOptionsOf(profile)),
      });
    });
  }

  async #change(work: () => Promise<void>): Promise<void> {
    if (this.#facade.isLoggedOut()) throw new LoggedOutError();
    return this.#facade.changeAccount(work);
  }

  /** Uploads pending changes first, or they would later be encrypted with keys that nobody has any more. */
  async #sendEverything(): Promise<{ profile: AccountRecord; options: SyncOptions }> {
    const { auth, synchronization } = this.#facade;
    const startedAt = Date.now();
    const profile = await auth.fetchUserProfile();
    const { user_id: userId } = profile.account;
    const vaults = await synchronization.getVaultRoles(profile);
    invariant(vaults && "roles" in vaults);
    const options = {
      ...(await synchronization.buildSyncOptions(profile, vaults.roles, startedAt)),
      useWebSocketSync: false,
    };
    await synchronization.fullSync(userId, options);
    return { profile, options };
  }

  #resealed(cryptor: Cryptor): Objects {
    const { store, settings } = this.#facade;
    return store.syncApiService.getReEncryptedData(cryptor, settings.isSyncingKeys()) as Objects;
  }
}
