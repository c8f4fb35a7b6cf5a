/*
 * Defines the part of the welcome state machine that leads to an account, as two sets of states:
 * screens that wait for the user, and requests that invoke a service call and pick the next screen
 * from its outcome. A sign-up by email runs through the enterprise query, the availability query,
 * the mailed code, the password and its confirmation, then on to the enterprise's or the personal
 * steps. The sets refer to each other by "#id", so those ids must stay unique. Email, password,
 * code and login parameters travel in the shared context, which later requests read again.
 */
import { assertEvent, assign } from "xstate";
import { checkedEmail } from "../../sign-in/account-steps.ts";
import { isCaptchaRefusal } from "../../sign-in/captcha/captcha-refusal.ts";
import {
  isEmailVerificationRequestTimeoutPassed,
  mayResendCode,
  turnToAddress,
} from "../../sign-in/email-codes.ts";
import {
  forbiddenError,
  isEmailCodeExpiredError,
  isUserAlreadyExists,
  isVerificationCodeDidNotPassError,
  requestTimeoutError,
  unauthorizedError,
} from "../../sign-in/sign-in-errors.ts";
import { failTo, goTo, show, showImage, turnTo, type WelcomeSetup } from "./welcome-setup.ts";

/** The screens on the way to an account. */
export function accountScreens({ createStateConfig: state }: WelcomeSetup) {
  // Shared by the screens that branch off from the password screen, so that BACK returns there and
  // not to the start.
  const backToPassword = { BACK: goTo("logIn") };
  return {
    intro: state({ on: { GO_TO_AUTHORIZATION_FLOW: "startAuthorization" } }),
    startAuthorization: state({
      id: "start",
      entry: [show("startAuthorization"), "forgetSecrets"],
      on: {
        GO_TO_SIGN_UP_SCREEN: { actions: [turnTo("signUp"), "clearOutcome"] },
        GO_TO_LOG_IN_SCREEN: { actions: [turnTo("logIn"), "clearOutcome"] },
        CHECK_IF_EMAIL_AVAILABLE: "#checkEmail",
        SIGN_IN_WITH_SSO: goTo("waitingForSso"),
        SIGN_IN_WITH_ESSO: goTo("waitingForSso"),
      },
    }),
    waitingForSso: state({
      id: "waitingForSso",
      entry: [
        show("waitingForSso"),
        assign(({ context, event }) => ({
          uiState: {
            ...context.uiState,
            selectedSsoProvider: event.type === "SIGN_IN_WITH_SSO" ? event.data : "enterprise",
          },
        })),
      ],
      invoke: {
        src: "signOn",
        // The entry action has run by now, so the provider is set. It is "enterprise" for an
        // entering event other than SIGN_IN_WITH_SSO, which includes the finished enterprise query
        // that leads here without a click.
        input: ({ context }) => ({ way: context.uiState.selectedSsoProvider!, email: context.email }),
        // With a result the machine stays: the form hands that over.
        onDone: { guard: ({ event }) => !event.output, target: "startAuthorization" },
        onError: failTo("startAuthorization"),
      },
      on: {
        GO_TO_SIGN_UP_PASSWORD_SCREEN: "signUpPassword",
        GO_TO_LOG_IN_PASSWORD_SCREEN: "logIn",
        BACK: "startAuthorization",
      },
    }),
    alreadyHaveAccount: state({
      id: "alreadyHaveAccount",
      entry: [show("alreadyHaveAccount"), "forgetSecrets"],
      on: {
        GO_TO_LOG_IN_SCREEN: { target: "#checkEmail", actions: turnTo("logIn") },
        GO_TO_SIGN_UP_SCREEN: { target: "startAuthorization", actions: turnTo("signUp") },
        BACK: "startAuthorization",
      },
    }),
    dontHaveAccount: state({
      id: "dontHaveAccount",
      entry: show("dontHaveAccount"),
      on: {
        GO_TO_SIGN_UP_SCREEN: { target: "#checkAvailable", actions: turnTo("signUp") },
        GO_TO_LOG_IN_SCREEN: "startAuthorization",
        BACK: "startAuthorization",
      },
    }),
    emailVerification: state({
      id: "emailVerification",
      entry: show("emailVerification"),
      on: {
        CHECK_IF_EMAIL_VERIFICATION_CODE_IS_VALID: "#checkCode",
        RESEND_EMAIL_VERIFICATION_CODE: {
          // While the captcha shows, a resend is let through whatever mayResendCode says. If
          // neither condition holds, the event is ignored and the screen stays.
          guard: ({ context }) =>
            context.uiState.showRecaptcha || mayResendCode(context.verificationData, context.error),
          target: "#resendCode",
        },
        BACK: goTo("startAuthorization"),
      },
    }),
    signUpPassword: state({
      id: "signUpPassword",
      entry: show("signUp"),
      on: {
        HIGHLIGHT_VAULT_IMAGE: { actions: showImage("vaultHighlighted") },
        STOP_HIGHLIGHTING_VAULT_IMAGE: { actions: showImage("vault") },
        GO_TO_PASSWORD_CONFIRMATION_SCREEN: goTo("passwordConfirmation"),
        BACK: goTo("startAuthorization"),
      },
    }),
    passwordConfirmation: state({
      id: "passwordConfirmation",
      entry: show("passwordConfirmation"),
      on: { SIGN_UP: "#signingUp", SIGN_UP_WITH_SSO: "#signingUpWithSso", BACK: goTo("signUpPassword") },
    }),
    logIn: state({
      id: "logIn",
      entry: show("logIn"),
      on: {
        LOG_IN_WITH_EMAIL: { target: "#loggingIn", actions: "keepLoginParams" },
        LOG_IN_WITH_SSO: { target: "#loggingIn", actions: "keepLoginParams" },
        FORGOT_PASSWORD: goTo("forgotPassword"),
        BACK: goTo("startAuthorization"),
      },
    }),
    ipConfirmation: state({
      id: "ipConfirmation",
      entry: show("ipConfirmation"),
      on: { LOG_IN_WITH_EMAIL_VALIDATION: "#loggingIn", ...backToPassword },
    }),
    otp: state({
      id: "otp",
      entry: show("otp"),
      on: { LOG_IN_WITH_OTP: "#loginOtpRequest", ...backToPassword },
    }),
    forgotPassword: state({
      id: "forgotPassword",
      entry: show("forgotPassword"),
      on: { FORGOT_PASSWORD: "#resettingPassword", ...backToPassword },
    }),
    resetPasswordSuccess: state({
      id: "resetPasswordSuccess",
      entry: show("resetPasswordSuccess"),
      on: backToPassword,
    }),
  };
}

