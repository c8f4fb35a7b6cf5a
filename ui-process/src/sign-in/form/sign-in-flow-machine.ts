/*
 * Leads a user through sign-up, log-in, one-time token and password reset, either in one tabbed
 * form or in a welcome flow of single steps. Screens send events: handlers at the root store what
 * is typed in the context, while those of the current step move on to a request state. A request
 * state invokes an actor and picks the next step from its answer; a failure is stored by
 * keepFailure and leads to a step where the user can try again. Later requests read what earlier
 * steps left in the context, so the actions on a transition matter as much as its target.
 */
import { assertEvent, assign, type SnapshotFrom, setup } from "xstate";
import type { WorkflowRunner } from "#shared/actions/requests.ts";
import type { Failure } from "#shared/failure.ts";
import {
  type AccountEvent,
  accountActors,
  checkedEmail,
  type FormCallbacks,
  type SignOnWay,
  type SsoResult,
  toLoginParams,
} from "../account-steps.ts";
import { afterFailure } from "../captcha/captcha-refusal.ts";
import {
  type EmailCodes,
  isEmailVerificationRequestTimeoutPassed,
  mayResendCode,
  noEmailCodes,
  noteCodeSent,
  turnToAddress,
} from "../email-codes.ts";
import {
  isEmailCodeExpiredError,
  isUserAlreadyExists,
  isVerificationCodeDidNotPassError,
} from "../sign-in-errors.ts";
import type { LoginParams } from "./authorization-state.ts";

export interface SignInOptions {
  /** One question after the other, rather than one form with tabs. */
  isWelcomeFlow?: boolean;
  /**
   * Only the first choice: entering signUpStart or logInStart overwrites it, and the checks of the
   * address then branch on the value those screens left.
   */
  isSignUpFlow?: boolean;
  /** The address to begin with. */
  email?: string;
}

/**
 * Lives as long as the machine, so a value stays when the step changes and a later request can use
 * it. A step that must not see an old value clears it itself, as start does with ssoData and
 * GO_TO_OTP_SCREEN with otpToken.
 */
interface SignInContext extends EmailCodes, Required<SignInOptions> {
  email: string;
  password: string;
  otpToken: string;
  isSignUpEmailVerificationExperimentOn: boolean;
  error?: Failure;
  ssoProvider?: SignOnWay;
  ssoData?: SsoResult;
  recaptchaToken: string;
  /** Holds from a refusal for a missing captcha until the service gives another answer. */
  showRecaptcha: boolean;
  /**
   * Written by keepLoginParams before a log-in begins and kept after it, because the one-time
   * token step and LOG_IN_WITH_EMAIL_EMAIL_VALIDATION, which carries no data, repeat that same
   * log-in.
   */
  loginParams?: LoginParams;
}

export type SignInEvent =
  | AccountEvent
  | { type: "CHANGE_SIGN_UP_EMAIL_VERIFICATION_EXPERIMENT"; data: boolean }
  | { type: "START_WELCOME_FLOW" }
  | { type: "GO_TO_SIGN_UP_START_SCREEN" }
  | { type: "GO_TO_LOG_IN_START_SCREEN" }
  | { type: "GO_TO_SIGN_UP_EMAIL_SCREEN" }
  | { type: "GO_TO_LOG_IN_EMAIL_SCREEN" }
  | { type: "LOG_IN" }
  | { type: "LOG_IN_WITH_EMAIL_EMAIL_VALIDATION" };

/**
 * Parts to spread into transitions. The const assertions keep the action and guard names literal,
 * which the typed setup needs to check them.
 */
const keep = { actions: "keepFailure" } as const;
/**
 * Drops the captcha demand along with the error, so the step that is opened starts without the
 * outcome of the one that is left.
 */
const back = (target: string) => ({ target, actions: "clearOutcome" }) as const;

/** Somebody may have signed up with the address since it was checked: the refusal belongs to that field. */
const takenAddress = { guard: "isAddressTaken", target: "#checkingEmailError", ...keep } as const;

/** In the tabbed form, a step that is left leads back to the form. */
const orTabbedForm = (target: string, tabbed = "#idle") =>
  [
    { guard: "isTabbed", target: tabbed, ...keep },
    { target, ...keep },
  ] as const;

/**
 * Shared by the tabbed form and both start screens. If a provider is chosen while another is
 * awaited, the waiting state is left and entered again: the running sign-on is stopped and the
 * entry action records the new choice.
 */
