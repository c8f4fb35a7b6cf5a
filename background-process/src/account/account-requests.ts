import { call, put, race, select, take } from "typed-redux-saga";
import * as requests from "#shared/actions/account.ts";
import { callRequest, serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { RequestError } from "#shared/failure.ts";
import { attemptAsync } from "#shared/result.ts";
import { getInAppMessages } from "#shared/state/in-app-messages.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { sync, tryFixSharingSetup } from "#shared/state/sync.ts";
import {
  accountFeatureToggles,
  isTeamSelector,
  userIdSelector,
  usernameSelector,
} from "#shared/state/user.ts";
import { toAuthFailure, toChangePasswordFailure } from "../api/account-failure.ts";
import { applySettings, pendingSettings } from "../sync/settings-changes.ts";
import type { ApiFacade } from "./api-facade.ts";
import type { LoginFields } from "./auth-service.ts";
import { fetchBreachedHashes } from "./breached-hashes.ts";
import { findDeviceOnlyData } from "./device-only-data.ts";
import { sendBeforeLogout } from "./send-before-logout.ts";
import { serveSignOn } from "./sign-on.ts";
import { storeAccount } from "./user-profile.ts";

/** Unless told otherwise, an account request fails with a message that the user can act on. */
const serve: typeof serveRequests = (family, handler, toFailure = toAuthFailure) =>
  serveRequests(family, handler, toFailure);

/** Serves the windows' account requests. */
export function* serveAccountRequests(facade: ApiFacade): Workflow {
  const { api, auth, passwordChanges, securityTokenCache } = facade;

  /** Refreshes the user profile after a change. The change counts even if the refresh fails. */
  const refreshed = async <Result>(change: Promise<Result>): Promise<Result> => {
    const result = await change;
    await attemptAsync(() => auth.updateUserProfile());
    return result;
  };

  const logIn = async (
    fields: LoginFields & { rememberPassword: boolean; isReLogin?: boolean; authMethod?: string },
    isSignUp = false,
  ) => {
    const formerToken = api.api_token;
    const response = await auth.login(fields);
    const storedId = facade.settings.getDeprecatedUserId();
    // An enterprise's sign-on may name anybody, and another account would take the place of this device's data.
    const isOther = storedId && storedId !== response.bulk_account.account.user_id;
    if ((fields.isReLogin || isSignUp) && isOther) {
      const isSuccessor = await attemptAsync(() => facade.isSuccessorOfStoredUser(response));
      if (!isSuccessor.ok || !isSuccessor.value) {
        api.updateApiToken(formerToken);
        await attemptAsync(() => api.logout(response.credentials.token));
        if (!isSuccessor.ok) throw isSuccessor.error;
        throw new RequestError({
          status: 400,
          message: "This is another account than the one on this device. Log out first.",
        });
      }
    }
    await facade.afterLogin({ isReLogin: false, ...fields, response });
  };

  yield* serve(requests.login, (fields) => logIn(fields));
  yield* serve(
    requests.emailSignUp,
    async ({ email, password, recaptcha, emailVerificationCode, authMethod }) => {
      const storedEmail = facade.settings.getDeprecatedUserStr();
      if (storedEmail && storedEmail.toLowerCase() !== email.toLowerCase())
        throw new RequestError({
          status: 400,
          message: `What is on this device belongs to ${storedEmail}. Log out first.`,
        });
      await auth.signUp({ email, password, recaptcha, email_verification_code: emailVerificationCode });
      // The next steps of the welcome flow need a session.
      await logIn({ username: email, password, rememberPassword: true, authMethod }, true);
    },
  );
  yield* serve(
    requests.ssoSignUp,
    async ({ email, password, firebaseToken, rememberPassword = true, authMethod }) => {
      await auth.signUp({ email: "", password, firebase_token: firebaseToken });
      await logIn({ username: email, password, firebaseToken, rememberPassword, authMethod }, true);
    },
  );
  yield* serve(requests.detectSsoAction, (tokens) => api.detectSsoAction(tokens));
  yield* serveSignOn(api);
  yield* serve(requests.getBreachedHashes, fetchBreachedHashes);
  yield* serve(requests.findDeviceOnlyData, () => findDeviceOnlyData(facade));
  yield* serve(requests.logout, (payload) => logOut(facade, payload ?? {}));
  yield* serve(requests.refreshUserProfile, () => refreshProfile(facade));

  yield* serve(
    requests.queryWhetherUserEnterpriseSso,
    async ({ email, recaptcha }) => (await api.isEnterpriseEmail(email, recaptcha)).is_enterprise,
  );
  yield* serve(requests.queryWhetherEmailIsAvailable, async (checked) => {
    await api.checkEmailAvailable(checked);
  });
  yield* serve(requests.sendEmailVerificationCode, async ({ email, recaptcha }) => {
    await api.sendEmailCode(email, recaptcha);
  });
  yield* serve(requests.queryWhetherEmailVerificationCodeIsValid, async ({ email, code }) => {
    await api.checkEmailCode(email, code);
  });

  yield* serve(requests.securityToken, async (password) => (await facade.getSecurityToken(password)).token);
  yield* serve(requests.securityTokenCacheStatus, () => ({
    shouldRetrieveToken: securityTokenCache.shouldRetrieveToken(),
  }));
  yield* serve(requests.getSecurityTokenFromCache, () => securityTokenCache.getTokenFromCache());
  yield* serve(requests.refreshSecurityToken, ({ password }) => securityTokenCache.refreshToken(password));

  yield* serve(requests.otpRegisterProviderTotp, () => api.registerUserTotp());
  yield* serve(requests.otpRegisterProviderAuthy, (phone) => api.registerUserAuthy(phone));
  yield* serve(requests.enable2FA, (codes) => refreshed(api.enableTwoFactorAuth(codes)));
  yield* serve(requests.disable2FA, (codes) => refreshed(api.disableTwoFactorAuth(codes)));

  yield* serve(requests.changeUsername, async ({ username, password, authyToken }) => {
    const { token } = await facade.getSecurityToken(password);
    await refreshed(auth.changeUsername(username.trim(), token, authyToken));
  });
  yield* serve(requests.deleteAccount, async ({ password, authyToken }) => {
    const { token } = await facade.getSecurityToken(password);
    await api.deleteAccount({ security_token: token, otp_token: authyToken });
  });
  yield* serve(requests.updateUserFullName, (name) => refreshed(api.setFullName(name)));
  yield* serve(requests.setEmailPreferences, (preferences) => api.setEmailPreferences(preferences));
  yield* serve(requests.getProductboardToken, () => api.getProductboardToken());
  yield* serve(requests.confirmEmail, () => api.confirmEmail());
  yield* serve(requests.resetPassword, (email) => api.resetPassword(email));
  yield* serve(requests.sendVerificationCode, () => api.sendVerificationCode());

  yield* serve(requests.getUserDevices, () => api.getDevices());
  yield* serve(requests.logoutDevice, function* ({ id }): Workflow<void> {
    yield* call(api.logoutDevice, id);
    yield* put(requests.setUserDevices(yield* call(api.getDevices)));
  });
  yield* serve(requests.getStaleEncryptionDevicesList, () => api.getStaleEncryptionDevices());

  yield* serve(
    requests.changePassword,
    function* ({ oldPassword, newPassword, authyToken }): Workflow<void> {
      const profile = yield* callRequest(requests.refreshUserProfile, undefined);
      yield* call(() =>
        accountFeatureToggles(profile).encryption_schema === "v5"
          ? passwordChanges.changePasswordWithSecurityToken(oldPassword, newPassword, authyToken)
          : passwordChanges.changePassword({ oldPassword, newPassword, authyToken }),
      );
    },
    toChangePasswordFailure,
  );
  yield* serve(requests.recoverAccount, ({ securityToken: verificationCode, newPassword, authyToken }) =>
    refreshed(passwordChanges.recoverAccount({ verificationCode, newPassword, authyToken })),
  );
  yield* serve(requests.migrateToNewCryptoSystem, ({ password }) => migrateAccount(facade, password));
  yield* serve(
    requests.resetPasswordAndMigrateToNewCryptoSystem,
    function* ({ code, newPassword, authyToken }): Workflow<void> {
      yield* requireUser();
      yield* callRequest(requests.recoverAccount, { securityToken: code, newPassword, authyToken });
      yield* migrateAccount(facade, newPassword);
    },
  );
  yield* serve(tryFixSharingSetup, function* (password): Workflow<void> {
    const profile = yield* callRequest(requests.refreshUserProfile, undefined);
    const { encryption_schema } = accountFeatureToggles(profile);
    yield* call(() =>
      facade.tryFixSharingSetup(profile.account.user_id!, password as string, encryption_schema),
    );
  });
}

function* refreshProfile(facade: ApiFacade): Workflow<requests.UserProfile> {
  const { auth, settings } = facade;
  const wasInTeam = yield* select(isTeamSelector);
  const profile = yield* call(() => auth.updateUserProfile());
  yield* call(storeAccount, settings, profile);
  const { user_id: userId, email: username, team } = profile.account;
  if (!wasInTeam && team) yield* call(() => facade.convertUserAccountToTeamType({ userId }));
  return { ...profile, username };
}

function* requireUser(): Workflow<RootState> {
  const state: RootState = yield* select();
  if (!usernameSelector(state)) throw new RequestError({ status: 0, message: "There is no username" });
  return state;
}

/** Migrates the account to the newer encryption, then uploads all records again in the new format. */
function* migrateAccount(facade: ApiFacade, password: string): Workflow<void> {
  const state = yield* requireUser();
  const rememberStatus = facade.credentialsStorage.passwordRememberStatus();
  const profile = yield* call(() => facade.auth.updateUserProfile());
  const { encryption_schema } = accountFeatureToggles(profile);
  if (rememberStatus === "remembered-without-sharing") {
    yield* call(() => facade.tryFixSharingSetup(profile.account.user_id, password, encryption_schema));
  }
  const changes = pendingSettings(state);
  const settings = yield* call(async () => {
    const { token } = await facade.getSecurityToken(password);
    const { verifier, srp_salt: salt } = await facade.getSrpSpecs(password);
    return facade.migrateToNewCrypto(profile, { security_token: token, verifier, salt }, changes);
  });
  if (settings) yield* applySettings(settings, changes);
  yield* callRequest(requests.refreshUserProfile, undefined);
  yield* put(getInAppMessages.request());
  yield* callRequest(sync, "sync-all-data");
}

function* logOut(
  facade: ApiFacade,
  { keepSepKeys, discardsUnsent }: requests.LogoutRequest,
): Workflow<unknown> {
  const { store, settings } = facade;
  const userId = yield* select(userIdSelector);
  if (settings.getDeprecatedUserStr() && !discardsUnsent) {
    const { unsent, isCancelled } = yield* race({
      unsent: call(sendBeforeLogout, facade),
      isCancelled: take(requests.cancelLogout),
    });
    if (isCancelled) throw new RequestError({ status: 0, message: "The log-out was cancelled." });
    if (unsent?.length) {
      const message = "Not everything could be sent.";
      throw new RequestError<requests.LogoutFailure>({ status: 0, message, unsent });
    }
  }
  const sepKeys = store.getAllSepKeys();
  if (!keepSepKeys) {
    yield* call(() => Promise.all(sepKeys.map(({ public_key }) => facade.sepKeys.removeKey(public_key))));
  }
  yield* call(() => facade.logout());
  if (keepSepKeys) store.hardwareKeyRepository.bulkSetUnsyncable(sepKeys as never);
  return { userId, keepSepKeys: sepKeys.length > 0 ? keepSepKeys : undefined };
}
