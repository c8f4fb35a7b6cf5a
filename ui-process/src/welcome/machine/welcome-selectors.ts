import type { WelcomeFlowScreen } from "./welcome-context.ts";
import type { WelcomeState } from "./welcome-machine.ts";

/** Holds while the machine is in one of these states; a child is named as "parent.child". */
export const isIn =
  (...names: string[]) =>
  (state: WelcomeState) =>
    names.some((name) => state.matches(name as never));

const matchWelcomeFlowScreen = (screen: WelcomeFlowScreen, state: WelcomeState) =>
  state.context.screen === screen;

/** The enterprise's steps follow the welcome flow proper: they stand in a box, in the window's own theme. */
export const showEssoFlowSelector = isIn("enterpriseFlow");
export const showAuthorizationFlowSelector = (state: WelcomeState) =>
  !matchWelcomeFlowScreen("intro", state) && !showEssoFlowSelector(state);
/** The flow lingers a moment after a log-in, so that the user sees that it has worked. */
export const showTransitionContainerSelector = isIn("loggedInWithEmail", "loginOtpSuccess");
export const isSsoSigningProcessSelector = isIn("screens.waitingForSso");
export const isSigningUpSelector = isIn("signingUp", "signingUpWithSso");
export const completingFlowInProgress = isIn("completingFlow");
export const showStepsIndexSelector = ({ context }: WelcomeState) =>
  context.onboardingData.stepsIndex !== undefined;

/** Once the team has been made, the answers before the last step can no longer change anything. */
export const showBackButtonSelector = (state: WelcomeState) =>
  state.can({ type: "BACK" }) &&
  (state.context.finishedRequests === 0 || state.context.onboardingData.collaborationMode === "individual");

const isCheckingEmail = isIn(
  "queryingWhetherUserEsso",
  "queryWhetherEmailAvailable",
  "sendEmailVerificationCode",
);

export function startAuthorizationScreenSelectors(state: WelcomeState) {
  const isChecking = isCheckingEmail(state);
  return {
    isCtaDisabled: isChecking || state.context.email === "",
    isLoading: isChecking,
    isInputDisabled: isChecking,
    isFlowSwitcherDisabled: isChecking,
  };
}
