import type { BodyOf } from "../cloud/operations.ts";
import type { SsoProvider } from "../cloud/sign-on.ts";
import type { Failure } from "../failure.ts";
import { createAction } from "./create-action.ts";
import { createRequest } from "./create-request.ts";

/** The account as the cloud service describes it; further fields are carried along. */
export interface UserProfile {
  username?: string;
  account: {
    user_id?: number | null;
    email?: string;
    team?: boolean;
    full_name?: string;
    two_factor_auth?: boolean;
    [field: string]: unknown;
  };
  team?: { id?: number; is_owner?: boolean; [field: string]: unknown } | null;
  [field: string]: unknown;
}

export interface UserDevice {
  id: number;
  name: string;
  mobile_type: string;
  [field: string]: unknown;
}

/** A password together with the one-time code that a protected account asks for. */
interface Confirmation {
  password: string;
  authyToken?: string;
}

export const refreshUserProfile = createRequest<void, UserProfile>("REFRESH_USER_PROFILE");
export const setUserProfile = createAction<UserProfile>("SET_USER_PROFILE");
export const updateUserFullName = createRequest<{ firstName: string; lastName: string }, unknown>(
  "UPDATE_USER_FULL_NAME",
);

export const setEmailPreferences = createRequest<BodyOf<"setEmailPreferences">, unknown>(
  "SET_EMAIL_PREFERENCES",
);
/** Takes the first five digits of a password's SHA-1, and gives the breached hashes that begin so, as `SUFFIX:COUNT` lines. */
export const getBreachedHashes = createRequest<string, string>("GET_BREACHED_HASHES");

export const login = createRequest<
  {
    username: string;
    password: string;
    rememberPassword: boolean;
    accessToken?: string;
    firebaseToken?: string;
    authyToken?: string;
    isReLogin?: boolean;
    authMethod?: string;
  },
  unknown
>("LOGIN");
export const loggedIn = createAction<{
  userId: number;
  email: string;
  isReLogin?: boolean;
  authMethod?: string;
}>("LOGGED_IN");
/** Records the team of the user who has signed in; `userId` is their e-mail address. */
export const setUserTeamId = createAction<{ userId: string; teamId: number }>("SET_USER_TEAM_ID");
/** `isRestored` if the device has remembered the user: the service then only confirms it, some time after the start. */
export const signedIn = createAction<{ isRestored: boolean }>("SIGNED_IN");

/** What the account has not got, by the names of its kinds. */
export type UnsentData = { count: number; singular: string; plural: string }[];

/** What is never sent to the account, so that no log-in brings it back. */
export interface DeviceOnlyData {
  list: UnsentData;
  /** The list has no keys, identities or logins, which are only sent while their sync is on. */
  areKeysKept: boolean;
  /** The ids of the biometric keys. */
  sepKeys: number[];
}

export const findDeviceOnlyData = createRequest<void, DeviceOnlyData>("FIND_DEVICE_ONLY_DATA");

export interface LogoutFailure extends Failure {
  unsent?: UnsentData;
}

export interface LogoutRequest {
  /** Biometric keys exist only on this device. */
  keepSepKeys?: boolean;
  /** The user knows what has not been sent, and gives it up. */
  discardsUnsent?: boolean;
}

/**
 * Closes the terminals, sends what only this device has, and then erases everything. If something cannot be sent,
 * nothing is erased, and the `LogoutFailure` names it.
 */
export const logout = createRequest<LogoutRequest | undefined, unknown>("LOGOUT");
/** Gives up a log-out that is still sending. */
export const cancelLogout = createAction("CANCEL_LOGOUT");

export const emailSignUp = createRequest<
  {
    email: string;
    password: string;
    recaptcha?: string;
    emailVerificationCode?: string;
    rememberPassword?: boolean;
    authMethod?: string;
  },
  unknown
>("EMAIL_SIGN_UP");
export const ssoSignUp = createRequest<
  {
    firebaseToken: string;
    password: string;
    email: string;
    rememberPassword?: boolean;
    authMethod?: string;
  },
  unknown
>("SSO_SIGN_UP");
export const detectSsoAction = createRequest<
  { firebase_token?: string; apple_id_token?: string },
  { action: string; email: string; firebase_token: string }
>("DETECT_SSO_ACTION");

interface CheckedEmail {
  email: string;
  recaptcha?: string;
}

/** Whether the address belongs to an enterprise that uses single sign-on. */
export const queryWhetherUserEnterpriseSso = createRequest<CheckedEmail, boolean>(
  "QUERY_WHETHER_USER_ENTERPRISE_SSO",
);
/**
 * Fails for an address that has an account. A user's former address can be free for a sign-up while a log-in still
 * takes it.
 */
export const queryWhetherEmailIsAvailable = createRequest<
  CheckedEmail & { purpose: "sign-up" | "log-in" },
  void
>("QUERY_WHETHER_EMAIL_IS_AVAILABLE");
export const sendEmailVerificationCode = createRequest<CheckedEmail, void>("SEND_EMAIL_VERIFICATION_CODE");
/** Shows the last mail to this address once more, if the program's own service has sent it in this run. */
export const showMailAgain = createRequest<string, void>("SHOW_MAIL_AGAIN");
/** Fails for a wrong code. */
export const queryWhetherEmailVerificationCodeIsValid = createRequest<{ email: string; code: string }, void>(
  "QUERY_WHETHER_EMAIL_VERIFICATION_CODE_IS_VALID",
);

