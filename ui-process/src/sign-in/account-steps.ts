import { fromPromise } from "xstate";
import * as account from "#shared/actions/account.ts";
import type { RequestFamily } from "#shared/actions/create-request.ts";
import { dispatchRequest, type WorkflowRunner } from "#shared/actions/requests.ts";
import type { SsoProvider } from "#shared/cloud/sign-on.ts";
import { getAuthMethod, type LoginParams } from "./form/authorization-state.ts";
import type { ReCaptchaError } from "./sign-in-errors.ts";

/** What a machine has the form logic do. */
export interface FormCallbacks {
  handleSignUp(email: string): void;
  /** Also settles well when a one-time code is still needed. */
  handleSignIn(params: LoginParams): Promise<void>;
  /** Both give whether the provider has answered; false when the user has left it. */
  signInWithSso(provider: SsoProvider): Promise<boolean>;
  signInWithEnterpriseSso(email: string): Promise<boolean>;
  resetSsoListener(): void;
}

/** What a sign-on outside the window has brought. */
export interface SsoResult {
  email: string;
  firebaseToken: string;
  accessToken?: string;
  isSsoLogin: boolean;
  isSsoSignUp: boolean;
  provider?: SsoProvider;
}

export type SignOnWay = SsoProvider | "enterprise";

interface LogInOptions {
  rememberPassword: boolean;
  reLogIn: boolean;
}

/** The events that both sign-in machines know. */
export type AccountEvent =
  | { type: "CHANGE_EMAIL"; data: string }
  | { type: "CHANGE_PASSWORD"; data: string }
  | { type: "CHANGE_OTP_TOKEN"; data: string }
  | { type: "CHANGE_EMAIL_VERIFICATION_CODE"; data: string }
  | { type: "CHANGE_CAPTCHA"; data: string }
  | { type: "CAPTCHA_FAILED"; data: ReCaptchaError }
  | { type: "CHANGE_SSO_DATA"; data: SsoResult }
  | { type: "CLEAR_ERROR" }
  | { type: "SIGN_IN_WITH_SSO"; data: SsoProvider }
  | { type: "SIGN_IN_WITH_ESSO" }
  | { type: "GO_TO_SIGN_UP_PASSWORD_SCREEN" }
  | { type: "GO_TO_LOG_IN_PASSWORD_SCREEN" }
  | { type: "GO_TO_OTP_SCREEN" }
  | { type: "CHECK_IF_EMAIL_AVAILABLE" }
  | { type: "CHECK_IF_EMAIL_VERIFICATION_CODE_IS_VALID" }
  | { type: "RESEND_EMAIL_VERIFICATION_CODE" }
  | { type: "SIGN_UP" }
  | { type: "SIGN_UP_WITH_SSO"; data: { email: string; firebaseToken: string; authMethod: string } }
  | { type: "LOG_IN_WITH_EMAIL"; data: LogInOptions }
  | { type: "LOG_IN_WITH_OTP"; data: LogInOptions }
  | {
      type: "LOG_IN_WITH_SSO";
      data: Pick<LoginParams, "username" | "accessToken" | "firebaseToken" | "isReLogin">;
    }
  | { type: "FORGOT_PASSWORD"; data?: { resetPasswordValue: string } }
  | { type: "BACK" };

export type SendAccountEvent = (event: AccountEvent) => void;

/** A request to the background process, as a state of a machine invokes it. */
const requestActor = <Payload, Answer>(runner: WorkflowRunner, family: RequestFamily<Payload, Answer>) =>
  fromPromise<Answer, Payload>(({ input }) => dispatchRequest(runner, family, input));

/** The work that both sign-in machines wait for. `form` gives the callbacks as they are now. */
export function accountActors(runner: WorkflowRunner, form: () => FormCallbacks) {
  return {
    queryEnterprise: requestActor(runner, account.queryWhetherUserEnterpriseSso),
    queryAvailable: requestActor(runner, account.queryWhetherEmailIsAvailable),
    sendCode: requestActor(runner, account.sendEmailVerificationCode),
    checkCode: requestActor(runner, account.queryWhetherEmailVerificationCodeIsValid),
    emailSignUp: requestActor(runner, account.emailSignUp),
    ssoSignUp: requestActor(runner, account.ssoSignUp),
    resetPassword: requestActor(runner, account.resetPassword),
    logIn: fromPromise<void, LoginParams>(({ input }) => form().handleSignIn(input)),
    signOn: fromPromise<boolean, { way: SignOnWay; email: string }>(({ input: { way, email }, signal }) => {
      // Leaving the waiting state closes the provider's window.
      signal.addEventListener("abort", () => form().resetSsoListener());
      return way === "enterprise" ? form().signInWithEnterpriseSso(email) : form().signInWithSso(way);
    }),
  };
}

/** Nothing empty is sent as a token. */
export const checkedEmail = ({ email, recaptchaToken }: { email: string; recaptchaToken: string }) => ({
  email,
  recaptcha: recaptchaToken || undefined,
});

type LogInEvent = Extract<AccountEvent, { type: "LOG_IN_WITH_EMAIL" | "LOG_IN_WITH_SSO" }>;

/** The machines keep these, so that a one-time code or a confirmation by mail repeats the very same attempt. */
export function toLoginParams(typed: { email: string; password: string }, event: LogInEvent): LoginParams {
  const { email: username, password } = typed;
  if (event.type === "LOG_IN_WITH_SSO") return { ...event.data, password, rememberPassword: true };
  const { rememberPassword, reLogIn: isReLogin } = event.data;
  return { username, password, rememberPassword, isReLogin };
}

/** Signs up in the way by which the user has come. */
export function signUpEvent(ssoData: SsoResult | undefined): AccountEvent {
  if (!ssoData?.isSsoSignUp) return { type: "SIGN_UP" };
  const { email, firebaseToken, provider } = ssoData;
  return { type: "SIGN_UP_WITH_SSO", data: { email, firebaseToken, authMethod: getAuthMethod(provider) } };
}
