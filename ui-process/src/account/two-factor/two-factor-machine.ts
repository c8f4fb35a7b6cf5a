/*
 * Leads the user through turning two-factor sign-in on or off, with a state for each screen and
 * each running request. Enabling goes from provider to password, then through the Authy phone
 * number or the TOTP scan to the code; disabling needs only the password and the code. Requests
 * run through the saga runner with the context as their input, and a failed one returns to its
 * screen with the error. LOG_OUT moves to the log-out branch from any state, and BACK there
 * returns to the last state of the main branch through its history. Each final state calls
 * `onCloseFlow`.
 */
import { assign, fromPromise, setup } from "xstate";
import {
  disable2FA,
  enable2FA,
  type LogoutFailure,
  type LogoutRequest,
  logout,
  otpRegisterProviderAuthy,
  securityToken,
  TWO_FACTOR_SUCCESS_MS,
} from "#shared/actions/account.ts";
import { dispatchRequest, type WorkflowRunner } from "#shared/actions/requests.ts";
import { failureOf, RequestError } from "#shared/failure.ts";

type Provider = "TOTP" | "Authy";

/** What an authenticator app scans. */
interface TotpKey {
  secret: string;
  otpauth_url: string;
}

/**
 * Shared by all states and changed only through `assign`. The password stays here after its check,
 * so a user who goes back finds the field still filled.
 */
export interface TwoFactorContext {
  /**
   * Given at the start and never changed. It decides both the route and whether the code is sent
   * with `enable2FA` or `disable2FA`.
   */
  flowAction: "enable" | "disable";
  password: string;
  /**
   * What the password check returned, sent along with the code. Every route to the code screen
   * passes that check first, and starting over leads through it again, which replaces the old
   * token.
   */
  securityToken: string;
  /**
   * Emptied when the user goes back from the code screen or starts over, but kept after a failed
   * submission, so that the code can be corrected.
   */
  otpToken: string;
  /** Without the leading plus sign. */
  phone: string;
  /**
   * Undefined until chosen, and for the whole flow when disabling, because that route skips the
   * choice.
   */
  provider?: Provider;
  /** Drawn once for as long as the dialog is open: the app keeps the one that was scanned, whatever steps follow. */
  totpKey?: TotpKey;
  error?: LogoutFailure;
  /**
   * Undefined until the user chooses; going back from the question about the keys makes it
   * undefined again.
   */
  keepSepKeys?: boolean;
  discardsUnsent?: boolean;
}

/**
 * LOG_OUT and CLEAR_ERROR are handled at the root, so they work in any state. The others count
 * only in states that name them; elsewhere the machine ignores them without an error.
 */
type Step =
  | "GO_TO_PASSWORD_SCREEN"
  | "GO_TO_AUTHY_INFO"
  | "GO_TO_OTP_TOKEN_SCREEN"
  | "GO_TO_KEEP_KEYS"
  | "CHECK_PASSWORD"
  | "CHECK_AUTHY_PHONE"
  | "REQUEST_OTP_SUBMIT"
  | "RESTART_THE_FLOW"
  | "CLEAR_ERROR"
  | "BACK"
  | "LOG_OUT";

/**
 * A CHANGE event is taken only by the screen that owns the value, so an edit sent while a request
 * runs is dropped. REQUEST_LOG_OUT is taken anywhere in the log-out branch and overwrites both of
 * its options: after a request with `discardsUnsent: true`, one without it sets the field back to
 * undefined.
 */
export type TwoFactorEvent =
  | { type: Step }
  | { type: "CHANGE_PROVIDER"; data: Provider }
  | { type: "KEEP_TOTP_KEY"; data: TotpKey }
  | { type: "CHANGE_PASSWORD"; data: string }
  | { type: "CHANGE_PHONE"; data: string }
  | { type: "CHANGE_OTP_TOKEN"; data: string }
  | { type: "CHANGE_KEEP_KEYS"; data: boolean }
  | ({ type: "REQUEST_LOG_OUT" } & LogoutRequest);

const unknownError = new RequestError({ status: 0, message: "Something went wrong, please try again later" });

