/*
 * Supplies the typed vocabulary of the welcome machine: its actors, guards and named actions, and
 * small helpers that states use to refer to them. The central action is `show`, which on entering
 * a screen derives the step's dot and the picture from the context. Outcomes of requests are kept
 * or cleared by separate actions, which `goTo` and `failTo` tie to a transition.
 */
import { createNextState } from "@reduxjs/toolkit";
import { assertEvent, assign, fromPromise, setup } from "xstate";
import type { WorkflowRunner } from "#shared/actions/requests.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isEnterprisePlanSelector } from "#shared/state/user.ts";
import { accountActors, type FormCallbacks, toLoginParams } from "../../sign-in/account-steps.ts";
import { afterFailure } from "../../sign-in/captcha/captcha-refusal.ts";
import { noteCodeSent } from "../../sign-in/email-codes.ts";
import { finalRequests } from "./final-requests.ts";
import { pollingMobileDevicesActor } from "./polling-mobile-devices.ts";
import type { ScreenImage, WelcomeContext, WelcomeEvent, WelcomeFlowScreen } from "./welcome-context.ts";

/**
 * The Record type makes the compiler demand a picture for each new screen. These are the defaults;
 * `imageOf` overrides two of them.
 */
const images: Record<WelcomeFlowScreen, ScreenImage> = {
  intro: "features",
  startAuthorization: "features",
  dontHaveAccount: "features",
  alreadyHaveAccount: "features",
  waitingForSso: "features",
  emailVerification: "verification",
  ipConfirmation: "verification",
  resetPasswordSuccess: "verification",
  signUp: "vault",
  passwordConfirmation: "vaultPassword",
  logIn: "lock",
  forgotPassword: "lock",
  otp: "shield",
  getPersonal: "teamInfo",
  vaultsStructure: "singleVault",
  inviteMembers: "invite",
  importFlow: "import",
  otherPlatforms: "otherPlatforms",
  emailUpdates: "emailUpdates",
  success: "gift",
};

/** The steps that have a dot, in order. */
export function listSteps({ onboardingData }: WelcomeContext): string[] {
  // The invitations count only for those who work with others, so the total is six for an
  // individual and seven otherwise, and the later steps shift: `emailUpdates` has index 5 or 6.
  const invitations = onboardingData.collaborationMode === "individual" ? [] : ["inviteMembers"];
  return [
    "signUp",
    "getPersonal",
    "vaultsStructure",
    ...invitations,
    "importFlow",
    "otherPlatforms",
    "emailUpdates",
  ];
}

function imageOf({ screen, password, onboardingData }: WelcomeContext): ScreenImage {
  if (screen === "signUp" && password) return "vaultHighlighted";
  // No choice yet counts as "Plain", which shows the single vault.
  const hasManyVaults = (onboardingData.vaultsStructure ?? "Plain") !== "Plain";
  return screen === "vaultsStructure" && hasManyVaults ? "manyVaults" : images[screen];
}

/** What the states of the welcome machine may invoke, do and ask. */
export function welcomeSetup(runner: WorkflowRunner, form: () => FormCallbacks, getState: () => RootState) {
  // The machine is built once, so `form` and `getState` are functions: they are called when an
  // action or a guard runs and give the values of that moment.
  return setup({
    types: { context: {} as WelcomeContext, events: {} as WelcomeEvent, input: {} as { funnelId: string } },
    actors: {
      ...accountActors(runner, form),
      pollMobileDevices: pollingMobileDevicesActor(runner),
      finalRequest: fromPromise<unknown, WelcomeContext>(({ input }) =>
        finalRequests[input.finishedRequests]!(runner, input.onboardingData),
      ),
    },
    guards: {
      isSignUpFlow: ({ context }) => context.uiState.isSignUpFlow,
      isOfEnterprise: () => isEnterprisePlanSelector(getState()),
      isInTeam: ({ context }) => context.onboardingData.collaborationMode !== "individual",
    },
    actions: {
      show: assign(({ context }, screen: WelcomeFlowScreen) =>
        createNextState(context, (draft: WelcomeContext) => {
          // Confirming the password shares the dot of the sign-up, index 0. A screen without a dot
          // gives -1, which is stored as undefined, since 0 is a valid place.
          const place = listSteps(draft).indexOf(screen === "passwordConfirmation" ? "signUp" : screen);
          draft.screen = screen;
          draft.onboardingData.stepsIndex = place < 0 ? undefined : place;
          // Must follow the assignment of `draft.screen`, from which the picture is chosen; before
          // it, the last screen's picture would stay.
          draft.uiState.authorizationImage = imageOf(draft);
        }),
      ),
      showImage: assign(({ context }, authorizationImage: ScreenImage) => ({
        uiState: { ...context.uiState, authorizationImage },
      })),
      turnTo: assign(({ context }, flow: "signUp" | "logIn") => ({
        uiState: { ...context.uiState, isSignUpFlow: flow === "signUp" },
      })),
      clearError: assign({ error: undefined }),
      clearOutcome: assign(({ context }) => ({
        error: undefined,
        uiState: { ...context.uiState, showRecaptcha: false },
      })),
      keepFailure: assign(({ context: { uiState, recaptchaToken: token }, event }) => {
        // The event of a failed actor carries `error`; for an event without one, false is passed
        // on. The current `showRecaptcha` and token go along because the new flag depends on them.
        const { error, showRecaptcha } = afterFailure("error" in event && event.error, {
          wasObtained: uiState.showRecaptcha,
          token,
        });
        return { error, uiState: { ...uiState, showRecaptcha } };
      }),
      keepLoginParams: assign(({ context, event }) => {
        // Throws if the action is attached to another event, and narrows the type for the next
        // line.
        assertEvent(event, ["LOG_IN_WITH_EMAIL", "LOG_IN_WITH_SSO"]);
        return { loginParams: toLoginParams(context, event), error: undefined };
      }),
      noteCodeSent: assign(({ context: { verificationData, email } }) => ({
        verificationData: { ...verificationData, ...noteCodeSent(verificationData, email) },
      })),
      forgetSecrets: assign({ password: "", ssoData: undefined, loginParams: undefined }),
      tellSignedUp: ({ context }) => form().handleSignUp(context.email),
    },
  });
}

export type WelcomeSetup = ReturnType<typeof welcomeSetup>;

/**
 * The const assertion keeps the action's name a literal type, which the setup needs to match the
 * name with its params.
 */
export const show = (params: WelcomeFlowScreen) => ({ type: "show", params }) as const;
export const showImage = (params: ScreenImage) => ({ type: "showImage", params }) as const;
export const turnTo = (params: "signUp" | "logIn") => ({ type: "turnTo", params }) as const;
/** To a screen that starts without the last one's failure. */
export const goTo = (target: string) => ({ target, actions: "clearOutcome" }) as const;
/** To a screen that shows why the request has failed. */
export const failTo = (target: string) => ({ target, actions: "keepFailure" }) as const;