const signOnEvents = {
  SIGN_IN_WITH_SSO: { target: "#signingInWithSso", reenter: true },
  SIGN_IN_WITH_ESSO: { target: "#signingInWithEsso", reenter: true },
} as const;

/**
 * Both ways of submitting an address begin with the enterprise query; isSignUpFlow, not the event,
 * decides what follows. The error step uses the same events, so a corrected address can be
 * submitted from there directly.
 */
const emailEvents = {
  CHECK_IF_EMAIL_AVAILABLE: "#queryingWhetherUserEsso",
  LOG_IN: "#queryingWhetherUserEsso",
  BACK: back("#start"),
} as const;

/** Runs the account requests of `AuthorizationForm`, and decides which of its steps is on the screen. */
export function signInFlowMachine(runner: WorkflowRunner, form: () => FormCallbacks) {
  // The callbacks are passed as a function and fetched when an action runs, so the machine need
  // not be built again when the form renders with new ones.
  const machine = setup({
    types: { context: {} as SignInContext, events: {} as SignInEvent, input: {} as SignInOptions },
    actors: accountActors(runner, form),
    guards: {
      isTabbed: ({ context }) => !context.isWelcomeFlow,
      // Limited to the welcome flow because only that has a separate address step to return to.
      // Events without an error, such as those from the screens, never match.
      isAddressTaken: ({ context, event }) =>
        context.isWelcomeFlow && "error" in event && isUserAlreadyExists(event.error),
      isSignUpFlow: ({ context }) => context.isSignUpFlow,
      // Tells a user who came by a sign-on from one who typed an address. For the first, going
      // back means the start, whose entry action drops the sign-on data.
      hasSsoData: ({ context }) => context.ssoData !== undefined,
    },
    actions: {
      clearError: assign({ error: undefined }),
      clearOutcome: assign({ error: undefined, showRecaptcha: false }),
      keepFailure: assign(({ context, event }) => {
        // The tabbed form obtains a token before every sign-up, unasked.
        const wasObtained = context.showRecaptcha || !context.isWelcomeFlow;
        const token = context.recaptchaToken;
        const { error, showRecaptcha } = afterFailure("error" in event && event.error, {
          wasObtained,
          token,
        });
        // In the tabbed form the flag stays false whatever afterFailure answers; only the welcome
        // flow can be left with a captcha to show.
        return { error, showRecaptcha: showRecaptcha && context.isWelcomeFlow };
      }),
      keepLoginParams: assign(({ context, event }) => {
        // Throws if the action is ever attached to another event, since only these two carry what
        // toLoginParams needs. The old error goes here because the log-in states do not clear it
        // on entry.
        assertEvent(event, ["LOG_IN_WITH_EMAIL", "LOG_IN_WITH_SSO"]);
        return { loginParams: toLoginParams(context, event), error: undefined };
      }),
      noteCodeSent: assign(({ context }) => noteCodeSent(context, context.email)),
      tellSignedUp: ({ context }) => form().handleSignUp(context.email),
    },
  });

  // Configuration for both waiting states. The enterprise one is also entered by the finished
  // enterprise query, not just by a button, so an event other than SIGN_IN_WITH_SSO has to count
  // as "enterprise".
  const waitingForProvider = machine.createStateConfig({
    entry: assign(({ event }) => ({
      ssoProvider: event.type === "SIGN_IN_WITH_SSO" ? event.data : "enterprise",
      error: undefined,
    })),
    invoke: {
      src: "signOn",
      // Entry actions run before the invocation, so ssoProvider is set by the time this reads it.
      input: ({ context }) => ({ way: context.ssoProvider!, email: context.email }),
      // With a result the machine stays: the form hands that over.
      onDone: { guard: ({ event }) => !event.output, target: "#start" },
      onError: { target: "#start", ...keep },
    },
    on: {
      GO_TO_SIGN_UP_PASSWORD_SCREEN: "#signUpPassword",
      GO_TO_LOG_IN_PASSWORD_SCREEN: "#logInPassword",
      BACK: back("#start"),
    },
  });
  // A successful log-in is not a final state: the form may still ask for a one-time token. The
  // token field is emptied for that, while loginParams stays for the repeated request.
  const loggedIn = machine.createStateConfig({
    on: { GO_TO_OTP_SCREEN: { target: "#otpFlow", actions: assign({ otpToken: "" }) } },
  });

  return machine.createMachine({
    // The one place where isWelcomeFlow gets its value; no action changes it. The machine begins
    // in idle even for a welcome flow, and START_WELCOME_FLOW then passes through start, which
    // sends a tabbed form straight back to idle.
    context: ({ input: { isWelcomeFlow = false, isSignUpFlow = false, email = "" } }) => ({
      ...noEmailCodes,
      isWelcomeFlow,
      isSignUpFlow,
      email,
      password: "",
      otpToken: "",
      isSignUpEmailVerificationExperimentOn: false,
      recaptchaToken: "",
      showRecaptcha: false,
    }),
    initial: "idle",
    on: {
      CHANGE_EMAIL: { actions: assign({ email: ({ event }) => event.data }) },
      CHANGE_PASSWORD: { actions: assign({ password: ({ event }) => event.data }) },
      CHANGE_OTP_TOKEN: { actions: assign({ otpToken: ({ event }) => event.data }) },
      CHANGE_EMAIL_VERIFICATION_CODE: {
        actions: assign({ emailVerificationCode: ({ event }) => event.data }),
      },
      CHANGE_CAPTCHA: { actions: assign({ recaptchaToken: ({ event }) => event.data }) },
      CAPTCHA_FAILED: { actions: assign({ error: ({ event }) => event.data }) },
      CHANGE_SSO_DATA: { actions: assign({ ssoData: ({ event }) => event.data }) },
      CHANGE_SIGN_UP_EMAIL_VERIFICATION_EXPERIMENT: {
        actions: assign({ isSignUpEmailVerificationExperimentOn: ({ event }) => event.data }),
      },
      CLEAR_ERROR: { actions: "clearError" },
    },
    states: {
      idle: {
        id: "idle",
        initial: "unknown",
        on: {
          ...signOnEvents,
          START_WELCOME_FLOW: "#start",
          LOG_IN: "queryingWhetherUserEsso",
          SIGN_UP: "signingUp",
        },
        states: {
          unknown: {},
          logInWithEmail: {
            id: "logInWithEmail",
            on: {
              LOG_IN_WITH_EMAIL: { target: "#loggingInWithEmail", actions: "keepLoginParams" },
              // Another address may belong to an enterprise.
              CHANGE_EMAIL: { target: "unknown", actions: assign({ email: ({ event }) => event.data }) },
            },
          },
          signingInWithSso: { id: "signingInWithSso", ...waitingForProvider },
          signingInWithEsso: { id: "signingInWithEsso", ...waitingForProvider },
        },
      },
      start: {
        id: "start",
        entry: assign({ ssoData: undefined, ssoProvider: undefined }),
        always: [
          { guard: "isTabbed", target: "idle" },
          { guard: "isSignUpFlow", target: "welcomeFlow.signUpStart" },
          { target: "welcomeFlow.logInStart" },
        ],
      },
      welcomeFlow: {
        initial: "signUpStart",
        states: {
          signUpStart: {
            entry: assign({ isSignUpFlow: true }),
            on: {
              ...signOnEvents,
              GO_TO_SIGN_UP_EMAIL_SCREEN: back("signUpEmail"),
              GO_TO_LOG_IN_START_SCREEN: back("logInStart"),
            },
          },
          logInStart: {
            entry: assign({ isSignUpFlow: false }),
            on: {
              ...signOnEvents,
              GO_TO_LOG_IN_EMAIL_SCREEN: back("logInEmail"),
              GO_TO_SIGN_UP_START_SCREEN: back("signUpStart"),
            },
          },
          signUpEmail: { id: "signUpEmail", on: emailEvents },
          logInEmail: { on: emailEvents },
          checkingEmailError: { id: "checkingEmailError", on: emailEvents },
          signUpEmailVerification: {
            id: "emailCode",
            on: {
              CHECK_IF_EMAIL_VERIFICATION_CODE_IS_VALID: "#checkingCode",
              RESEND_EMAIL_VERIFICATION_CODE: {
                // After a demand for a captcha the request can be repeated at once with the token,
                // whatever mayResendCode says. When neither condition holds, the event has no
                // effect.
                guard: ({ context }) => context.showRecaptcha || mayResendCode(context, context.error),
                target: "#resendingCode",
              },
              BACK: back("signUpEmail"),
            },
          },
          signUpPassword: {
            id: "signUpPassword",
            on: {
              SIGN_UP: "#signingUp",
              SIGN_UP_WITH_SSO: "signingWithSso",
              BACK: [{ guard: "hasSsoData", ...back("#start") }, back("signUpEmail")],
            },
          },
          signingWithSso: {
            entry: "clearError",
            invoke: {
              src: "ssoSignUp",
              // The sign-on data comes from the event that led here, not from ssoData in the
              // context. Password and rememberPassword stand last, so they win over fields of the
              // same name in the event.
              input: ({ context: { password }, event }) => {
                assertEvent(event, "SIGN_UP_WITH_SSO");
                return { ...event.data, password, rememberPassword: true };
              },
              onDone: "#signedUp",
              onError: { target: "signUpPassword", ...keep },
            },
          },
          logInPassword: {
            id: "logInPassword",
            on: {
              LOG_IN_WITH_EMAIL: { target: "#loggingInWithEmail", actions: "keepLoginParams" },
              LOG_IN_WITH_SSO: { target: "loggingWithSso", actions: "keepLoginParams" },
              // The error stays meanwhile: it is what keeps the confirmation step on the screen.
              LOG_IN_WITH_EMAIL_EMAIL_VALIDATION: "#loggingInWithEmail",
              FORGOT_PASSWORD: back("forgotPassword"),
              BACK: [{ guard: "hasSsoData", ...back("#start") }, back("logInEmail")],
            },
          },
          loggingWithSso: {
            invoke: {
              src: "logIn",
              // Set for certain: the single way into this state is LOG_IN_WITH_SSO, whose
              // transition runs keepLoginParams first.
              input: ({ context }) => context.loginParams!,
              onDone: "#loggedInWithSso",
              onError: { target: "logInPassword", ...keep },
            },
          },
          forgotPassword: {
            id: "forgotPassword",
            on: {
              FORGOT_PASSWORD: {
                // The same event opens this step and submits it. From the password step it needs
                // no data; here one without data is ignored, and the entry action of
                // resettingPassword relies on that.
                guard: ({ event }) => event.data !== undefined,
                target: "#resettingPassword",
              },
              BACK: back("#backToPassword"),
            },
          },
          resetPasswordSuccess: { id: "resetPasswordSuccess", on: { BACK: back("#backToPassword") } },
        },
      },
      // "Back" makes the form forget a sign-on, so that one has to start over.
      backToPassword: {
        id: "backToPassword",
        always: [{ guard: "hasSsoData", target: "start" }, { target: "#logInPassword" }],
      },
      otpFlow: {
        id: "otpFlow",
        initial: "otpToken",
        entry: "clearError",
        states: {
          otpToken: { on: { LOG_IN_WITH_OTP: "loginOtpRequest", BACK: back("#backToPassword") } },
          loginOtpRequest: {
            entry: "clearError",
            invoke: {
              src: "logIn",
              // Repeats the log-in that was just accepted, with the token added. A refused token
              // leads back to the token step with loginParams untouched, so the user can type
              // another.
              input: ({ context }) => ({ ...context.loginParams!, authyToken: context.otpToken }),
              onDone: "loginOtpSuccess",
              onError: { target: "otpToken", ...keep },
            },
          },
          loginOtpSuccess: {},
        },
      },
      queryingWhetherUserEsso: {
        id: "queryingWhetherUserEsso",
        entry: "clearError",
        invoke: {
          src: "queryEnterprise",
          // The order of the answers counts. An enterprise address goes to its sign-on in either
          // form; otherwise the tabbed form shows its password field, and only then does
          // isSignUpFlow choose. With output false in a welcome sign-up, for example, the
          // availability query comes next.
          input: ({ context }) => checkedEmail(context),
          onDone: [
            { guard: ({ event }) => event.output, ...back("#signingInWithEsso") },
            { guard: "isTabbed", target: "#logInWithEmail" },
            { guard: "isSignUpFlow", target: "queryWhetherEmailAvailable" },
            back("#logInPassword"),
          ],
          onError: orTabbedForm("#checkingEmailError"),
        },
        on: { BACK: back("start") },
      },
      queryWhetherEmailAvailable: {
        entry: assign(({ context }) => turnToAddress(context, context.email)),
        invoke: {
          src: "queryAvailable",
          // For a free address there are three outcomes, tried in order: with the experiment off
          // the password step opens without a code; with it on, a code is sent if
          // isEmailVerificationRequestTimeoutPassed holds; failing that, the code step opens
          // without a new request.
          input: ({ context }) => ({ ...checkedEmail(context), purpose: "sign-up" }),
          onDone: [
            {
              guard: ({ context }) => !context.isSignUpEmailVerificationExperimentOn,
              ...back("#signUpPassword"),
            },
            {
              guard: ({ context }) => isEmailVerificationRequestTimeoutPassed(context),
              target: "sendEmailVerificationCode",
            },
            back("#emailCode"),
          ],
          onError: { target: "#checkingEmailError", ...keep },
        },
        on: { BACK: back("start") },
      },
      sendEmailVerificationCode: {
        invoke: {
          src: "sendCode",
          // Once the code is sent, noteCodeSent records it for the current address before the
          // outcome is cleared, so the guards on further requests can take it into account.
          input: ({ context }) => checkedEmail(context),
          onDone: { target: "#emailCode", actions: ["noteCodeSent", "clearOutcome"] },
          onError: { target: "#checkingEmailError", ...keep },
        },
        // The code is on its way all the same.
        on: { BACK: { target: "start", actions: ["noteCodeSent", "clearOutcome"] } },
      },
      resendEmailVerificationCode: {
        id: "resendingCode",
        invoke: {
          src: "sendCode",
          // No entry action clears the error here, so what the code step was showing stays in the
          // context until the answer comes. A taken address has to be tested first, as the second
          // target accepts every failure.
          input: ({ context }) => checkedEmail(context),
          onDone: { target: "#emailCode", actions: ["noteCodeSent", "clearOutcome"] },
          onError: [takenAddress, { target: "#emailCode", ...keep }],
        },
        on: { BACK: { target: "#signUpEmail", actions: ["noteCodeSent", "clearOutcome"] } },
      },
      queryWhetherEmailVerificationCodeIsValid: {
        id: "checkingCode",
        entry: "clearError",
        invoke: {
          src: "checkCode",
          // The code remains in the context after it has passed, because signingUp sends it once
          // more with the password.
          input: ({ context }) => ({ email: context.email, code: context.emailVerificationCode }),
          onDone: back("#signUpPassword"),
          onError: { target: "#emailCode", ...keep },
        },
        on: { BACK: back("#signUpEmail") },
      },
      signingUp: {
        id: "signingUp",
        entry: "clearError",
        invoke: {
          src: "emailSignUp",
          // An empty code becomes undefined, so a sign-up that skipped the code step sends none.
          // BACK has no effect during this request, unlike during the checks before it.
          input: ({ context }) => ({
            ...checkedEmail(context),
            password: context.password,
            emailVerificationCode: context.emailVerificationCode || undefined,
          }),
          onDone: "signedUp",
          onError: [
            {
              // Sends the user back to the code step only if a code went along. With an empty code
              // the same refusal falls through to the taken address, then to the tabbed form or
              // the password step.
              guard: ({ context, event: { error } }) =>
                context.emailVerificationCode !== "" &&
                (isEmailCodeExpiredError(error) || isVerificationCodeDidNotPassError(error)),
              target: "#emailCode",
              ...keep,
            },
            takenAddress,
            ...orTabbedForm("#signUpPassword"),
          ],
        },
      },
      loggingInWithEmail: {
        id: "loggingInWithEmail",
        invoke: {
          src: "logIn",
          // The error is left alone on entry for the sake of the confirmation step. In the tabbed
          // form a failure returns to the password field and not to plain idle, so the address
          // need not be queried again.
          input: ({ context }) => context.loginParams!,
          onDone: "loggedInWithEmail",
          onError: orTabbedForm("#logInPassword", "#logInWithEmail"),
        },
      },
      resettingPassword: {
        id: "resettingPassword",
        entry: assign(({ event }) => {
          // The address typed for the reset replaces the one in the context, so the request below
          // and the password step afterwards use it. The guard in forgotPassword ensures that data
          // is present.
          assertEvent(event, "FORGOT_PASSWORD");
          return { email: event.data!.resetPasswordValue, error: undefined };
        }),
        invoke: {
          src: "resetPassword",
          input: ({ context }) => context.email,
          onDone: "#resetPasswordSuccess",
          onError: { target: "#forgotPassword", ...keep },
        },
        on: { BACK: back("#backToPassword") },
      },
      signedUp: { id: "signedUp", entry: "tellSignedUp" },
      loggedInWithEmail: loggedIn,
      loggedInWithSso: { id: "loggedInWithSso", ...loggedIn },
    },
  });
}

/**
 * Derived from the machine, so the context that the screens read cannot drift from the one defined
 * above.
 */
export type SignInState = SnapshotFrom<ReturnType<typeof signInFlowMachine>>;