/** Turns two-factor sign-in on or off. Where the team requires it, logging out is the only other way to end. */
export function twoFactorMachine(runner: WorkflowRunner, onCloseFlow: () => void) {
  // Makes a promise actor of a request: its result arrives in `onDone`, its rejection in
  // `onError`. If LOG_OUT leaves the state in the meantime, the actor is stopped and a late result
  // no longer moves the machine.
  const service = <Result>(send: (context: TwoFactorContext) => Promise<Result>) =>
    fromPromise<Result, TwoFactorContext>(({ input }) => send(input));
  // Evaluated when a request state is entered, so the request works with the context of that
  // moment.
  const input = ({ context }: { context: TwoFactorContext }) => context;
  // Sets the error and changes the state in one step, so the screen never appears without its
  // reason. `as const` keeps the action's name a literal type, which the typed setup needs to
  // recognise it.
  const backTo = (target: string) => ({ target, actions: "setError" as const });

  return setup({
    types: {} as {
      context: TwoFactorContext;
      events: TwoFactorEvent;
      input: Pick<TwoFactorContext, "flowAction">;
    },
    actors: {
      checkPasswordService: service(({ password }) => dispatchRequest(runner, securityToken, password)),
      checkAuthyPhoneService: service(({ phone }) =>
        dispatchRequest(runner, otpRegisterProviderAuthy, `+${phone}`),
      ),
      submitOtpService: service((context) =>
        dispatchRequest(runner, context.flowAction === "enable" ? enable2FA : disable2FA, {
          security_token: context.securityToken,
          otp_token: context.otpToken,
        }),
      ),
      logoutService: service(({ keepSepKeys, discardsUnsent }) =>
        dispatchRequest(runner, logout, { keepSepKeys, discardsUnsent }),
      ),
    },
    guards: {
      // Tells what the flow is for, not whether sign-in is already off. It has to stand first in
      // the lists of transitions: when disabling, `provider` is undefined, so after the password
      // the Authy guard would fail and the last entry would lead to the TOTP scan instead of the
      // code.
      isDisabled2FaAction: ({ context }) => context.flowAction === "disable",
      isAuthyProvider: ({ context }) => context.provider === "Authy",
      // Needed only on the way back from the code, where the entry without a guard leads to the
      // Authy phone number.
      isTotpProvider: ({ context }) => context.provider === "TOTP",
    },
    actions: {
      onCloseFlow,
      assignSecurityToken: assign(({ event }) => ({
        securityToken: String("output" in event && event.output),
      })),
      setError: assign(({ event }) => {
        const error = failureOf("error" in event && event.error);
        // Tests the type of the status, not its truth, so status 0 with "The disk is full." is
        // kept. An empty message or a missing status gives `unknownError`, so there is always a
        // text to show.
        return { error: typeof error.status === "number" && error.message ? error : unknownError };
      }),
      clearError: assign({ error: undefined }),
      clearOtpToken: assign({ otpToken: "" }),
      clearProvider: assign({ provider: undefined }),
    },
  }).createMachine({
    id: "2FAMachine",
    // The optional fields start undefined, and the guards rely on that. The final states below are
    // nested in `idle` and `logout`, so reaching one does not finish the machine itself; the owner
    // learns of the end through `onCloseFlow`.
    context: ({ input }) => ({ ...input, password: "", securityToken: "", otpToken: "", phone: "" }),
    initial: "idle",
    on: { LOG_OUT: ".logout.mainLogoutScreen", CLEAR_ERROR: { actions: "clearError" } },
    states: {
      idle: {
        initial: "chooseProvider",
        states: {
          chooseProvider: {
            always: { guard: "isDisabled2FaAction", target: "passwordScreen" },
            on: {
              CHANGE_PROVIDER: { actions: assign({ provider: ({ event }) => event.data }) },
              GO_TO_PASSWORD_SCREEN: "passwordScreen",
              GO_TO_AUTHY_INFO: "authyInfo",
            },
          },
          authyInfo: { on: { GO_TO_PASSWORD_SCREEN: "passwordScreen", BACK: "chooseProvider" } },
          authyPhone: {
            on: {
              CHANGE_PHONE: { actions: assign({ phone: ({ event }) => event.data }) },
              CHECK_AUTHY_PHONE: { target: "checkAuthyPhoneRequest", actions: "clearError" },
              BACK: { target: "passwordScreen", actions: "clearError" },
            },
          },
          passwordScreen: {
            on: {
              CHANGE_PASSWORD: { actions: assign({ password: ({ event }) => event.data }) },
              CHECK_PASSWORD: { target: "checkPasswordRequest", actions: "clearError" },
              BACK: [
                { guard: "isAuthyProvider", target: "authyInfo", actions: "clearError" },
                { target: "chooseProvider", actions: "clearError" },
              ],
            },
          },
          totpScanCode: {
            on: {
              KEEP_TOTP_KEY: { actions: assign({ totpKey: ({ event }) => event.data }) },
              GO_TO_OTP_TOKEN_SCREEN: "otpToken",
              BACK: "passwordScreen",
            },
          },
          otpToken: {
            on: {
              CHANGE_OTP_TOKEN: { actions: assign({ otpToken: ({ event }) => event.data }) },
              REQUEST_OTP_SUBMIT: "otpSubmitRequest",
              // When disabling, the choice of a provider passes on to the password by itself.
              RESTART_THE_FLOW: {
                target: "chooseProvider",
                actions: ["clearOtpToken", "clearProvider", "clearError"],
              },
              BACK: [
                {
                  guard: "isDisabled2FaAction",
                  target: "passwordScreen",
                  actions: ["clearError", "clearOtpToken"],
                },
                { guard: "isTotpProvider", target: "totpScanCode", actions: ["clearError", "clearOtpToken"] },
                { target: "authyPhone", actions: ["clearError", "clearOtpToken"] },
              ],
            },
          },
          checkPasswordRequest: {
            invoke: {
              src: "checkPasswordService",
              input,
              onDone: [
                { guard: "isDisabled2FaAction", target: "otpToken", actions: "assignSecurityToken" },
                { guard: "isAuthyProvider", target: "authyPhone", actions: "assignSecurityToken" },
                { target: "totpScanCode", actions: "assignSecurityToken" },
              ],
              onError: backTo("passwordScreen"),
            },
          },
          checkAuthyPhoneRequest: {
            invoke: {
              src: "checkAuthyPhoneService",
              input,
              onDone: "otpToken",
              onError: backTo("authyPhone"),
            },
          },
          otpSubmitRequest: {
            invoke: {
              src: "submitOtpService",
              input,
              onDone: [
                { guard: "isDisabled2FaAction", target: "disabled2FaSuccess" },
                { target: "otpSubmitSuccess" },
              ],
              onError: backTo("otpToken"),
            },
          },
          disabled2FaSuccess: { type: "final", entry: "onCloseFlow" },
          otpSubmitSuccess: { after: { [TWO_FACTOR_SUCCESS_MS]: "closeFlow" } },
          closeFlow: { type: "final", entry: "onCloseFlow" },
          last: { type: "history" },
        },
      },
      logout: {
        initial: "mainLogoutScreen",
        on: {
          REQUEST_LOG_OUT: {
            target: ".logoutRequest",
            actions: assign(({ event: { keepSepKeys, discardsUnsent } }) => ({
              keepSepKeys,
              discardsUnsent,
              error: undefined,
            })),
          },
        },
        states: {
          mainLogoutScreen: {
            on: {
              GO_TO_KEEP_KEYS: "keepBiometricKeys",
              BACK: { target: "#2FAMachine.idle.last", actions: "clearError" },
            },
          },
          keepBiometricKeys: {
            on: {
              CHANGE_KEEP_KEYS: { actions: assign({ keepSepKeys: ({ event }) => event.data }) },
              BACK: { target: "mainLogoutScreen", actions: assign({ keepSepKeys: undefined }) },
            },
          },
          logoutRequest: {
            invoke: {
              src: "logoutService",
              input,
              onDone: "logoutSuccess",
              onError: backTo("mainLogoutScreen"),
            },
          },
          logoutSuccess: { type: "final", entry: "onCloseFlow" },
        },
      },
    },
  });
}