/** One state for each request that those screens send. */
export function accountRequests({ createStateConfig: state }: WelcomeSetup) {
  // Leaving a state stops the actor it invoked, so an answer that comes after BACK no longer moves
  // the machine. The states that sign up or log in do not take BACK, and wait for their outcome.
  const backToStart = { BACK: goTo("#start") };
  // Builds both the first sending and the resending, which differ in where a failure leads: to the
  // start, or back to the code screen. An address that turns out to have an account goes to its
  // own screen in both cases.
  const sendingCode = (failureTarget: string) =>
    state({
      invoke: {
        src: "sendCode",
        input: ({ context }) => checkedEmail(context),
        onDone: {
          target: "#emailVerification",
          actions: ["noteCodeSent", "clearOutcome"],
        },
        onError: [
          { guard: ({ event }) => isUserAlreadyExists(event.error), ...goTo("#alreadyHaveAccount") },
          failTo(failureTarget),
        ],
      },
      // The code is on its way all the same.
      on: { BACK: { target: "#start", actions: ["noteCodeSent", "clearOutcome"] } },
    });

  // In the lists of outcomes below, the first branch whose guard passes is taken, so the unguarded
  // one has to stay last.
  return {
    queryingWhetherUserEsso: state({
      id: "checkEmail",
      entry: "clearError",
      invoke: {
        src: "queryEnterprise",
        // Request states show no screen of their own, so context.screen still names the one the
        // user came from. Coming from "alreadyHaveAccount", the address is known to have an
        // account: the availability query is skipped and the password asked for.
        input: ({ context }) => checkedEmail(context),
        onDone: [
          { guard: ({ event }) => event.output, ...goTo("#waitingForSso") },
          { guard: ({ context }) => context.screen === "alreadyHaveAccount", target: "#logIn" },
          { target: "queryWhetherEmailAvailable" },
        ],
        onError: failTo("#start"),
      },
      on: backToStart,
    }),
    queryWhetherEmailAvailable: state({
      id: "checkAvailable",
      entry: assign(({ context: { verificationData, email } }) => ({
        verificationData: { ...verificationData, ...turnToAddress(verificationData, email) },
      })),
      invoke: {
        src: "queryAvailable",
        // Success means that the address is free, and "already exists" arrives as an error. A free
        // address while logging in therefore leads to "dontHaveAccount", and a taken one leads to
        // "alreadyHaveAccount" when signing up or to the password when logging in. Other errors
        // return to the start.
        input: ({ context }) => ({
          ...checkedEmail(context),
          purpose: context.uiState.isSignUpFlow ? "sign-up" : "log-in",
        }),
        onDone: [
          { guard: ({ context }) => !context.uiState.isSignUpFlow, ...goTo("#dontHaveAccount") },
          {
            // If this does not pass, the next branch opens the code screen without sending another
            // code.
            guard: ({ context }) => isEmailVerificationRequestTimeoutPassed(context.verificationData),
            target: "sendEmailVerificationCode",
          },
          goTo("#emailVerification"),
        ],
        onError: [
          { guard: ({ event }) => !isUserAlreadyExists(event.error), ...failTo("#start") },
          { guard: "isSignUpFlow", ...goTo("#alreadyHaveAccount") },
          goTo("#logIn"),
        ],
      },
      on: backToStart,
    }),
    sendEmailVerificationCode: sendingCode("#start"),
    resendEmailVerificationCode: { id: "resendCode", ...sendingCode("#emailVerification") },
    queryWhetherEmailVerificationCodeIsValid: state({
      id: "checkCode",
      entry: "clearError",
      invoke: {
        src: "checkCode",
        // The code stays in the context after this check, because signingUp sends it once more
        // along with the password.
        input: ({ context }) => ({
          email: context.email,
          code: context.verificationData.emailVerificationCode,
        }),
        onDone: goTo("#signUpPassword"),
        onError: failTo("#emailVerification"),
      },
      on: backToStart,
    }),
    signingUp: state({
      id: "signingUp",
      entry: "clearError",
      invoke: {
        src: "emailSignUp",
        input: ({ context }) => ({
          ...checkedEmail(context),
          password: context.password,
          emailVerificationCode: context.verificationData.emailVerificationCode,
          authMethod: "Email",
        }),
        onDone: "signedUp",
        onError: [
          { guard: ({ event }) => isUserAlreadyExists(event.error), ...goTo("#alreadyHaveAccount") },
          {
            // The code can be refused here although it passed its own check earlier, for instance
            // when it expired while the password was being chosen. The user then returns to the
            // code screen.
            guard: ({ event: { error } }) =>
              isEmailCodeExpiredError(error) || isVerificationCodeDidNotPassError(error),
            ...failTo("#emailVerification"),
          },
          {
            // The first captcha refusal returns to the confirmation. If the captcha was already
            // showing, the refusal falls through to the last branch and the password screen.
            guard: ({ context, event }) => isCaptchaRefusal(event.error) && !context.uiState.showRecaptcha,
            ...failTo("#passwordConfirmation"),
          },
          failTo("#signUpPassword"),
        ],
      },
    }),
    signingUpWithSso: state({
      id: "signingUpWithSso",
      invoke: {
        src: "ssoSignUp",
        // Here event is the one that entered the state, and the assertion throws if that was not
        // SIGN_UP_WITH_SSO. The password comes from the context and, being spread later, wins over
        // one in the event's data.
        input: ({ context: { password }, event }) => {
          assertEvent(event, "SIGN_UP_WITH_SSO");
          return { ...event.data, password, rememberPassword: true };
        },
        onDone: "signedUp",
        onError: [
          { guard: ({ event }) => isUserAlreadyExists(event.error), ...goTo("#alreadyHaveAccount") },
          failTo("#signUpPassword"),
        ],
      },
    }),
    signedUp: state({
      entry: ["tellSignedUp", "forgetSecrets", "clearOutcome"],
      always: [{ guard: "isOfEnterprise", target: "enterpriseFlow" }, { target: "#getPersonal" }],
    }),
    // The enterprise's own steps take the place of all that remain, and end the flow.
    enterpriseFlow: state({}),
    loggingInWithEmail: state({
      id: "loggingIn",
      invoke: {
        src: "logIn",
        // Both login events store the parameters before this state is entered. A retry from the IP
        // confirmation brings none of its own and sends the stored ones again, so they must
        // survive until the login is through.
        input: ({ context }) => context.loginParams!,
        onDone: "loggedInWithEmail",
        onError: [
          { guard: ({ event }) => forbiddenError(event.error), target: "#ipConfirmation" },
          {
            // The confirmation screen shows no error: one that another try cannot mend is shown at the password.
            guard: ({ context, event: { error } }) =>
              context.screen === "ipConfirmation" && !unauthorizedError(error) && !requestTimeoutError(error),
            target: "#ipConfirmation",
          },
          failTo("#logIn"),
        ],
      },
    }),
    loggedInWithEmail: state({
      on: {
        GO_TO_OTP_SCREEN: {
          target: "#otp",
          actions: assign(({ context }) => ({
            verificationData: { ...context.verificationData, otpToken: "" },
          })),
        },
      },
    }),
    loginOtpRequest: state({
      id: "loginOtpRequest",
      entry: "clearError",
      invoke: {
        src: "logIn",
        // Repeats the stored login with the one-time code added. A failure returns to the code
        // screen and leaves the parameters in place, so only the code has to be entered again.
        input: ({ context }) => ({ ...context.loginParams!, authyToken: context.verificationData.otpToken }),
        onDone: "loginOtpSuccess",
        onError: failTo("#otp"),
      },
    }),
    loginOtpSuccess: state({}),
    resettingPassword: state({
      id: "resettingPassword",
      entry: assign(({ context, event }) => {
        assertEvent(event, "FORGOT_PASSWORD");
        // An address given with the event replaces the one in the context. If they are equal, or
        // none is given, the sign-on data is kept; if they differ, it is dropped.
        const email = event.data?.resetPasswordValue ?? context.email;
        // A sign-on's ticket would open its own account, while screen and device named the other address.
        return { email, ssoData: email === context.email ? context.ssoData : undefined, error: undefined };
      }),
      invoke: {
        src: "resetPassword",
        // Reads the address after the entry action has stored it, so the request goes to the one
        // just entered.
        input: ({ context }) => context.email,
        onDone: "#resetPasswordSuccess",
        onError: failTo("#forgotPassword"),
      },
      on: { BACK: goTo("#logIn") },
    }),
  };
}
