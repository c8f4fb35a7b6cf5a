import { createContext, useContext, useReducer, useRef } from "react";
import { useDispatch } from "react-redux";
import {
  detectSsoAction,
  login,
  resetSsoAuthorization,
  signInWithFirebaseSso,
  signInWithWorkOsSso,
} from "#shared/actions/account.ts";
import { showDialog } from "#shared/actions/dialogs.ts";
import { dispatchRequest, type WorkflowRunner } from "#shared/actions/requests.ts";
import type { SsoProvider } from "#shared/cloud/sign-on.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { windowId } from "../../base/window/window-identity.ts";
import type { SsoResult } from "../account-steps.ts";
import { isAccessBlockedError, isOneTimeCodeError } from "../sign-in-errors.ts";
import { useReport } from "../use-report.ts";
import {
  type AuthorizationState,
  type AuthorizationType,
  authorizationForm,
  describeForm,
  getAuthMethod,
  type LoginParams,
} from "./authorization-state.ts";
import { macSingleSignIn } from "./mac-single-sign-in.ts";

export interface AuthorizationOptions {
  /** The first type, and the one to which "Back" returns. */
  defaultAuthorizationType?: AuthorizationType;
  isReLogin?: boolean;
  initialEmail?: string;
  /** Where the form was opened; for reports only. */
  from?: string;
  onSignedUp?(email: string): void;
  onLoggedIn?(): void;
  /** A sign-on, or the need of a one-time code, has switched the form to its next screen. */
  onSsoDisplayed?(): void;
}

const { actions: slice, reducer, getInitialState } = authorizationForm;

/** The logic behind every surface on which a user signs up or logs in. */
export function useAuthorizationForm(options: AuthorizationOptions) {
  const { defaultAuthorizationType = "signup", isReLogin = false, initialEmail, from } = options;
  const runner = useWorkflows();
  const dispatch = useDispatch();
  const report = useReport();
  const [stored, change] = useReducer(reducer, {
    ...getInitialState(),
    authorizationType: defaultAuthorizationType,
    initialEmail,
  });
  const state = describeForm(stored, defaultAuthorizationType);
  /** Counts the sign-ons: the result of one that the user has left must not take over the form later. */
  const signOnCount = useRef(0);

  const setType = (type: AuthorizationType) => change(slice.setAuthType(type));
  const onBack = () => setType(defaultAuthorizationType);
  const forgetSignOn = () => {
    change(slice.setSsoData(undefined));
    change(slice.setAccessToken(undefined));
  };

  async function handleSignIn(params: LoginParams): Promise<void> {
    change(slice.setLoginParams(params));
    const authMethod = getAuthMethod(state.ssoData?.provider, Boolean(params.accessToken));
    try {
      await dispatchRequest(runner, login, { ...params, isReLogin, authMethod });
    } catch (error) {
      if (isAccessBlockedError(error)) showBlockedAccess(runner);
      if (!isOneTimeCodeError(error) || params.authyToken) throw error;
      setType("login-otp-token");
      report("MFATokenScreenOpened", { from });
      return options.onSsoDisplayed?.();
    }
    options.onLoggedIn?.();
  }

  /** Gives whether there is a result; not when the user has abandoned the attempt. */
  async function signOn<Result>(
    ask: () => Promise<Result>,
    take: (result: Result) => void,
  ): Promise<boolean> {
    const count = ++signOnCount.current;
    try {
      const result = await ask();
      if (count !== signOnCount.current) return false;
      forgetSignOn();
      take(result);
      return true;
    } catch (error) {
      const isAbandoned = error instanceof UserCancelDialogueError && !error.isProcessLost;
      if (!isAbandoned && count === signOnCount.current) throw error;
      return false;
    }
  }

  const signInWithSso = (provider: SsoProvider) =>
    signOn(
      async () => dispatchRequest(runner, detectSsoAction, await obtainProviderToken(runner, provider)),
      ({ action, email, firebase_token: firebaseToken }) => {
        change(slice.setSsoData({ email, firebaseToken, provider }));
        if (action === "sign-up" && state.isWelcomeFlow) return setType("sso-signup");
        if (action === "sign-up") setType("sso-info");
        else setType(action === "link" ? "sso-link" : "sso-login");
        const opened =
          action === "sign-up" ? "encryptionPasswordInfoScreenOpened" : "enterPasswordScreenOpened";
        report(opened, { authMethod: getAuthMethod(provider), from });
        options.onSsoDisplayed?.();
      },
    );

  function signInWithEnterpriseSso(email: string) {
    report("enterpriseSsoButtonPressed", { from });
    return signOn(
      () => dispatchRequest(runner, signInWithWorkOsSso, { email, windowId: windowId() }),
      ({ accessToken }) => {
        setType("sso-login");
        report("enterPasswordScreenOpened", { authMethod: getAuthMethod(undefined, true), from });
        change(slice.setAccessToken(accessToken));
        options.onSsoDisplayed?.();
      },
    );
  }

  const actions = {
    onBack,
    handleSignIn,
    signInWithSso,
    signInWithEnterpriseSso,
    openSignUp: () => setType("signup"),
    openSignIn: () => setType("login"),
    openSetPassphrase() {
      setType("sso-signup");
      report("setPasswordScreenOpened", { authMethod: state.authMethod, from });
    },
    resetSsoData() {
      forgetSignOn();
      onBack();
    },
    updateForm(email: string, password: string) {
      change(slice.setInitialEmail(email));
      change(slice.setInitialPassword(password));
    },
    resetSsoListener() {
      signOnCount.current++;
      dispatch(resetSsoAuthorization());
    },
    setIsRememberPassword: (isRemembered: boolean) => change(slice.setIsRememberPassword(isRemembered)),
    handleSignUp: (email: string) => options.onSignedUp?.(email),
    async submitOTPToken(authyToken: string) {
      if (!state.loginParams) throw new Error("OTP token is submitted but the login params are undefined");
      await handleSignIn({ ...state.loginParams, authyToken });
    },
    handleSignOut() {
      report("logoutWarningScreenOpened", { from });
      showDialog(runner, { dialog: "LogOut", target: windowId() }).catch(() => {});
    },
  };
  return { state, actions };
}

