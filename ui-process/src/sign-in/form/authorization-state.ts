import { createSlice, type PayloadAction } from "@reduxjs/toolkit";
import type { SsoProvider } from "#shared/cloud/sign-on.ts";

const screens = {
  signup: "default",
  login: "default",
  "signup-only": "default",
  "signup-welcome": "welcome-flow",
  "login-welcome": "welcome-flow",
  "sso-info": "sso",
  "sso-signup": "sso",
  "sso-link": "sso",
  "sso-login": "sso",
  "login-otp-token": "otp-token",
  "re-login": "re-login",
} as const;

export type AuthorizationType = keyof typeof screens;

export interface LoginParams {
  username: string;
  password: string;
  rememberPassword: boolean;
  /** Of an enterprise's sign-on. */
  accessToken?: string;
  /** Of a sign-on with Google or Apple. */
  firebaseToken?: string;
  /** The one-time code. */
  authyToken?: string;
  isReLogin?: boolean;
}

interface SsoData {
  email: string;
  firebaseToken: string;
  provider: SsoProvider;
}

/** What one form keeps. It holds a password, so it never enters the shared state. */
export interface AuthorizationState {
  authorizationType: AuthorizationType;
  initialEmail?: string;
  initialPassword?: string;
  accessToken?: string;
  ssoData?: SsoData;
  /** Of the last attempt, which the one-time code repeats. */
  loginParams?: LoginParams;
  isRememberPassword: boolean;
}

const SsoProviderAnalyticsMap = { google: "Google Auth", apple: "Apple Auth" };

export function getAuthMethod(provider: SsoProvider | undefined, isEnterprise = false): string {
  if (isEnterprise) return "WorkOS/SSO";
  return (provider && SsoProviderAnalyticsMap[provider]) || "Email";
}

/** A form that began as a step-by-step flow stays one, whatever type it passes through. */
const currentScreen = (type: AuthorizationType, isWelcomeFlow: boolean) =>
  isWelcomeFlow ? "welcome-flow" : screens[type];

/** The state together with all that follows from it. */
export function describeForm(state: AuthorizationState, defaultType: AuthorizationType) {
  const { authorizationType: type } = state;
  const isWelcomeFlow = screens[defaultType] === "welcome-flow";
  return {
    ...state,
    isWelcomeFlow,
    currentScreen: currentScreen(type, isWelcomeFlow),
    authMethod: getAuthMethod(state.ssoData?.provider),
    showTabs: type === "signup" || type === "login",
    showRecaptchaPolicy: type === "signup",
    showSignUpPolicy: type !== "signup-only" && screens[type] !== "welcome-flow",
  };
}

const setter =
  <Field extends keyof AuthorizationState>(field: Field) =>
  (state: AuthorizationState, { payload }: PayloadAction<AuthorizationState[Field]>) => ({
    ...state,
    [field]: payload,
  });

export const authorizationForm = createSlice({
  name: "authorizationForm",
  initialState: { authorizationType: "signup", isRememberPassword: true } as AuthorizationState,
  reducers: {
    setAuthType: setter("authorizationType"),
    setInitialEmail: setter("initialEmail"),
    setInitialPassword: setter("initialPassword"),
    setAccessToken: setter("accessToken"),
    setSsoData: setter("ssoData"),
    setLoginParams: setter("loginParams"),
    setIsRememberPassword: setter("isRememberPassword"),
  },
});
