/*
 * Assembles the welcome machine from account states, first steps and final requests. The screens
 * form one compound state, while the states that run requests stand beside it; leaving a screen
 * for a request thus exits the whole group. What the user types is handled at the root, so it
 * reaches the context from screens and requests alike, except for the email code, which is
 * guarded.
 */
import { assign, type SnapshotFrom, stateIn } from "xstate";
import type { WorkflowRunner } from "#shared/actions/requests.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import type { FormCallbacks } from "../../sign-in/account-steps.ts";
import { accountRequests, accountScreens } from "./account-states.ts";
import { completingFlow, firstSteps } from "./first-step-states.ts";
import { startingContext } from "./welcome-context.ts";
import { welcomeSetup } from "./welcome-setup.ts";

/** Leads from the intro to an account, and a new user on through the first steps. */
export function welcomeMachine(runner: WorkflowRunner, form: () => FormCallbacks, getState: () => RootState) {
  const setup = welcomeSetup(runner, form, getState);
  // An event bubbles up to the root handlers when no active inner state takes it, so a screen can
  // override one of them by handling the same event itself.
  return setup.createMachine({
    // Runs once for each actor, so each starts with its own context and a fresh blank invite.
    context: ({ input }) => startingContext(input.funnelId),
    initial: "screens",
    on: {
      CHANGE_EMAIL: { actions: assign({ email: ({ event }) => event.data }) },
      CHANGE_PASSWORD: { actions: assign({ password: ({ event }) => event.data }) },
      CHANGE_CAPTCHA: { actions: assign({ recaptchaToken: ({ event }) => event.data }) },
      CAPTCHA_FAILED: { actions: assign({ error: ({ event }) => event.data }) },
      CHANGE_SSO_DATA: { actions: assign({ ssoData: ({ event }) => event.data }) },
      CHANGE_EMAIL_VERIFICATION_CODE: {
        // While a request runs the code must stay: the one that was checked goes with the sign-up.
        guard: stateIn("screens"),
        actions: assign(({ context, event }) => ({
          verificationData: { ...context.verificationData, emailVerificationCode: event.data },
        })),
      },
      CHANGE_OTP_TOKEN: {
        actions: assign(({ context, event }) => ({
          verificationData: { ...context.verificationData, otpToken: event.data },
        })),
      },
      CLEAR_ERROR: { actions: "clearError" },
    },
    states: {
      screens: { initial: "intro", states: { ...accountScreens(setup), ...firstSteps(setup) } },
      ...accountRequests(setup),
      completingFlow: completingFlow(setup),
    },
  });
}

export type WelcomeState = SnapshotFrom<ReturnType<typeof welcomeMachine>>;