async function obtainProviderToken(runner: WorkflowRunner, provider: SsoProvider) {
  const native = getEnvironment().platform === "mac" ? await macSingleSignIn(provider) : undefined;
  if (native?.type === "success") {
    return { firebase_token: native.firebaseToken, apple_id_token: native.appleIdToken };
  }
  const answer = await dispatchRequest(runner, signInWithFirebaseSso, { provider, windowId: windowId() });
  return { firebase_token: answer.firebaseToken };
}

export function showBlockedAccess(runner: WorkflowRunner): void {
  // The dialog may be open already, and closing it answers nothing.
  showDialog(runner, { dialog: "BlockAccess", target: "all-windows" }).catch(() => {});
}

/** The result of a sign-on as the machines keep it; nothing while the form has none. */
export function readSsoResult({
  authorizationType,
  ssoData,
  accessToken,
}: AuthorizationState): SsoResult | undefined {
  const isSsoLogin = authorizationType === "sso-login" || authorizationType === "sso-link";
  const isSsoSignUp = authorizationType === "sso-signup";
  if (!isSsoLogin && !isSsoSignUp) return undefined;
  return { email: "", firebaseToken: "", ...ssoData, accessToken, isSsoLogin, isSsoSignUp };
}

const AuthFormContext = createContext<ReturnType<typeof useAuthorizationForm> | undefined>(undefined);

export const AuthFormContextProvider = AuthFormContext.Provider;

export function useAuthFormContext() {
  const form = useContext(AuthFormContext);
  if (!form) throw new Error("useAuthFormContext must be used within a AuthFormContextProvider");
  return form;
}
