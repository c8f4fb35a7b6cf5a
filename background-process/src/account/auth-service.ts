import { loggedIn, setUserProfile, setUserTeamId } from "#shared/actions/account.ts";
import type { Action } from "#shared/actions/create-action.ts";
import type { BodyOf } from "#shared/cloud/operations.ts";
import type { AccountRecord, Salts, SignInAnswer } from "#shared/cloud/records.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { markWhatsNewSeen } from "#shared/device-settings/whats-new.ts";
import { HttpError, SafeToLogError } from "#shared/errors.ts";
import { hasStatus, RequestError } from "#shared/failure.ts";
import { accountFeatureToggles } from "#shared/state/user.ts";
import { findNamedService } from "../api/cloud-addresses.ts";
import type { CloudApi } from "../api/cloud-api.ts";
import { NotMigratedError } from "../api/gateway/gateway-errors.ts";
import type { GRPCApi, SignUpRequest } from "../api/gateway/grpc-api.ts";
import type { CredentialsStorage } from "../encryption/credentials-storage.ts";
import type { KeyManager } from "../encryption/key-manager.ts";
import type { Keyset } from "../encryption/key-server.ts";
import { LegacyBaseCryptor, legacyPasswordCryptor } from "../encryption/legacy-cryptor.ts";
import type { EncryptionSchema } from "../encryption/sync-cryptor.ts";
import type { DatabaseMetadataRepository } from "../storage/local-tables/database-metadata-repository.ts";
import type { SettingsCollection } from "../storage/local-tables/settings-collection.ts";
import { teamOptionsOf } from "../sync/sync-service.ts";
import { describeDevice, setDeviceToken } from "./device-info.ts";
import type { SecurityToken } from "./security-token-cache.ts";
import { storeAccount } from "./user-profile.ts";

const LOGGED_OUT = "loggedOut";

const { generateHash } = LegacyBaseCryptor;

/** The encryption schema of the account that this device has last seen. */
export const getStoredSchema = (): EncryptionSchema =>
  LocalStorage.getItem("encryptionSchema") === "v5" ? "v5" : "v3";

export interface LoginFields {
  username: string;
  password: string;
  firebaseToken?: string;
  authyToken?: string;
  /** The token from an enterprise's single sign-on. */
  accessToken?: string;
}

export interface AfterLogin {
  username: string;
  password: string;
  rememberPassword: boolean;
  isReLogin: boolean;
  response: SignInAnswer;
  authMethod?: string;
}

interface AuthServiceParts {
  api: CloudApi;
  gRPCApi: GRPCApi;
  settings: SettingsCollection;
  metadata: DatabaseMetadataRepository;
  credentialsStorage: CredentialsStorage;
  keyManager: KeyManager;
  dispatch(action: Action): unknown;
}

/** Signs the user up, in and out, and stores the session's credentials. */
export class AuthService {
  readonly #parts: AuthServiceParts;

  constructor(parts: AuthServiceParts) {
    this.#parts = parts;
  }

  async signUp(request: SignUpRequest): Promise<void> {
    await this.#parts.gRPCApi.signUp(request);
    markWhatsNewSeen();
  }

  getSecurityToken(password: string, schema: EncryptionSchema): Promise<SecurityToken> {
    const { api, gRPCApi } = this.#parts;
    return schema === "v5"
      ? unlessNotMigrated(() => gRPCApi.getSecurityToken(password, api.api_token), refuseToSendHash)
      : api.getSecurityToken(generateHash(password));
  }

  /** Throws for a wrong password, and makes sure that this device has all keys of the account. */
  async validatePassword(userId: number, password: string, schema: EncryptionSchema): Promise<void> {
    const { api, credentialsStorage, keyManager, settings } = this.#parts;
    try {
      await this.getSecurityToken(password, schema);
    } catch (error) {
      // The service only asks for a one-time code (487) after it has accepted the password.
      if (!hasStatus(error, 487)) throw error;
    }
    const salts = credentialsStorage.getSalts();
    if (!salts) throw new Error("Could not find salts for remembered user");
    const keyset = await api.getKeyPair();
    const { isOwner } = settings.getDeprecatedUserTeamStatus();
    await keyManager.ensureUserHasAllRequiredCredentials(
      userId,
      { password, encryptionSalt: salts.encryption, hmacSalt: salts.hmac },
      keyset.id ? keyset : null,
      isOwner === null ? null : { canManageTeam: isOwner },
    );
  }