export const changeUsername = createRequest<
  { username: string; password: string; authyToken?: string },
  unknown
>("CHANGE_USERNAME");
export const changePassword = createRequest<
  { oldPassword: string; newPassword: string; authyToken?: string },
  unknown
>("CHANGE_PASSWORD");
export const deleteAccount = createRequest<Confirmation, unknown>("DELETE_ACCOUNT");
/**
 * Only after the local key is lost. With the account's password, its data comes back from the service afterwards;
 * without, the device also forgets its user.
 */
export const removeLocalData = createRequest<Confirmation | undefined, void>("REMOVE_LOCAL_DATA");
export const recoverAccount = createRequest<
  { securityToken: string; newPassword: string; authyToken?: string },
  unknown
>("RECOVER_ACCOUNT");
export const resetPassword = createRequest<string, unknown>("RESET_PASSWORD");
export const confirmEmail = createRequest<void, unknown>("CONFIRM_EMAIL");
export const sendVerificationCode = createRequest<void, { now: string; next_retry_available_at: string }>(
  "SEND_VERIFICATION_CODE",
);

export const securityToken = createRequest<string, string>("SECURITY_TOKEN");
export const securityTokenCacheStatus = createRequest<void, { shouldRetrieveToken: boolean }>(
  "SECURITY_TOKEN_CACHE_STATUS",
);
export const refreshSecurityToken = createRequest<{ password: string }, { token: string } | null>(
  "REFRESH_SECURITY_TOKEN",
);
export const getSecurityTokenFromCache = createRequest<void, { token: string } | null>(
  "GET_SECURITY_TOKEN_FROM_CACHE",
);

interface OneTimeCode {
  security_token: string;
  otp_token: string;
}

/** How long the dialog says that two-factor sign-in is on before it closes. */
export const TWO_FACTOR_SUCCESS_MS = 3000;

export const enable2FA = createRequest<OneTimeCode, unknown>("ENABLE_2FA");
export const disable2FA = createRequest<OneTimeCode, unknown>("DISABLE_2FA");
export const otpRegisterProviderAuthy = createRequest<string, unknown>("OTP_REGISTER_PROVIDER_AUTHY");
export const otpRegisterProviderTotp = createRequest<void, { secret: string; otpauth_url: string }>(
  "OTP_REGISTER_PROVIDER_TOTP",
);

export const migrateToNewCryptoSystem = createRequest<{ password: string }, unknown>(
  "MIGRATE_TO_NEW_CRYPTO_SYSTEM",
);
export const resetPasswordAndMigrateToNewCryptoSystem = createRequest<
  { code: string; newPassword: string; authyToken?: string },
  unknown
>("RESET_PASSWORD_AND_MIGRATE_TO_NEW_CRYPTO_SYSTEM");
export const getStaleEncryptionDevicesList = createRequest<
  void,
  { objects: { id: number; name: string; latest_activity: string }[] }
>("GET_STALE_ENCRYPTION_DEVICES_LIST");

/** The token with which the portal for feature requests knows the user. */
export const getProductboardToken = createRequest<void, { jwt: string }>("GET_PRODUCTBOARD_TOKEN");

export const getUserDevices = createRequest<void, UserDevice[]>("GET_USER_DEVICES");
export const setUserDevices = createAction<UserDevice[]>("SET_USER_DEVICES");
export const logoutDevice = createRequest<UserDevice, unknown>("LOGOUT_DEVICE");

/** Both wait until the user is back from the provider, and fail with `UserCancelDialogueError` when the attempt is abandoned. */
export const signInWithFirebaseSso = createRequest<
  { provider: SsoProvider; windowId: number },
  { firebaseToken: string }
>("SIGN_IN_WITH_FIREBASE_SSO");
export const signInWithWorkOsSso = createRequest<
  { email: string; windowId: number },
  { accessToken: string }
>("SIGN_IN_WITH_WORK_OS_SSO");
/** Abandons the sign-on that is under way. */
export const resetSsoAuthorization = createAction("RESET_SSO_AUTHORIZATION");
/** From the background process when it stops waiting, from main when the provider's window has been closed. */
export const ssoAttemptEnded = createAction<{ requestId: string }>("SSO_ATTEMPT_ENDED");

/** Sign-ins that go through the browser: the main process opens the page, and the returning link continues them. */
export const signInWithSso = createAction<{ provider: string; requestId: string; accountSite: string }>(
  "SIGN_IN_WITH_SSO",
);
export const signInWithEnterpriseSso = createAction<{
  email: string;
  requestId: string;
  accountSite: string;
}>("SIGN_IN_WITH_ENTERPRISE_SSO");
export const continueSso = createAction<{ email: string; firebaseToken: string; requestId: string }>(
  "CONTINUE_SSO",
);
export const continueEnterpriseSso = createAction<{ accessToken: string; requestId: string }>(
  "CONTINUE_ENTERPRISE_SSO",
);