  /** A `newDeviceToken` is only sent; storing it once the service has accepted it is up to the caller. */
  async login(fields: LoginFields, newDeviceToken?: string): Promise<SignInAnswer> {
    const { api, gRPCApi, settings, metadata } = this.#parts;
    const {
      username,
      password,
      firebaseToken: firebase_token,
      authyToken: authy_token,
      accessToken,
    } = fields;
    const email = firebase_token || accessToken ? "" : username.trim();
    const isStoredUser = username.trim().toLowerCase() === settings.getDeprecatedUserStr()?.toLowerCase();
    if (!newDeviceToken) setDeviceToken(metadata.getDeviceToken());
    const common = {
      email,
      firebase_token,
      authy_token,
      domain_sso_token: accessToken,
      device: { ...describeDevice(), ...(newDeviceToken && { token: newDeviceToken }) },
    };
    const answer = await unlessNotMigrated(
      () => gRPCApi.login({ ...common, password }),
      isStoredUser && getStoredSchema() === "v5"
        ? refuseToSendHash
        : () => api.login({ ...common, password: generateHash(password) }),
    );
    api.updateApiToken(answer.credentials.token);
    const isKnown = isStoredUser || answer.bulk_account.account.user_id === settings.getDeprecatedUserId();
    return isKnown ? { ...answer, bulk_account: withoutOlderSchema(answer.bulk_account) } : answer;
  }

  async afterLogin(login: AfterLogin): Promise<{ user: AccountRecord }> {
    const { api, settings, credentialsStorage, keyManager, dispatch } = this.#parts;
    const { password, rememberPassword, isReLogin, response, authMethod } = login;
    const session = api.sessionSignal;
    const { credentials, bulk_account: user } = response;
    // With enterprise sign-on the user types no name.
    const username = login.username.trim() || user.account.email;
    const { user_id: userId } = user.account;
    credentialsStorage.deleteAllCredentials();
    await this.setUserProfile(user);
    dispatch(loggedIn({ userId, email: username, isReLogin, authMethod }));
    const teamId = user.team?.id;
    if (teamId !== undefined) dispatch(setUserTeamId({ userId: username, teamId }));
    const passwordCredentials = toPasswordCredentials(password, credentials);
    const keyset = credentials.personal_keyset as Partial<Keyset> | null | undefined;
    await keyManager.ensureUserHasAllRequiredCredentials(
      userId,
      passwordCredentials,
      keyset,
      teamOptionsOf(user),
    );
    // Deriving keys takes a moment, in which the user may have logged out in another window.
    session.throwIfAborted();
    this.#keepToken(credentials.token, rememberPassword);
    await settings.setDeprecatedUserStr(username);
    await settings.setDeprecatedUserId(userId);
    await storeAccount(settings, user);
    return { user };
  }

  async changeUsername(email: string, securityToken: string, otpToken?: string): Promise<void> {
    const { api, settings } = this.#parts;
    await api.changeEmail({ email, security_token: securityToken, otp_token: otpToken });
    await settings.setDeprecatedUserStr(email);
  }

  /** Forgets the user on this device. */
  async logout(): Promise<void> {
    const { settings, credentialsStorage } = this.#parts;
    this.resetApiCredentials();
    credentialsStorage.deleteAllCredentials();
    LocalStorage.removeDeprecatedLocalhost();
    await settings.clearData();
    await settings.generateData();
  }

  /** The account's key data for a new password, and the cryptor with which to re-encrypt its records. */
  async getDataFromNewPassword(newPassword: string, isRecovery = false) {
    const { api, keyManager } = this.#parts;
    const specs = await api.regenerateSpecs();
    const credentials = toPasswordCredentials(newPassword, specs);
    return {
      cryptor: legacyPasswordCryptor(specs.salt, specs.hmac_salt, newPassword),
      data: {
        ...specs,
        new_password: generateHash(newPassword),
        personal_keyset: await keyManager.reencryptPersonalPrivateKey(credentials, isRecovery),
      },
    };
  }

  async changePassword(body: BodyOf<"changePassword">, newPassword: string): Promise<void> {
    const { token, ...salts } = await namingDoubt(this.#parts.api.changePassword(body));
    await this.#applyNewPassword(newPassword, token, salts);
  }

  async changePasswordWithSecurityToken(
    body: BodyOf<"changePasswordWithSecurityToken">,
    newPassword: string,
  ): Promise<void> {
    const { token, cryptospec } = await namingDoubt(this.#parts.api.changePasswordWithSecurityToken(body));
    await this.#applyNewPassword(newPassword, token, cryptospec);
  }

  /** Resolves to the account's records as the service has them now. */
  async recoverAccount(body: BodyOf<"accountRecovery">, newPassword: string) {
    const { token, personal_keyset, terminal_objects, ...salts } = await namingDoubt(
      this.#parts.api.accountRecovery(body),
    );
    await this.#applyNewPassword(
      newPassword,
      token,
      salts,
      personal_keyset as Partial<Keyset> | null | undefined,
    );
    return { terminalObjects: terminal_objects };
  }

  updateApiCredentials(token: string | null): void {
    if (token) this.#parts.api.updateApiToken(token);
  }

  resetApiCredentials(): void {
    this.#parts.api.updateApiToken(LOGGED_OUT);
  }

  /** Whether there is a session token, even an expired one. */
  get authorized(): boolean {
    const { api_token: token } = this.#parts.api;
    return token !== "" && token !== LOGGED_OUT;
  }

  /** The signed-in user's profile as the service has it now. */
  async fetchUserProfile(): Promise<AccountRecord> {
    return withoutOlderSchema(await this.#parts.api.bulkAccount());
  }

  async updateUserProfile(): Promise<AccountRecord> {
    const { api, settings } = this.#parts;
    const session = api.sessionSignal;
    const account = await this.fetchUserProfile();
    session.throwIfAborted();
    LocalStorage.setServiceOfAccount(findNamedService());
    // Another device may have changed the address, and the next log-in here must name the new one.
    if (settings.getDeprecatedUserStr()) await settings.setDeprecatedUserStr(account.account.email);
    await this.setUserProfile(account);
    return account;
  }

  async setUserProfile(profile: AccountRecord): Promise<void> {
    const { settings, dispatch } = this.#parts;
    const { account, team } = profile;
    LocalStorage.setDeprecatedEncryptionSchema(accountFeatureToggles(profile).encryption_schema);
    await settings.setAccountFacts({
      two_factor_auth: account.two_factor_auth ?? false,
      authorizedFeatures: account.authorized_features ?? {},
      ...(account.team && team
        ? {
            is_team: true,
            is_owner: team.is_owner,
            teamPermissions: team.team_permissions ?? [],
            teamInfo: { owner: team.owner, owner_id: team.owner_id },
          }
        : { is_team: false, is_owner: undefined, teamPermissions: [] }),
    });
    dispatch(setUserProfile(profile));
  }

  async #applyNewPassword(
    password: string,
    token: string,
    salts: Salts,
    keyset?: Partial<Keyset> | null,
  ): Promise<void> {
    const { api, credentialsStorage, keyManager } = this.#parts;
    api.updateApiToken(token);
    const isRemembered = credentialsStorage.passwordRememberStatus() !== "not-remembered";
    await keyManager.changePassword(toPasswordCredentials(password, salts), keyset);
    this.#keepToken(token, isRemembered);
  }

  #keepToken(token: string, isRemembered: boolean): void {
    const { credentialsStorage } = this.#parts;
    if (isRemembered) credentialsStorage.setApiKey(token);
    else credentialsStorage.deleteAllPersistedCredentials();
  }
}

const toPasswordCredentials = (password: string, { salt, hmac_salt }: Salts) => ({
  password,
  encryptionSalt: salt,
  hmacSalt: hmac_salt,
});

/**
 * An account that this device has seen with schema "v5" keeps it. With "v3" the service would get the password's
 * hash, and could set a host's Mosh command and agent forwarding, which that schema leaves unencrypted.
 */
function withoutOlderSchema(profile: AccountRecord): AccountRecord {
  if (getStoredSchema() !== "v5") return profile;
  const feature_toggles = { ...profile.account.feature_toggles, encryption_schema: "v5" } as const;
  return { ...profile, account: { ...profile.account, feature_toggles } };
}

/** No account goes back to the older sign-in: whoever says so of this one is after the password's hash. */
function refuseToSendHash(): never {
  throw new SafeToLogError("The service asks for the older sign-in of an account that has left it");
}

/** For a new password: if only the answer was lost, the service has it, and would refuse the old one without a reason. */
async function namingDoubt<Answer>(change: Promise<Answer>): Promise<Answer> {
  try {
    return await change;
  } catch (error) {
    if (!HttpError.networkError(error) && !hasStatus(error, 502, 504)) throw error;
    const message =
      "Network error. Your new password may be in force all the same: if the old one is refused, use the new one.";
    throw new RequestError({ status: 0, message, cause: error });
  }
}

async function unlessNotMigrated<Answer>(
  byProof: () => Promise<Answer>,
  byHash: () => Promise<Answer>,
): Promise<Answer> {
  try {
    return await byProof();
  } catch (error) {
    if (!(error instanceof NotMigratedError)) throw error;
    return byHash();
  }
}
